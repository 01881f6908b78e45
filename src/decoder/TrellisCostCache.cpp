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
    Array<std::uint32_t> positions;  // Of the elements whose results these are. None for words.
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
                TrellisLeaf& l = tree->leafs_[leaf];
                slots.pushBack(l.filler ? fillerSlot : subtree.words.size());
                subtree.hasFillers |= l.filler;
                if (!l.filler) subtree.words.pushBack(l.vocabIndex);
                l.costPosition = subtree.lineN;
                positions.pushBack(kNone);
            }
            subtree.program.pushBack(slots.size() - level.firstSlot);
            for (int i = level.firstSlot; i < slots.size(); ++i) {
                subtree.program.pushBack(slots[i]);
                if (positions[i] != kNone) subtree.parents[positions[i]] = subtree.lineN;
            }
            slots.resize(level.firstSlot + 1);
            positions.resize(level.firstSlot + 1);
            positions.back() = subtree.lineN++;
            subtree.parents.pushBack(kNone);
        }
        // An element with a single successor has its place.
        const TrellisCostIndex index{root, subtree.lineN - 1};
        (isRoot ? tree->roots_[root].costIndex : tree->nodes_[level.node].costIndex) = index;
    }
    subtree.program.minimizeCapacity();
    subtree.parents.minimizeCapacity();
}

ModelScore TrellisCostTree::lowestCost(std::uint32_t root, FsmArcIterator* arcs) const {
    const TrellisCostSubtree& subtree = subtrees_[root];
    arcs->minCost(subtree.words, scratch_);
    const ModelScore* costs = scratch_.data();
    ModelScore lowest = subtree.hasFillers ? fillerLmCost_ : WORSTSCORE;
    for (int i = 0, n = subtree.words.size(); i < n; ++i) lowest = min(lowest, costs[i]);
    return lowest;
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

void TrellisCostTree::fillCostLine(std::uint32_t root, Array<ModelScore>& line,
                                   const Array<TrellisCostWord>& words) const {
    const TrellisCostSubtree& subtree = subtrees_[root];
    line.resize(0);
    line.resize_(static_cast<int>(subtree.lineN), WORSTSCORE);
    for (const TrellisCostWord& word : words) {
        if (word.root != static_cast<int>(root)) continue;
        // Where a cheaper word was, it was in all elements before, too.
        for (std::uint32_t p = word.position; p != kNone && word.cost < line[p];
             p = subtree.parents[p]) {
            line[p] = word.cost;
        }
    }
}

TrellisCostCache::TrellisCostCache(TrellisTree* tree, unsigned int cacheSize, Fsm* fsm, int)
    : tree_(tree),
      rootN_(tree->roots_.size()),
      weight_(tree->lmLaWeight),
      costTree_(tree),
      fsm_(fsm),
      cacheSize_(static_cast<int>(std::min<unsigned>(cacheSize, INT_MAX))),
      largeStates_(this->cacheSize_),
      costs_(this->cacheSize_) {
    for (const TrellisRoot& root : tree->roots_) rootCosts_.pushBack(root.cost);
    for (int r = 0; r < rootN_; ++r) {
        const bool hasFillers = costTree_.hasFillers(static_cast<std::uint32_t>(r));
        fillerCosts_.pushBack(entryCostOf(r, hasFillers ? tree->fillerLmCost : WORSTSCORE));
        if (hasFillers) fillerRoots_.pushBack(r);
    }
}

void TrellisCostCache::find(unsigned long long state) {
    last_ = nullptr;
    const int slot = costs_.find(state);
    TrellisCost* cost = slot != costs_.none ? &costs_.valueAt(slot) : nullptr;
    // Large states have none there, and neither have those where the machine failed before.
    if (!cost || !cost->arcs) cost = &findLargeOrNew(state);
    if (cost->lastFrame != frameCount_) ++frameRequestN_;
    cost->lastFrame = frameCount_;
    lastState_ = state;
    last_ = cost;
    lastEntryCosts_ = cost->entryCosts.data();
}

TrellisCostCache::TrellisCost& TrellisCostCache::findLargeOrNew(unsigned long long state) {
    if (const int slot = largeStates_.find(state); slot != largeStates_.none) {
        if (TrellisCost& cost = largeStates_.valueAt(slot); cost.arcs) return cost;
    }
    // An iterator of its own: the machine may hand out this one again.
    const Ref<FsmArcIterator> arcs = fsm_->arcs(state)->copy();
    arcs->compile();
    auto& states = arcs->size() > kFewArcs ? largeStates_ : costs_;
    TrellisCost& cost = states.valueAt(states.getSlot(state).slot);
    fillState(cost, arcs);
    return cost;
}

void TrellisCostCache::fillState(TrellisCost& cost, const Ref<FsmArcIterator>& arcs) {
    cost.arcs = nullptr;
    cost.lastFrame = -1;
    cost.lines.resize(rootN_);
    // Mostly few, while there may be hundreds of roots.
    for (int root : cost.filledLines) cost.lines[root].resize(0);
    cost.filledLines.resize(0);
    cost.words.resize(0);
    cost.hasFewRoots = arcs->size() <= kFewArcs;
    if (cost.hasFewRoots) {
        listWords(*arcs, cost.words);
        cost.entryCosts = fillerCosts_;
        cost.roots = fillerRoots_;
        for (const TrellisCostWord& word : cost.words) {
            ModelScore& entryCost = cost.entryCosts[word.root];
            entryCost = min(entryCost, entryCostOf(word.root, word.cost));
            cost.roots.pushBack(word.root);
        }
        std::sort(cost.roots.begin(), cost.roots.end());
        cost.roots.resize(static_cast<int>(std::unique(cost.roots.begin(), cost.roots.end()) -
                                           cost.roots.begin()));
    } else {
        cost.entryCosts.resize(0);
        cost.entryCosts.resize_(rootN_, kUnknown);
    }
    cost.arcs = arcs;
}

ModelScore TrellisCostCache::entryCostOf(int root, ModelScore lowest) const {
    return lowest < WORSTSCORE ? sumOf(weigh(weight_, lowest), rootCosts_[root]) : kNever;
}

void TrellisCostCache::listWords(FsmArcIterator& arcs, Array<TrellisCostWord>& words) const {
    const Dict& dict = *tree_->dict;
    for (bool more = arcs.begin(); more; more = arcs.nextArc(false)) {
        for (int d = dict.getDictIndex(arcs.inpLabel); d != INDEXNULL; d = dict.getVariant(d)) {
            if (const TrellisLeaf* const leaf = tree_->leafOf(d)) {
                words.pushBack({leaf->root, leaf->costPosition, arcs.cost});
            }
        }
    }
}

ModelScore TrellisCostCache::findEntryCost(int root) {
    return lastEntryCosts_[root] = entryCostOf(
               root, costTree_.lowestCost(static_cast<std::uint32_t>(root), last_->arcs.get()));
}

void TrellisCostCache::fill(std::uint32_t root) {
    TrellisCost& cost = *last_;
    cost.filledLines.pushBack(static_cast<int>(root));
    if (cost.arcs->size() <= kFewArcs && !costTree_.hasFillers(root)) {
        costTree_.fillCostLine(root, cost.lines[root], cost.words);
    } else {
        costTree_.fillCostLine(root, cost.lines[root], cost.arcs.get());
    }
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
