#include "decoder/TrellisCostCache.h"

#include <algorithm>

#include "base/StringBuffer.h"
#include "decoder/TrellisTree.h"

namespace QEL {

namespace {

/// With more arcs it takes less time to ask for the words below the few roots that matter.
constexpr int kFewArcs = 64;

}  // namespace

TrellisCostTree::TrellisCostTree(TrellisTree* tree) : fillerLmCost_(tree->fillerLmCost) {
    subtrees_.resize(tree->roots_.size());
    int wordN = 0;
    for (int r = 0; r < subtrees_.size(); ++r) {
        buildRoot(static_cast<std::uint32_t>(r), tree);
        wordN = std::max(wordN, subtrees_[r].words.size());
    }
    scratch_.resize(wordN + 1);
}

/// Counts the words below a root that are no fillers.
int TrellisCostTree::countWords(std::uint32_t root, const TrellisTree& tree) const {
    int wordN = 0;
    const auto countLeafs = [&](int leaf) {
        for (; leaf != INDEXNULL; leaf = tree.leafs_[leaf].nextLeaf) {
            wordN += !tree.leafs_[leaf].filler;
        }
    };
    countLeafs(tree.roots_[root].firstLeaf);
    Array<int> open;
    const auto addChildren = [&](int child) {
        for (; child != INDEXNULL; child = tree.nodes_[child].nextSibling) open.pushBack(child);
    };
    addChildren(tree.roots_[root].firstChild);
    while (!open.empty()) {
        const TrellisNode& node = tree.nodes_[open.takeBack()];
        countLeafs(node.firstLeaf);
        addChildren(node.firstChild);
    }
    return wordN;
}

void TrellisCostTree::buildRoot(std::uint32_t root, TrellisTree* tree) {
    TrellisCostSubtree& subtree = subtrees_[root];
    const int fillerSlot = countWords(root, *tree);
    subtree.words.ensureCapacity(static_cast<std::size_t>(fillerSlot));

    // Children come before their parents. Each leaves its result in the slot that it names.
    struct Level {
        int node;   // None for the root.
        int child;  // The next one to visit.
        int firstSlot;
    };
    Array<int> slots;
    Array<Level> path;
    path.pushBack({INDEXNULL, tree->roots_[root].firstChild, 0});
    while (!path.empty()) {
        if (const int child = path.back().child; child != INDEXNULL) {
            path.back().child = tree->nodes_[child].nextSibling;
            path.pushBack({child, tree->nodes_[child].firstChild, slots.size()});
            continue;
        }
        const Level level = path.takeBack();
        const bool isRoot = level.node == INDEXNULL;
        int leaf = isRoot ? tree->roots_[root].firstLeaf : tree->nodes_[level.node].firstLeaf;
        const bool isLink = slots.size() - level.firstSlot < 2 && leaf == INDEXNULL;
        if (!isLink) {
            for (; leaf != INDEXNULL; leaf = tree->leafs_[leaf].nextLeaf) {
                const TrellisLeaf& l = tree->leafs_[leaf];
                slots.pushBack(l.filler ? fillerSlot : subtree.words.size());
                subtree.hasFillers |= l.filler;
                if (!l.filler) subtree.words.pushBack(l.vocabIndex);
            }
            subtree.program.pushBack(slots.size() - level.firstSlot);
            for (int i = level.firstSlot; i < slots.size(); ++i) subtree.program.pushBack(slots[i]);
            ++subtree.lineN;
            slots.resize(level.firstSlot + 1);
        }
        // An element with a single successor has its place.
        const TrellisCostIndex index{root, subtree.lineN - 1};
        (isRoot ? tree->roots_[root].costIndex : tree->nodes_[level.node].costIndex) = index;
    }
    subtree.program.minimizeCapacity();
}

ModelScore TrellisCostTree::lowestCost(std::uint32_t root, FsmArcIterator* arcs) const {
    const TrellisCostSubtree& subtree = subtrees_[root];
    arcs->minCost(subtree.words, scratch_);
    const ModelScore* costs = scratch_.data();
    ModelScore lowest = subtree.hasFillers ? fillerLmCost_ : WORSTSCORE;
    for (int i = 0, n = subtree.words.size(); i < n; ++i) lowest = min(lowest, costs[i]);
    return lowest;
}

void TrellisCostTree::findLowestCosts(const TrellisTree& tree, FsmArcIterator* arcs,
                                      Array<ModelScore>& costs) const {
    for (int r = 0; r < subtrees_.size(); ++r) {
        costs[r] = subtrees_[r].hasFillers ? fillerLmCost_ : WORSTSCORE;
    }
    const Dict& dict = *tree.dict;
    for (bool more = arcs->begin(); more; more = arcs->nextArc(false)) {
        for (int d = dict.getDictIndex(arcs->inpLabel); d != INDEXNULL; d = dict.getVariant(d)) {
            const int root = tree.rootOf(d);
            if (root != INDEXNULL) costs[root] = min(costs[root], arcs->cost);
        }
    }
}

void TrellisCostTree::fillCostLine(std::uint32_t root, Array<ModelScore>& line,
                                   FsmArcIterator* arcs) const {
    const TrellisCostSubtree& subtree = subtrees_[root];
    arcs->minCost(subtree.words, scratch_);
    line.resize(static_cast<int>(subtree.lineN));
    ModelScore* slots = scratch_.data();
    slots[subtree.words.size()] = fillerLmCost_;
    const int* p = subtree.program.begin();
    for (ModelScore& cost : line) {
        const int* const end = p + 1 + *p;
        ModelScore& first = slots[*++p];
        ModelScore lowest = first;
        while (++p < end) lowest = min(lowest, slots[*p]);
        first = lowest;
        cost = lowest;
    }
}

TrellisCostCache::TrellisCostCache(TrellisTree* tree, unsigned int cacheSize, Fsm* fsm, int)
    : tree_(tree),
      rootN_(tree->roots_.size()),
      weight_(tree->lmLaWeight),
      costTree_(tree),
      fsm_(fsm),
      cacheSize_(static_cast<int>(std::min<unsigned>(cacheSize, INT_MAX))),
      costs_(this->cacheSize_) {
    for (const TrellisRoot& root : tree->roots_) rootCosts_.pushBack(root.cost);
}

void TrellisCostCache::find(unsigned long long state) {
    lastSlot_ = INDEXNULL;
    const auto place = costs_.getSlot(state);
    TrellisCost& cost = costs_.valueAt(place.slot);
    if (place.isNew) cost.arcs = nullptr;
    // Also when the machine failed before.
    if (!cost.arcs) {
        cost.lines.resize(rootN_);
        for (Array<ModelScore>& line : cost.lines) line.resize(0);
        cost.entryCosts.resize(0);
        cost.entryCosts.resize_(rootN_, kUnknown);
        // An iterator of its own: the machine may hand out this one again.
        const Ref<FsmArcIterator> arcs = fsm_->arcs(state)->copy();
        arcs->compile();
        if (arcs->size() <= kFewArcs) findEntryCosts(cost, *arcs);
        cost.arcs = arcs;
    }
    if (cost.lastFrame != frameCount_ || place.isNew) ++frameRequestN_;
    cost.lastFrame = frameCount_;
    lastState_ = state;
    lastSlot_ = place.slot;
    lastEntryCosts_ = cost.entryCosts.data();
}

ModelScore TrellisCostCache::entryCostOf(int root, ModelScore lowest) const {
    return lowest < WORSTSCORE ? sumOf(weigh(weight_, lowest), rootCosts_[root]) : kNever;
}

void TrellisCostCache::findEntryCosts(TrellisCost& cost, FsmArcIterator& arcs) const {
    costTree_.findLowestCosts(*tree_, &arcs, cost.entryCosts);
    for (int r = 0; r < rootN_; ++r) cost.entryCosts[r] = entryCostOf(r, cost.entryCosts[r]);
}

ModelScore TrellisCostCache::findEntryCost(int root) {
    return lastEntryCosts_[root] =
               entryCostOf(root, costTree_.lowestCost(static_cast<std::uint32_t>(root),
                                                      costs_.valueAt(lastSlot_).arcs.get()));
}

void TrellisCostCache::fill(std::uint32_t root, Array<ModelScore>& line) {
    costTree_.fillCostLine(root, line, costs_.valueAt(lastSlot_).arcs.get());
}

bool TrellisCostCache::nextFrame() {
    const bool isThrashing = frameRequestN_ > 30LL * cacheSize_;
    frameRequestN_ = 0;
    ++frameCount_;
    return isThrashing;
}

String TrellisCostCache::toString() const {
    // Nothing counts look-ups, so the shares are those of nothing.
    StringBuffer text;
    text->append_("cacheSize:%d n:0 missN:0 (-nan%%) buildN:0 (-nan%%", cacheSize_);
    return text;
}

}  // namespace QEL
