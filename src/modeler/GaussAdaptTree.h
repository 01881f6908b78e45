#pragma once

#include "modeler/MixGaussMap.h"

namespace QEL {

class GaussSetMap;

/// Moves the means of a model to those of a speaker, by linear transforms that similar Gaussians
/// share.
class GaussAdaptTreeBase : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAdaptTreeBase", RefObject)

public:
    /// Null detaches the model.
    virtual void setAcousticModel(MixGaussMap* model) = 0;
    /// Finds a transform for all Gaussians that have at least `minCount` frames together, `full`
    /// or for each dimension by itself. Returns how many there are. `progress` may be null.
    virtual int estimate(double minCount, bool full, ProgressIndicator* progress) = 0;
    /// Moves the model's means. False when there was no transform.
    virtual bool apply() = 0;
    /// The transform of each node; empty for a node that has none.
    virtual Array<Matrix<double>>& getTransforms() = 0;
    virtual void setTransforms(const Array<Matrix<double>>& given) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// How strongly the model holds the means in place beside what was heard. Without that, a few
    /// words would move the sounds of all others anywhere.
    double restraint = 0.0;
};

class GaussAdaptTreeNode : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAdaptTreeNode", RefObject)

public:
    static constexpr std::uint16_t kNone = 0xFFFF;

    GaussAdaptTreeNode(int leftmost, int rightmost) : leftmost(leftmost), rightmost(rightmost) {}
    static Ref<GaussAdaptTreeNode> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAdaptTreeNode>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    bool isLeaf() const { return leftChild == kNone; }

    // The first and the last position of the node's Gaussians in the tree's list.
    int leftmost;
    int rightmost;
    std::uint16_t leftChild = kNone;
    std::uint16_t rightChild = kNone;
};

/// Groups the Gaussians of a model by their means: each inner node splits its Gaussians in two.
class GaussAdaptTree : public GaussAdaptTreeBase {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussAdaptTree", GaussAdaptTreeBase)

public:
    explicit GaussAdaptTree(MixGaussMap* model) { setAcousticModel(model); }
    /// Makes a tree over a model in training and its statistics.
    explicit GaussAdaptTree(GaussSetMap* sets);
    static Ref<GaussAdaptTree> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<GaussAdaptTree>(); }
    void write(ObjectOutputStream* out) const override;

    void setAcousticModel(MixGaussMap* model) override;
    /// Adds the Gaussians of a mixture or set. Only before `build`.
    void add(const String& name);
    void addAll();
    /// Splits the Gaussians down to a depth; the root has the depth 0. The same seed gives the same
    /// tree.
    void build(int depth, int iterationN, double seed);
    /// Forgets all but the model.
    void reset();

    int estimate(double minCount, bool full, ProgressIndicator* progress) override;
    /// Estimates a single transform for all Gaussians.
    int estimateSingle(bool full);
    bool apply() override;
    Array<Matrix<double>>& getTransforms() override { return transforms_; }
    void setTransforms(const Array<Matrix<double>>& given) override;
    void saveTransforms(ObjectOutputStream* out) const;
    void loadTransforms(ObjectInputStream* in);

    const Array<int>& getGaussIndices() const { return gaussIndices_; }
    const Array<Ref<GaussAdaptTreeNode>>& getNodes() const { return nodes_; }

private:
    static constexpr int kMaxDepth = 14;  // Nodes are stored with numbers of 16 bits.

    /// What the tree needs of a model. Sums go over the frames that each Gaussian has seen.
    class Model : public RefObject {
    public:
        virtual int getDimN() const = 0;
        virtual int getGaussN() const = 0;
        virtual Array<String> getNames() const = 0;
        /// The Gaussians of a mixture or set: sets `first` and returns their number, or -1 for an
        /// unknown name.
        virtual int find(const String& name, int& first) const = 0;
        virtual void getMean(int g, Vector<float>& mean) const = 0;
        virtual void setMean(int g, const Vector<float>& mean) = 0;
        virtual void getInvCov(int g, Vector<float>& invCov) const = 0;
        virtual double getAccuMass(int g) const = 0;
        virtual Vector<double> getAccuMean(int g) const = 0;
    };
    class MixGaussModel;
    class GaussSetModel;
    class Clustering;
    struct Equations;
    struct Statistics;

    int createNode(int level, int depth, Clustering& clustering, int left, int right);
    int checkNode(int i, int level, int left, int right) const;

    Model& requireModel() const;
    void checkReady() const;
    double getAccuMass(int first, int last) const;
    template <class F>
    void forEachStatistics(const GaussAdaptTreeNode& node, F f) const;
    int estimateNode(int i, double minCount, bool full, ProgressIndicator* progress, int step);
    Matrix<double> estimateTrfDiag(const GaussAdaptTreeNode& node) const;
    Matrix<double> estimateTrfFull(const GaussAdaptTreeNode& node) const;
    static void addProducts(const Statistics& gaussians, int r, int k, Equations& equations);
    void checkTransforms() const;
    bool applyNode(int i);
    void applyTransform(const Matrix<double>& transform, int g);

    Array<int> gaussIndices_;  // The numbers of all Gaussians, in the order of the leaves.
    Array<Ref<GaussAdaptTreeNode>> nodes_;
    Array<Matrix<double>> transforms_;
    int dimN_ = 0;
    Ref<Model> model_;
};

}  // namespace QEL
