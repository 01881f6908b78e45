#pragma once

#include "modeler/GaussArray.h"

namespace QEL {

/// Selects Gaussians by one comparison of a feature per level. Every Gaussian has a box, in which
/// no dimension takes its density below a threshold; a leaf holds the Gaussians whose boxes reach
/// into its part of the space. Nodes are numbered as in a heap, the root being 1.
class BbiTree : public GaussSelector {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/BbiTree", GaussSelector)

public:
    /// The threshold lies between 0 and 1: the lower, the larger the boxes. `progress` may be null.
    BbiTree(MixGaussMap* map, int depth, double threshold, ProgressIndicator* progress);
    BbiTree(GaussPool* pool, int depth, double threshold);
    /// A tree that selects nothing.
    BbiTree(int gaussN, int depth, double threshold);
    static Ref<BbiTree> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<BbiTree>(); }
    void write(ObjectOutputStream* out) const override;

    Ref<GaussSelector> cloneForDifferentModeler(MixGaussMap* map,
                                                ProgressIndicator* progress) const override;
    Ref<GaussActivation> score(const Vector<float>& frame) const override;
    /// Without effect: there is no beam.
    void setBeamWidth(float) override {}
    float getBeamWidth() const override { return 0.0f; }
    bool wouldSelectionSaveTime(int evaluations) const override { return evaluations > 4; }

    /// A node as text, for debugging.
    String getNodeDesc(unsigned int node) const;
    String toString() const override;

private:
    static constexpr int kMaxDepth = 30;

    struct BbiNode {
        /// The dimension that the node compares. -1 for none; frames then go to the first child.
        int splitDimX = -1;
        float splitPos = 0.0f;
    };
    struct BbiBounds;

    void construct(const GaussArray& gaussians);
    void allocLeaves_();
    void build(int node, int level, const BbiBounds& bounds, const Array<bool>& active,
               int dotEvery);

    Array<BbiNode> nodes_;
    Array<Ref<GaussActivation>> leaves_;
    int depth_;
    double threshold_;
    int dimN_ = 0;  ///< How many features the nodes look at.
};

}  // namespace QEL
