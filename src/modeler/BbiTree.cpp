#include "modeler/BbiTree.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "base/ProgressIndicator.h"

namespace QEL {

/// The edges of all boxes, dimension after dimension, in each by position.
struct BbiTree::BbiBounds {
    struct Item {
        int gaussIndex;
        bool isLower;
        float position;
    };

    BbiBounds(const GaussArray& gaussians, double threshold);

    const Item* begin(int d) const {
        return items.begin() + static_cast<std::ptrdiff_t>(d) * itemsPerDim;
    }
    const Item* end(int d) const { return begin(d) + itemsPerDim; }
    /// The split that leaves the fewest active Gaussians on both sides.
    BbiNode bestSplit(const Array<bool>& active, int activeN) const;

    Array<Item> items;
    int dimN;
    int itemsPerDim;
};

BbiTree::BbiBounds::BbiBounds(const GaussArray& gaussians, double threshold)
    : dimN(gaussians.getDimN()), itemsPerDim(2 * gaussians.getGaussN()) {
    if (!(threshold > 0.0 && threshold < 1.0)) {
        QEL_THROW(IllegalArgumentException, "Illegal threshold");
    }
    *Log::getInfo() << "Creating BBI box data structure";
    const float distance = -static_cast<float>(std::log(threshold));
    items.ensureCapacity(static_cast<std::size_t>(itemsPerDim) * static_cast<std::size_t>(dimN));
    for (int d = 0; d < dimN; ++d) {
        for (int g = 0; g < itemsPerDim / 2; ++g) {
            const float mean = gaussians.getMeanScalar(g, d);
            const float width = std::sqrt(distance / gaussians.getIvarScalar(g, d));
            items.pushBack({g, true, mean - width});
            items.pushBack({g, false, mean + width});
        }
        std::stable_sort(items.end() - itemsPerDim, items.end(),
                         [](const Item& a, const Item& b) { return a.position < b.position; });
        *Log::getInfo() << ".";
    }
    *Log::getInfo() << "done.\n";
}

// The best place in a dimension is the median of the active edges. Then as many boxes lie wholly
// behind it as before it, and the others straddle it.
BbiTree::BbiNode BbiTree::BbiBounds::bestSplit(const Array<bool>& active, int activeN) const {
    BbiNode node;
    int best = activeN;
    for (int d = 0; d < dimN && activeN > 0; ++d) {
        const Item* item = begin(d);
        int passedN = 0;
        int endedN = 0;
        for (; passedN < activeN; ++item) {
            // Without branches, since nobody can foresee which boxes are active.
            const int isActive = active[item->gaussIndex];
            passedN += isActive;
            endedN += isActive & !item->isLower;
        }
        const int straddling = activeN - 2 * endedN;
        if (straddling >= best) continue;
        best = straddling;
        const float before = item[-1].position;
        while (!active[item->gaussIndex]) ++item;
        node.splitDimX = d;
        node.splitPos = (before + item->position) * 0.5f;
    }
    return node;
}

BbiTree::BbiTree(int gaussN, int depth, double threshold)
    : GaussSelector(gaussN), depth_(depth), threshold_(threshold) {
    if (depth < 0 || depth > kMaxDepth) QEL_THROW(IllegalArgumentException, "Illegal depth");
    nodes_.resize_(1 << depth, BbiNode());
    allocLeaves_();
}

BbiTree::BbiTree(MixGaussMap* map, int depth, double threshold, ProgressIndicator* progress)
    : BbiTree(map->getGaussN(), depth, threshold) {
    construct(MixGaussMap2GaussArrayAdapter(map));
    if (progress) progress->setLocalPercentDone(100);
}

BbiTree::BbiTree(GaussPool* pool, int depth, double threshold)
    : BbiTree(pool->getSize(), depth, threshold) {
    construct(GaussPool2GaussArrayAdapter(pool));
}

void BbiTree::allocLeaves_() {
    leaves_.removeAllElements();
    for (int leaf = 0; leaf < 1 << depth_; ++leaf) leaves_.pushBack(new GaussActivation);
}

void BbiTree::construct(const GaussArray& gaussians) {
    const BbiBounds bounds(gaussians, threshold_);
    *Log::getInfo() << "Building BBI tree";
    build(1, 0, bounds, Array<bool>(static_cast<unsigned>(modelGaussN_), true),
          std::max(static_cast<int>((2LL << depth_) / 40), 1));
    long long activeN = 0;
    for (const Ref<GaussActivation>& leaf : leaves_) {
        for (const unsigned int word : leaf->words) activeN += std::popcount(word);
    }
    *Log::getInfo() << "done.\nAverage #Gaussians per leaf:"
                    << String::valueOf(static_cast<double>(activeN) / leaves_.size()) << "\n";
}

void BbiTree::build(int node, int level, const BbiBounds& bounds, const Array<bool>& active,
                    int dotEvery) {
    if (node % dotEvery == 0) *Log::getInfo() << ".";
    if (level >= depth_) {
        GaussActivation& leaf = *leaves_[node - (1 << depth_)];
        leaf.resize(modelGaussN_);
        for (int g = 0; g < modelGaussN_; ++g) {
            if (active[g]) leaf.activate(g);
        }
        return;
    }
    const int activeN = static_cast<int>(std::count(active.begin(), active.end(), true));
    const BbiNode split = nodes_[node] = bounds.bestSplit(active, activeN);
    dimN_ = std::max(dimN_, split.splitDimX + 1);
    Array<bool> left(active);
    Array<bool> right(active);
    if (split.splitDimX >= 0) {
        for (const BbiBounds::Item* item = bounds.begin(split.splitDimX);
             item < bounds.end(split.splitDimX); ++item) {
            const bool isBelow = item->position < split.splitPos;
            if (isBelow && !item->isLower) right[item->gaussIndex] = false;
            if (!isBelow && item->isLower) left[item->gaussIndex] = false;
        }
    }
    build(2 * node, level + 1, bounds, left, dotEvery);
    build(2 * node + 1, level + 1, bounds, right, dotEvery);
}

Ref<GaussSelector> BbiTree::cloneForDifferentModeler(MixGaussMap* map,
                                                     ProgressIndicator* progress) const {
    return new BbiTree(map, depth_, threshold_, progress);
}

Ref<GaussActivation> BbiTree::score(const Vector<float>& frame) const {
    if (frame.size() < dimN_) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    int node = 1;
    for (int level = 0; level < depth_; ++level) {
        const BbiNode& split = nodes_[node];
        const bool isRight = split.splitDimX >= 0 && frame[split.splitDimX] >= split.splitPos;
        node = 2 * node + isRight;
    }
    return leaves_[node - (1 << depth_)];
}

String BbiTree::getNodeDesc(unsigned int node) const {
    if (node == 0 || node >= 1u << depth_) {
        QEL_THROW(IllegalArgumentException, "Illegal node index");
    }
    const BbiNode& split = nodes_[node];
    return String("SplitDimX: ") + String::valueOf(split.splitDimX) +
           " SplitPos: " + String::valueOf(split.splitPos);
}

String BbiTree::toString() const {
    return String("GaussN: ") + String::valueOf(modelGaussN_) +
           " Depth: " + String::valueOf(depth_) + " Threshold: " + String::valueOf(threshold_);
}

// Gaussians, depth, threshold, splits from the root on, leaves
void BbiTree::write(ObjectOutputStream* out) const {
    out->write(modelGaussN_);
    out->write(depth_);
    out->write(threshold_);
    for (int node = 1; node < nodes_.size(); ++node) {
        out->write(nodes_[node].splitDimX);
        out->write(nodes_[node].splitPos);
    }
    for (const Ref<GaussActivation>& leaf : leaves_) leaf->write(out);
}

Ref<BbiTree> BbiTree::readAndConstruct(ObjectInputStream* in) {
    const int gaussN = in->readInt();
    const int depth = in->readInt();
    const double threshold = in->readDouble();
    if (gaussN < 0 || depth < 0 || depth > kMaxDepth) {
        QEL_THROW(IOException, "BbiTree: impossible size");
    }
    // Nodes and leaves are added as they come, since a short file can claim very many.
    const Ref<BbiTree> tree(new BbiTree(gaussN, 0, threshold));
    tree->depth_ = depth;
    for (int node = 1; node < 1 << depth; ++node) {
        BbiNode split;
        split.splitDimX = in->readInt();
        split.splitPos = in->readFloat();
        if (split.splitDimX < -1 || split.splitDimX == INT_MAX) {
            QEL_THROW(IOException, "BbiTree: impossible dimension");
        }
        tree->dimN_ = std::max(tree->dimN_, split.splitDimX + 1);
        tree->nodes_.pushBack(split);
    }
    tree->leaves_.removeAllElements();
    for (int leaf = 0; leaf < 1 << depth; ++leaf) {
        const Ref<GaussActivation> activation(new GaussActivation);
        activation->read(in);
        if (!activation->words.empty() && activation->words.size() != gaussN / 32 + 1) {
            QEL_THROW(IOException, "BbiTree: a leaf is for other Gaussians");
        }
        tree->leaves_.pushBack(activation);
    }
    return tree;
}

}  // namespace QEL
