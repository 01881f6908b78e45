#pragma once

#include <atomic>

#include "modeler/GaussArray.h"
#include "modeler/GaussDiagArray8Linear.h"

namespace QEL {

/// Selects Gaussians with a binary tree whose leaves list them. A frame goes down level by level;
/// on each, the nodes within a beam of the best one stay. Nodes are numbered as in a heap: 1 is the
/// root, 2n and 2n + 1 are the children of n.
class XTreeBase : public GaussSelector {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/XTreeBase", GaussSelector)

public:
    // How long the clustering of a node goes on.
    static double distThresh_;  ///< The least gain of a pass that deserves another one.
    static int maxTrial_;       ///< Random starts before a node's Gaussians are simply halved.
    static int maxIter_;        ///< Passes of each start.

    String toString() const override;
    /// Safe while other threads select.
    void setBeamWidth(float width) override;
    float getBeamWidth() const override { return beamWidth_.load(std::memory_order_relaxed); }
    /// The level on which the search begins, from 1 to the depth.
    void setStartDepth(int level);
    bool wouldSelectionSaveTime(int evaluations) const override;
    void write(ObjectOutputStream* out) const override;

protected:
    struct Clustering;

    virtual void saveGaussDiagArray(ObjectOutputStream* out) const = 0;

    /// Sorts the Gaussians into a tree and fills its leaves.
    void cluster(Clustering& c, const GaussArray& gaussians, int treeDepth, int featureN);
    /// Sorts each leaf's part of the list and stores it.
    void encode(Array<int>& list);
    /// Calls f with each Gaussian of a leaf.
    template <class F>
    void forEachInLeaf(int leaf, F f) const {
        const unsigned short* code = leafCodes_.data() + leafStarts_[leaf];
        int gauss = 0;
        for (int n = leafSizes_[leaf]; n > 0; --n) {
            gauss += *code & 0x7FFF;
            if (*code++ & 0x8000) gauss += *code++ << 15;
            f(gauss);
        }
    }

    /// Returns the version of the stored form.
    int readSizes(ObjectInputStream* in);
    void readLeaves(ObjectInputStream* in, int version);

    int gaussN_ = 0;
    int depth_ = 0;
    int dimN_ = 0;  ///< How many features are looked at.
    int startDepth_ = 1;
    std::atomic<float> beamWidth_{50.0f};
    /// The leaves' Gaussians in ascending order, each as the difference from the one before.
    Array<unsigned short> leafCodes_;
    Array<int> leafStarts_;
    Array<int> leafSizes_;  ///< How many Gaussians each leaf has, which may need more codes.

private:
    /// Distributes a part of the Gaussians over the leaves below the node.
    void build(Clustering& c, int node, int level, int start, int count);
    int split(Clustering& c, int node, int start, int count, int minN);
    Array<int> decodeOldLeaves();
    void checkLeaves() const;
};

/// An XTree that stores the Gaussians of its nodes in an array of this type.
template <class Centroids>
class XTreeTemplate : public XTreeBase {
public:
    explicit XTreeTemplate(ObjectInputStream* in);
    /// Looks at the first `dimN` features only. `progress` may be null.
    XTreeTemplate(MixGaussMap* map, int depth, int dimN, ProgressIndicator* progress);
    XTreeTemplate(GaussPool* pool, int depth, int dimN);

    Ref<GaussActivation> score(const Vector<float>& frame) const override;

protected:
    void saveGaussDiagArray(ObjectOutputStream* out) const override;

private:
    void construct(const GaussArray& gaussians, int depth, int dimN, ProgressIndicator* progress);

    Centroids centroids_;      ///< The Gaussian of each node.
    Vector<int> nodeOffsets_;  ///< The constant part of each node's cost, in units of distance.
};

extern template class XTreeTemplate<GaussDiagArray8Linear>;

class XTree8Linear : public XTreeTemplate<GaussDiagArray8Linear> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/XTree8Linear", XTreeBase)

public:
    using XTreeTemplate::XTreeTemplate;
    static Ref<XTree8Linear> readAndConstruct(ObjectInputStream* in) {
        return new XTree8Linear(in);
    }
    static void registerClassForDeserialization() { registerReader<XTree8Linear>(); }

    Ref<GaussSelector> cloneForDifferentModeler(MixGaussMap* map,
                                                ProgressIndicator* progress) const override;
};

}  // namespace QEL
