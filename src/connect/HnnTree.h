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
    /// Makes a tree without items. Nodes will find their predictors in the map.
    static Ref<HnnTree> construct(int dimN, HnnPredictorMap* predictors);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<HnnTree>(); }

    bool hasNames() const override { return true; }
    int getModelN() const override { return getSize(); }
    /// The number of a model. With a count threshold, that of the node that stands for it.
    int indexOf(const String& name) const override;
    const String& nameOf(int i) const override { return getItem(i)->name; }
    HnnItem* getItem(int i) const { return map_.getValue(i).get(); }
    int getRootX() const { return rootX_; }
    Ref<HnnPredictorMap> getPredictorMap() const { return predictors_; }

    // Costs of models. Those that can't be reached from the root cost 0.
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int t, const int* models, ModelScore* out,
                    unsigned int n) override;
    void modelScore(const Matrix<Fixed16>& x, int t, const int* models, ModelScore* out,
                    unsigned int n);
    void score(FeatureFrame* frame, int t, const int* models, ModelScore* out, unsigned int n) {
        modelScore(frame, t, models, out, n);
    }
    ModelScore score(FeatureFrame* frame, int t, int model);
    /// The cost without the priors.
    ModelScore modelPosterior(FeatureFrame* frame, int t, int model);
    ModelScore modelPrior(int model) const;

    /// Sets how often a node has to be seen to count for itself. A node that was seen less often
    /// stands for all items below it. Returns how many models are left.
    int setCountT(double countT);
    /// Sets the root, and gives `targetNA` and `bufferNA` their first values.
    void setRootX(int x);
    // These compute `depth` and `direct` of the items anew. Scoring doesn't need them.
    void update();
    void update(int x);
    void updateDFS(int x, short depth, long long direct);
    /// Lists the items on the way from the root to this one.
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
    /// Adds a leaf for each answer of a decision tree. Returns how many.
    int addFromTree(InducerTree* t);
    /// Joins every `levelN` levels into one, from the leaves up. Returns the name of the
    /// new top. Without `name`, this becomes the root.
    String merge(const String& name, int levelN, const String& prefix);
    String merge(int levelN, const String& prefix);
    /// Returns the height of x, followed by the items that are left.
    Array<int> mergeDFS(int x, int levelN, int& counter, const String& prefix);
    /// Removes all nodes. The leaves get new numbers.
    void removeAllNodes();

    // These measure the tree below an item.
    int leafN() const;
    int numNodesDFS(int x) const;
    int reachableNodes() const { return rootX_ == INDEXNULL ? 0 : numNodesDFS(rootX_); }
    int numLeavesDFS(int x) const;
    int reachableLeaves() const { return rootX_ == INDEXNULL ? 0 : numLeavesDFS(rootX_); }
    int depthDFS(int x) const;

    // Statistics.
    using ModelerFeature::modelAccu;
    void modelAccu(FeatureFrame* frame, int t, int model, ModelScore gamma) override;
    /// Adds a frame to the statistics of a model: to the leaf's accumulator, or with `train` to the
    /// samplers of the nodes above it.
    void accu(FeatureFrame* frame, int t, int model, double gamma);
    void count(int model);
    void clearCounts();
    void clearCountsDFS(int x);
    /// Makes an empty accumulator for each leaf.
    void createAccus();
    Ref<GaussAccuPoolDiag> getAccuPool() const { return accuPool_; }
    /// Makes samplers for nodes that were seen at least `minCount` times. With `flush`, samplers
    /// that are full are written to files.
    void createSamplers(double minCount, bool flush);
    void clearSamplers();
    void destroySamplers();
    void saveSamplers(int minCount, bool flag);
    void normalizeSamplers(const Vector<float>& mean, const Vector<float>& scale);
    // The same for the tree below an item.
    int createSamplersDFS(int x, int dimN, double minCount);
    void clearSamplersDFS(int x);
    void destroySamplersDFS(int x);
    void saveSamplersDFS(int x, int minCount, bool flag);
    void normalizeSamplersDFS(int x, const Vector<float>& mean, const Vector<float>& scale);

    // Clustering. Makes nodes over those leaves whose accumulators hold something. The new nodes
    // are named by the prefix and a number. They may replace nodes of such names, but no leaves.
    // `penalty` favours clusters of similar mass; below `minMass`, nothing but mass counts.
    // Functions without `leaves` or `names` take all leaves, and make the new top the root.

    /// Joins the two nearest clusters until only one is left.
    int clusterBU(const Array<int>& leaves, double penalty, double minMass, const String& prefix);
    String clusterBU(double penalty, double minMass, const String& prefix);
    String clusterBU(const Array<String>& names, double penalty, double minMass,
                     const String& prefix);
    /// Finds the k Gaussians that are nearest to the one at position i, among those with
    /// lower numbers. The nearest is on top.
    IndexPriorityQueue<int, int, float> buildDPQ(const Array<int>& gaussA, int i, int k,
                                                 double penalty, double minMass) const;
    /// Divides the leaves into `arity` clusters, then each cluster in the same way. Works with 2 *
    /// `arity` accumulators from `meanX` on.
    int clusterTD(const Array<int>& leaves, int meanX, int arity, int& counter, double penalty,
                  double minMass, double& minPrior, const String& prefix);
    String clusterTD(int arity, double penalty, double minMass, const String& prefix);
    String clusterTD(const Array<String>& names, int arity, double penalty, double minMass,
                     const String& prefix);

    static int defaultBufferN_;

    bool train = false;  ///< Whether statistics go to the samplers.
    int clusterIterN = 50;
    /// For each level, how many patterns its nodes shall gather; 0 for all.
    Vector<int> targetNA;
    Vector<int> bufferNA;         ///< For each level, how many patterns its samplers have room for.
    String samplePath = ".";      ///< Where samplers are saved.
    ModelScore pruneT{999999.0};  ///< The search for a leaf's cost stops when it is above this.
    bool SDP = true;              ///< Whether `SDPOffset` is added when the search stops.
    double SDPOffset = 1000.0;
    bool divPriors = true;
    ModelScore priorWeight{1};

private:
    friend class HnnItem;
    friend class HnnNode;
    friend class HnnLeaf;
    friend class HnnTreeIterator;

    enum class Source { Editing, Stream };

    /// Where an item stands in the tree. Found for all items in one walk, again after each change.
    struct Place {
        const HnnNode* parent = nullptr;
        int parentX = INDEXNULL;
        int position = 0;     // The position among the parent's children.
        int uniformCost = 0;  // The cost of this choice when the parent has no predictor.
    };
    /// The cost of an item in the frame that is being scored.
    struct Way {
        unsigned int stamp = 0;
        bool isStopped = false;
        long long cost = 0;
        long long prior = 0;
    };

    HnnTree(int dimN, HnnPredictorMap* predictors) : dimN_(dimN), predictors_(predictors) {}

    // Hidden, since items may only change through the tree.
    using IndexMapRef::map;

    /// Goes down from x. Calls enter(item, parent, position, depth) for each item, and leave(item)
    /// behind a node's children. Throws when an item stands twice in the tree.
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
    /// Makes a node over `members`. Logs that, with the description at the end of the line.
    int makeNode(const Array<int>& members, int& counter, const String& prefix,
                 const String& description);
    int joinMembers(const Array<int>& members, int& counter, const String& prefix);

    struct TopDown {
        int meanX;
        int emptyX;  // The accumulator for leaves that have none of their own.
        int arity;
        double penalty;
        double minMass;
        String prefix;
    };
    void checkPool() const;
    HnnLeaf* leafAt(int x) const;
    /// The number of the leaf's accumulator, or `otherwise` when it has none.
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
    /// Fills `way_` with the items from the model up to the root. Returns how many there are.
    int findWay(int model) const;
    /// Goes from the root down to a model. Calls f(node, its number, position of the child) for
    /// each node. Stops when f returns false, or when a node was seen too rarely (see `setCountT`).
    /// Returns the number of the node where it stopped, or of the model.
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

/// Goes from the root down to an item, step by step.
class HnnTreeIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnTreeIterator", RefObject)

public:
    HnnTreeIterator(HnnTree* tree, int target);

    int getIndex() const { return path_[at_]; }
    /// Goes one step down. False at the item. Throws when the root doesn't lead to it.
    bool next();
    String toString() const override { return tree_->getItem(getIndex())->toString(); }

private:
    Ref<HnnTree> tree_;
    int target_;
    Array<int> path_;
    int at_ = 0;
};

}  // namespace QEL
