/*
 * Collects Gaussians of an acoustic model and splits them by their means into a binary tree. The
 * tree reaches the model through an adapter, so both kinds of model are handled alike. Names are
 * added first, which keeps gaussIndices_ sorted and without duplicates; build then reorders that
 * array so that a node is simply a range of positions in it. Nodes lie in the order parent, first
 * subtree, second subtree, and reading a stored tree relies on this. Once nodes exist, reset must
 * come before more Gaussians or another build.
 */
#include "modeler/GaussAdaptTree.h"

#include <algorithm>
#include <numeric>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Random.h"
#include "modeler/GaussSetMap.h"

namespace QEL {

// Nodes

String GaussAdaptTreeNode::toString() const {
    String text = "Index of leftmost Gaussian index  : " + String::valueOf(leftmost) + "\n" +
                  "Index of rightmost Gaussian index : " + String::valueOf(rightmost) + "\n";
    if (leftChild != kNone) {
        text = text + "Left  child node index : " + String::valueOf(int{leftChild}) + "\n";
    }
    if (rightChild != kNone) {
        text = text + "Right child node index : " + String::valueOf(int{rightChild}) + "\n";
    }
    return text;
}

void GaussAdaptTreeNode::write(ObjectOutputStream* out) const {
    out->write(leftmost);
    out->write(rightmost);
    out->write(int{leftChild});
    out->write(int{rightChild});
}

Ref<GaussAdaptTreeNode> GaussAdaptTreeNode::readAndConstruct(ObjectInputStream* in) {
    // Read in a statement of its own, because C++ doesn't fix the order in which arguments are
    // evaluated.
    const int leftmost = in->readInt();
    const Ref<GaussAdaptTreeNode> node(new GaussAdaptTreeNode(leftmost, in->readInt()));
    node->leftChild = static_cast<std::uint16_t>(in->readInt());
    node->rightChild = static_cast<std::uint16_t>(in->readInt());
    return node;
}

// Models

class GaussAdaptTree::MixGaussModel : public Model {
public:
    explicit MixGaussModel(MixGaussMap* map) : map_(map) {}

    int getDimN() const override { return map_->getDimN(); }
    int getGaussN() const override { return map_->getGaussN(); }
    Array<String> getNames() const override { return map_->map().getKeys(); }
    int find(const String& name, int& first) const override {
        const int i = map_->indexOf(name);
        // A missing name becomes -1, so that 0 remains a valid count for a name without Gaussians.
        if (i == INDEXNULL) return -1;
        first = map_->getMixture(i).firstGauss;
        return map_->getMixture(i).gaussCount;
    }
    void getMean(int g, Vector<float>& mean) const override { map_->getMean(g, mean); }
    void setMean(int g, const Vector<float>& mean) override { map_->setMean(g, mean); }
    void getInvCov(int g, Vector<float>& invCov) const override { map_->getInvCov(g, invCov); }
    double getAccuMass(int g) const override { return map_->requireAccus().getAccuMass(g); }
    Vector<double> getAccuMean(int g) const override { return map_->requireAccus().getAccuMean(g); }

private:
    Ref<MixGaussMap> map_;
};

// Fetches the pools from the set map on each call, so a pool that is replaced later takes effect
// without a new model.
class GaussAdaptTree::GaussSetModel : public Model {
public:
    explicit GaussSetModel(GaussSetMap* sets) : sets_(sets) {}

    int getDimN() const override { return static_cast<int>(pool().getDimN()); }
    int getGaussN() const override { return pool().getSize(); }
    Array<String> getNames() const override { return sets_->map().getKeys(); }
    int find(const String& name, int& first) const override {
        const int i = sets_->getIndex(name);
        if (i == INDEXNULL) return -1;
        first = sets_->getSet(i).offset;
        return static_cast<int>(sets_->getSet(i).gaussN);
    }
    void getMean(int g, Vector<float>& mean) const override { pool().getMean_(g, mean); }
    void setMean(int g, const Vector<float>& mean) override { pool().setMean(g, mean); }
    void getInvCov(int g, Vector<float>& invCov) const override { pool().getInvConv(g, invCov); }
    double getAccuMass(int g) const override { return accus().accuMass[g]; }
    Vector<double> getAccuMean(int g) const override {
        Vector<double> sum(accus().dimN);
        std::copy_n(accus().accuMean[g], accus().dimN, sum.begin());
        return sum;
    }

private:
    GaussPool& pool() const {
        if (!sets_->gaussPool) QEL_THROW(NullPointerException, "No GaussPool assigned");
        return *sets_->gaussPool;
    }
    GaussAccuPool& accus() const {
        if (!sets_->gaussAccuPool) QEL_THROW(NullPointerException, "No GaussAccuPool defined.");
        // The index g is used for both pools, so their sizes must agree before statistics are
        // handed out.
        if (sets_->gaussAccuPool->size != getGaussN()) {
            QEL_THROW(IllegalArgumentException, "GaussAccuPool/GaussPool mismatch");
        }
        return *sets_->gaussAccuPool;
    }

    Ref<GaussSetMap> sets_;
};

GaussAdaptTree::GaussAdaptTree(GaussSetMap* sets) {
    // Without sets the tree has no model, and requireModel throws until setAcousticModel provides
    // one.
    if (!sets) return;
    model_ = new GaussSetModel(sets);
    dimN_ = model_->getDimN();
}

void GaussAdaptTree::setAcousticModel(MixGaussMap* model) {
    if (model) {
        // The tree may have been filled or read before this model is set, so its indices are
        // checked here. This happens before any member changes, so a refused model leaves the old
        // one in place. With null, the tree only lets go of its model.
        for (const int g : gaussIndices_) {
            if (g < model->getGaussN()) continue;
            QEL_THROW(IllegalArgumentException, "Regression tree of a model with more Gaussians");
        }
        dimN_ = model->getDimN();
    }
    model_ = model ? new MixGaussModel(model) : nullptr;
}

GaussAdaptTree::Model& GaussAdaptTree::requireModel() const {
    if (!model_) QEL_THROW(NoSuchElementException, "No underlying acoustic model available");
    return *model_;
}

// Gaussians

void GaussAdaptTree::add(const String& name) {
    // Nodes hold positions in gaussIndices_, and merging in new Gaussians would shift these.
    if (!nodes_.empty()) {
        QEL_THROW(Exception,
                  "Can not add Gaussians to a previously build regression tree - reset first");
    }
    if (!model_) QEL_THROW(Exception, "No underlying acoustic model defined");
    int first = 0;
    const int count = model_->find(name, first);
    if (count < 0) QEL_THROW(Exception, "No such element: " + name);

    const int oldN = gaussIndices_.size();
    gaussIndices_.resize(oldN + count);
    std::iota(gaussIndices_.begin() + oldN, gaussIndices_.end(), first);
    // Both halves are sorted, as the merge needs: the old part by earlier calls, the new one by
    // iota. If 4, 5, 8 are present and a set brings 5, 6, the merge gives 4, 5, 5, 6, 8 and unique
    // leaves 4, 5, 6, 8. Sets that overlap therefore count a Gaussian once.
    std::inplace_merge(gaussIndices_.begin(), gaussIndices_.begin() + oldN, gaussIndices_.end());
    gaussIndices_.removeElements(std::unique(gaussIndices_.begin(), gaussIndices_.end()),
                                 gaussIndices_.end());
}

void GaussAdaptTree::addAll() {
    for (const String& name : requireModel().getNames()) add(name);
}

void GaussAdaptTree::reset() {
    gaussIndices_.removeAllElements();
    nodes_.removeAllElements();
    transforms_.removeAllElements();
}

// Building

/// Splits Gaussians into two groups of similar means.
class GaussAdaptTree::Clustering {
public:
    // Copies the means once, so that splitting doesn't ask the model again, but keeps a reference
    // to the caller's index array and reorders it in place. At least one iteration is forced,
    // since the group sizes are counted there.
    Clustering(const Model& model, Array<int>& gaussIndices, int iterationN, double seed)
        : gaussIndices_(gaussIndices),
          means_(gaussIndices.size(), model.getDimN()),
          iterationN_(std::max(iterationN, 1)),
          random_(new Random(seed)) {
        Vector<float> mean;
        for (int i = 0; i < gaussIndices.size(); ++i) {
            model.getMean(gaussIndices[i], mean);
            std::copy(mean.begin(), mean.end(), means_.row(i));
        }
    }

    /// Sorts the Gaussians of a node into two groups, one behind the other. Returns the last
    /// position of the first group.
    int split(int left, int right) {
        // Must come first, because isInSecond compares with the centres found here.
        findCentres(left, right);
        Array<int> order;  // The positions of the first group, then those of the second.
        Array<int> second;
        // Keeps the old order within each group. If positions 3 and 5 of the range 3 to 6 belong
        // to the second group, the order becomes 4, 6, 3, 5 and the result is 3 + 2 - 1 = 4.
        for (int i = left; i <= right; ++i) (isInSecond(i) ? second : order).pushBack(i);
        const int firstN = order.size();
        for (const int i : second) order.pushBack(i);
        reorder(left, order);
        return left + firstN - 1;
    }

private:
    bool isInSecond(int i) const {
        const float* mean = means_.row(i);
        const float* first = centres_[0].data();
        const float* second = centres_[1].data();
        double toFirst = 0.0;
        double toSecond = 0.0;
        for (int d = 0; d < means_.cols(); ++d) {
            const float a = mean[d] - first[d];
            const float b = mean[d] - second[d];
            toFirst += static_cast<double>(a * a);
            toSecond += static_cast<double>(b * b);
        }
        // A tie goes to the second group. When both centres coincide, the first group stays empty
        // and findCentres rejects the attempt.
        return toSecond <= toFirst;
    }

    void reorder(int left, const Array<int>& order) {
        // Gathers the rows in a copy first, since writing in place would overwrite rows that are
        // still to be read.
        Matrix<float> means(order.size(), means_.cols());
        Array<int> indices;
        for (int k = 0; k < order.size(); ++k) {
            std::copy_n(means_.row(order[k]), means_.cols(), means.row(k));
            indices.pushBack(gaussIndices_[order[k]]);
        }
        std::copy(means.block().begin(), means.block().end(), means_.row(left));
        // Indices move together with their means, so that row i still belongs to gaussIndices_[i]
        // when the children are split.
        std::copy(indices.begin(), indices.end(), gaussIndices_.begin() + left);
    }

    /// Tries random beginnings until both groups are large enough. With each attempt, smaller
    /// groups will do.
    void findCentres(int left, int right) {
        constexpr int kAttemptN = 1000;
        double minFraction = 0.4;
        // A range of one position, or an empty one, skips the loop and throws at once;
        // chooseCentres couldn't find two different positions in it.
        for (int attempt = 1; attempt <= kAttemptN && left < right; ++attempt) {
            chooseCentres(left, right);
            int counts[2];
            for (int i = 0; i < iterationN_; ++i) moveCentres(left, right, counts);
            // The share is 0.4 for the first nine attempts, 0.3 from the tenth and 0.225 from the
            // twentieth. With 20 Gaussians, groups of 7 and 13 are refused at first and accepted
            // from the tenth attempt on.
            if (attempt % 10 == 0) minFraction *= 0.75;
            const double total = counts[0] + counts[1];
            // Both groups need at least two members whatever the share, so a range of fewer than
            // four Gaussians can't be split.
            if (counts[0] > 1 && counts[1] > 1 && counts[0] / total >= minFraction &&
                counts[1] / total >= minFraction) {
                return;
            }
        }
        QEL_THROW(Exception,
                  "Can not cluster regression tree to desired depth - not enough Gaussians");
    }

    void chooseCentres(int left, int right) {
        // Truncation turns the draw into a position: for 0 to 3, values up to 3.9 give 0, 1, 2 or
        // 3, and position 4 can't occur.
        const auto draw = [&] { return static_cast<int>(random_->uniform(left, right + 0.9)); };
        const int first = draw();
        // Drawn again until it differs from the first, which would never end if the range had only
        // one position.
        int second = draw();
        while (second == first) second = draw();
        centres_[0] = means_.getRow(first);
        centres_[1] = means_.getRow(second);
    }

    void moveCentres(int left, int right, int (&counts)[2]) {
        const int dimN = means_.cols();
        Vector<double> sums[2] = {Vector<double>(static_cast<unsigned>(dimN)),
                                  Vector<double>(static_cast<unsigned>(dimN))};
        counts[0] = counts[1] = 0;
        for (int i = left; i <= right; ++i) {
            // The bool serves as the group index, 0 for the first and 1 for the second. The
            // centres stay fixed during this loop and move only once the whole range has been
            // assigned.
            const int c = isInSecond(i);
            ++counts[c];
            const float* mean = means_.row(i);
            double* sum = sums[c].data();
            for (int d = 0; d < dimN; ++d) sum[d] += static_cast<double>(mean[d]);
        }
        for (int c = 0; c < 2; ++c) {
            // For an empty group the divisor is 1, which avoids a division by zero and puts its
            // centre at the origin.
            const double factor = 1.0 / std::max(counts[c], 1);
            for (int d = 0; d < dimN; ++d) {
                centres_[c][d] = static_cast<float>(factor * sums[c][d]);
            }
        }
    }

    Array<int>& gaussIndices_;
    Matrix<float> means_;  // Means in the order of `gaussIndices_`.
    int iterationN_;
    Ref<Random> random_;
    Vector<float> centres_[2];
};

void GaussAdaptTree::build(int depth, int iterationN, double seed) {
    if (depth > kMaxDepth) {
        QEL_THROW(IllegalArgumentException, "illegal value for depth parameter - too large");
    }
    if (!nodes_.empty()) {
        QEL_THROW(Exception, "Can not build regression tree - reset existing one first");
    }
    if (gaussIndices_.empty()) {
        QEL_THROW(Exception, "Can not build regression tree - add desired GaussSets first");
    }
    const Model& model = requireModel();
    const Ref<IWriter> log = Log::getInfo();
    *log << "Building MLLR regression tree for " << gaussIndices_.size() << " Gaussians\n[";
    // A full tree of depth 2 has 8 - 1 = 7 nodes. The number only sizes the progress scale in the
    // log; a negative depth shows no marks but still builds the root, just as depth 0 does.
    const int nodeN = depth < 0 ? 0 : (2 << depth) - 1;
    for (int i = 0; i < nodeN; ++i) log->write(i % 5 == 1 ? "+" : "-");
    log->write("]\n[");
    Clustering clustering(model, gaussIndices_, iterationN, seed);
    // If a split throws, the nodes made so far remain and the indices may already be reordered, so
    // a new attempt needs reset first.
    createNode(0, depth, clustering, 0, gaussIndices_.size() - 1);
    log->write("]\n");
}

int GaussAdaptTree::createNode(int level, int depth, Clustering& clustering, int left, int right) {
    const Ref<GaussAdaptTreeNode> node(new GaussAdaptTreeNode(left, right));
    // The node is stored before its children, so the first child lands at i + 1 and the second
    // behind the whole first subtree. At depth 2 the root 0 has children 1 and 4, with leaves 2, 3
    // and 5, 6.
    const int i = nodes_.pushBack(node);
    Log::getInfo()->write("|");
    if (level < depth) {
        const int middle = clustering.split(left, right);
        // A node gets both children or none, so that it stays whole when the second one can't be
        // made.
        const int first = createNode(level + 1, depth, clustering, left, middle);
        const int second = createNode(level + 1, depth, clustering, middle + 1, right);
        node->leftChild = static_cast<std::uint16_t>(first);
        node->rightChild = static_cast<std::uint16_t>(second);
    }
    return i;
}

// Storage

// Gaussians, nodes
void GaussAdaptTree::write(ObjectOutputStream* out) const {
    // Neither the model nor the transforms are stored, so a tree that was read back needs
    // setAcousticModel before its Gaussians can be used.
    QEL::write(out, gaussIndices_);
    QEL::write(out, nodes_);
}

Ref<GaussAdaptTree> GaussAdaptTree::readAndConstruct(ObjectInputStream* in) {
    // The cast picks the constructor, as a bare nullptr would fit both kinds of model.
    const Ref<GaussAdaptTree> tree(new GaussAdaptTree(static_cast<MixGaussMap*>(nullptr)));
    readElements(in, tree->gaussIndices_, in->readCount());
    // Only negative indices can be refused here; the upper limit is checked when a model is set.
    for (const int g : tree->gaussIndices_) {
        if (g < 0) QEL_THROW(IOException, "GaussAdaptTree: no such Gaussian");
    }
    for (int n = in->readCount(); n > 0; --n) {
        Ref<GaussAdaptTreeNode> node;
        readNonNull(in, node);
        tree->nodes_.pushBack(node);
    }
    const int nodeN = tree->nodes_.size();
    // Gaussians without nodes are accepted, as in a tree that wasn't built yet. Otherwise the walk
    // from the root must end exactly behind the last node, or some nodes would be out of reach.
    if (nodeN > 0 && tree->checkNode(0, 0, 0, tree->gaussIndices_.size() - 1) != nodeN) {
        QEL_THROW(IOException, "GaussAdaptTree: nodes outside the tree");
    }
    return tree;
}

/// Throws unless the nodes from i on form a tree that `build` could make for these positions.
/// Returns the index of the node behind them.
int GaussAdaptTree::checkNode(int i, int level, int left, int right) const {
    const auto refuse = [] { QEL_THROW(IOException, "GaussAdaptTree: impossible tree"); };
    // The level limit bounds the recursion, and the index is checked before the node is touched.
    if (level > kMaxDepth || i >= nodes_.size()) refuse();
    const GaussAdaptTreeNode& node = *nodes_[i];
    if (node.leftmost != left || node.rightmost != right) refuse();
    if (node.leftChild == GaussAdaptTreeNode::kNone &&
        node.rightChild == GaussAdaptTreeNode::kNone) {
        return i + 1;
    }
    // The first child must follow its parent directly, as createNode places it. The range check
    // protects the access in the next statement.
    if (node.leftChild != i + 1 || node.leftChild >= nodes_.size()) refuse();
    const int middle = nodes_[node.leftChild]->rightmost;
    // Either child may be empty: a middle of left - 1 leaves the first without positions, and a
    // middle equal to right leaves the second without any.
    if (middle < left - 1 || middle > right) refuse();
    // The index behind the first subtree is where the second child must be. In the tree of depth
    // 2, the call for node 1 returns 4.
    const int next = checkNode(node.leftChild, level + 1, left, middle);
    if (node.rightChild != next) refuse();
    return checkNode(node.rightChild, level + 1, middle + 1, right);
}

}  // namespace QEL
