#pragma once

#include <vector>

#include "base/IndexPriorityQueue.h"
#include "connect/HnnItem.h"
#include "modeler/GaussAccuPoolDiag.h"

namespace QEL {

class InducerTree;

/// Acoustic models as the leaves of a tree. In each node a small network tells how likely each
/// child is; the cost of a leaf is the sum along its way from the root. Nodes are models too.
///
/// Scoring writes what it knows of a frame into the tree: one thread at a time.
class HnnTree : public IndexMapRef<ModelerFeature, int, String, Ref<HnnItem>> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnTree", ModelerFeature)

public:
    /// A tree without items. Nodes find their predictors in the map.
    static Ref<HnnTree> construct(int dimN, HnnPredictorMap* predictors);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<HnnTree>(); }

    bool hasNames() const override { return true; }
    int getModelN() const override { return getSize(); }
    /// With a count threshold, the number of the node that stands for the model.
    int indexOf(const String& name) const override;
    const String& nameOf(int i) const override { return getItem(i)->name; }
    HnnItem* getItem(int i) const { return map_.getValue(i).get(); }
    int getRootX() const { return rootX_; }
    Ref<HnnPredictorMap> getPredictorMap() const { return predictors_; }

    // Costs. What the root doesn't reach costs 0.
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int t, const int* models, ModelScore* out,
                    unsigned int n) override;
    void modelScore(const Matrix<Fixed16>& x, int t, const int* models, ModelScore* out,
                    unsigned int n);
    void score(FeatureFrame* frame, int t, const int* models, ModelScore* out, unsigned int n) {
        modelScore(frame, t, models, out, n);
    }
    ModelScore score(FeatureFrame* frame, int t, int model);
    /// Without the priors.
    ModelScore modelPosterior(FeatureFrame* frame, int t, int model);
    ModelScore modelPrior(int model) const;

    /// Nodes that were seen less often stand for all below them. Returns how many models are left.
    int setCountT(double countT);
    /// Also begins `targetNA` and `bufferNA` anew.
    void setRootX(int x);
    // Derive what `depth` and `direct` of the items tell. Scoring doesn't need them.
    void update();
    void update(int x);
    void updateDFS(int x, short depth, long long direct);
    /// The items on the way from the root.
    String trace(const String& name);
    String toString() const override;

    // Storing. All items keep their numbers, by which HMMs and inducers name models.
    void write(ObjectOutputStream* out) const override;
    void savePartial(ObjectOutputStream* out) const;
    static Ref<HnnTree> loadPartial(ObjectInputStream* in, HnnPredictorMap* predictors);
    void saveLeaves(ObjectOutputStream* out) const;
    void saveDFS(int x, ObjectOutputStream* out) const;

    // Editing.
    /// Replaces an item of the same name. Returns the index.
    int put(HnnItem* item);
    /// A leaf for each answer of the decision tree. Returns how many.
    int addFromTree(InducerTree* t);
    /// Makes each `levelN` levels one, from the leaves on. Returns the name of the new top, which
    /// becomes the root when the whole tree is meant.
    String merge(const String& name, int levelN, const String& prefix);
    String merge(int levelN, const String& prefix);
    /// The height of x, then the items that are left.
    Array<int> mergeDFS(int x, int levelN, int& counter, const String& prefix);
    /// Gives the leaves new numbers.
    void removeAllNodes();

    // Measures of the tree below an item.
    int leafN() const;
    int numNodesDFS(int x) const;
    int reachableNodes() const { return rootX_ == INDEXNULL ? 0 : numNodesDFS(rootX_); }
    int numLeavesDFS(int x) const;
    int reachableLeaves() const { return rootX_ == INDEXNULL ? 0 : numLeavesDFS(rootX_); }
    int depthDFS(int x) const;

    // Statistics.
    using ModelerFeature::modelAccu;
    void modelAccu(FeatureFrame* frame, int t, int model, ModelScore gamma) override;
    /// Adds the frame to the leaf's accumulator, or with `train` to the samplers on its way.
    void accu(FeatureFrame* frame, int t, int model, double gamma);
    void count(int model);
    void clearCounts();
    void clearCountsDFS(int x);
    /// An empty accumulator for each leaf.
    void createAccus();
    Ref<GaussAccuPoolDiag> getAccuPool() const { return accuPool_; }
    /// For nodes that were seen at least `minCount` times. With `flush`, full samplers go to files.
    void createSamplers(double minCount, bool flush);
    void clearSamplers();
    void destroySamplers();
    void saveSamplers(int minCount, bool flag);
    void normalizeSamplers(const Vector<float>& mean, const Vector<float>& scale);
    // The same from an item down.
    int createSamplersDFS(int x, int dimN, double minCount);
    void clearSamplersDFS(int x);
    void destroySamplersDFS(int x);
    void saveSamplersDFS(int x, int minCount, bool flag);
    void normalizeSamplersDFS(int x, const Vector<float>& mean, const Vector<float>& scale);

    // Clustering makes nodes over leaves whose accumulators hold something. They are named by the
    // prefix and a number, and may replace nodes of such names, but no leaves. `penalty` favours
    // clusters of like mass; below `minMass` nothing else counts. The forms without leaves take
    // all, and make the new top the root.

    /// Joins the nearest two until one is left.
    int clusterBU(const Array<int>& leaves, double penalty, double minMass, const String& prefix);
    String clusterBU(double penalty, double minMass, const String& prefix);
    String clusterBU(const Array<String>& names, double penalty, double minMass,
                     const String& prefix);
    /// The k nearest among the Gaussians below that of position i, the nearest on top.
    IndexPriorityQueue<int, int, float> buildDPQ(const Array<int>& gaussA, int i, int k,
                                                 double penalty, double minMass) const;
    /// Divides the leaves into `arity` clusters, and those in turn. Uses 2 * `arity` accumulators
    /// from `meanX` on.
    int clusterTD(const Array<int>& leaves, int meanX, int arity, int& counter, double penalty,
                  double minMass, double& minPrior, const String& prefix);
    String clusterTD(int arity, double penalty, double minMass, const String& prefix);
    String clusterTD(const Array<String>& names, int arity, double penalty, double minMass,
                     const String& prefix);

    static int defaultBufferN_;

    bool train = false;  ///< Whether statistics go to the samplers.
    int clusterIterN = 50;
    Vector<int> targetNA;         ///< Patterns wanted for the nodes of each level; 0 for all.
    Vector<int> bufferNA;         ///< Room in their samplers.
    String samplePath = ".";      ///< Where samplers are saved.
    ModelScore pruneT{999999.0};  ///< A cost above it ends the way.
    bool SDP = true;              ///< Whether `SDPOffset` is added then.
    double SDPOffset = 1000.0;
    bool divPriors = true;
    ModelScore priorWeight{1};

private:
    friend class HnnItem;
    friend class HnnNode;
    friend class HnnLeaf;
    friend class HnnTreeIterator;

    enum class Source { Editing, Stream };

    /// Where the root's ways lead. Found in one walk, and again when the tree has changed.
    struct Place {
        const HnnNode* parent = nullptr;
        int parentX = INDEXNULL;
        int position = 0;     // Among the parent's children.
        int uniformCost = 0;  // Of a choice without predictor.
    };
    /// What an item costs in the frame of the current call.
    struct Way {
        unsigned int stamp = 0;
        bool isStopped = false;
        long long cost = 0;
        long long prior = 0;
    };

    HnnTree(int dimN, HnnPredictorMap* predictors) : dimN_(dimN), predictors_(predictors) {}

    // Items change only through the tree, which has to know.
    using IndexMapRef::map;

    /// Calls enter(item, parent, position, depth) from x down, and leave(item) after a node's
    /// children. Refuses a tree in which an item stands twice.
    template <class Enter, class Leave>
    void walk(int x, Enter enter, Leave leave) const;
    template <class Enter>
    void walk(int x, Enter enter) const {
        walk(x, enter, [](int) {});
    }
    /// Calls f(node) for all nodes from x down.
    template <class F>
    void forEachNode(int x, F f) const;
    int requireRoot() const;
    void updateTops();
    void updateItem(int x, int parentX, int position, int depth, long long direct);

    int enter(HnnItem* item);
    Ref<HnnNode> addNode(const String& name, const Array<String>& childNames, Source source);
    void raiseChildBits(int childN);
    String merge_(int x, int levelN, int counter, const String& prefix);
    /// Also writes a line that ends with the description.
    int makeNode(const Array<int>& members, int& counter, const String& prefix,
                 const String& description);
    int joinMembers(const Array<int>& members, int& counter, const String& prefix);

    struct TopDown {
        int meanX;
        int emptyX;  // The accumulator of leaves that have none.
        int arity;
        double penalty;
        double minMass;
        String prefix;
    };
    void checkPool() const;
    HnnLeaf* leafAt(int x) const;
    /// The leaf's accumulator, or the other one when it has none.
    int gaussOf(int leaf, int otherwise) const;
    double massOf(int leaf) const;
    Array<int> leavesOf(const Array<String>& names) const;
    Array<int> allLeaves() const;
    void checkLeaves(const Array<int>& leaves) const;
    int clusterTopDown(const Array<int>& given, int arity, double penalty, double minMass,
                       const String& prefix);
    int clusterTD_(const Array<int>& leaves, const TopDown& how, int& counter, double& minPrior);
    std::vector<Array<int>> divide(const Array<int>& leaves, const TopDown& how, double& total);

    void place() const;
    /// The items from the model up to the root, in `way_`. Returns how many there are.
    int findWay(int model) const;
    /// Calls f(node, its number, position of the child) from the root down, until f says false or
    /// `countT` ends the way. Returns the number of the node that ended it, or the model's.
    template <class F>
    int follow(int model, F f) const;
    void checkRoot() const;
    template <class Input>
    const Way& findCosts(const Input& input, int t, int model);
    template <class Input>
    ModelScore scoreOf(const Input& input, int t, int model);
    void beginCall();

    int dimN_;
    Ref<GaussAccuPoolDiag> accuPool_;
    Ref<HnnPredictorMap> predictors_;
    int rootX_ = INDEXNULL;
    int childBits_ = 0;
    bool flush_ = false;
    double countT_ = 0.0;

    mutable bool isPlaced_ = false;
    mutable Array<Place> places_;
    mutable Array<int> way_;
    Array<Way> ways_;
    unsigned int stamp_ = 0;
};

/// Goes down from the root to an item.
class HnnTreeIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnTreeIterator", RefObject)

public:
    HnnTreeIterator(HnnTree* tree, int target);

    int getIndex() const { return path_[at_]; }
    /// Fails when the root doesn't reach the item. False at the target.
    bool next();
    String toString() const override { return tree_->getItem(getIndex())->toString(); }

private:
    Ref<HnnTree> tree_;
    int target_;
    Array<int> path_;
    int at_ = 0;
};

}  // namespace QEL
