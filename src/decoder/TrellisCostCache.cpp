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

/// Level by level, so that the elements behind the same one are side by side.
void TrellisCostTree::buildRoot(std::uint32_t root, TrellisTree* tree) {
    struct Word {
        unsigned int word;
        int place;  // Among the successors.
    };
    TrellisCostSubtree& subtree = subtrees_[root];
    Array<Word> words;
    Array<int> nodes;  // By position. None for the root.
    nodes.pushBack(INDEXNULL);
    subtree.parents.pushBack(kNone);
    for (int p = 0; p < nodes.size(); ++p) {
        const auto position = static_cast<std::uint32_t>(p);
        int node = nodes[p];
        int leaf;
        int child;
        // An element with a single successor shares its place.
        for (bool isLink = true; isLink; node = child) {
            const bool isRoot = node == INDEXNULL;
            (isRoot ? tree->roots_[root].costIndex : tree->nodes_[node].costIndex) = {root,
                                                                                      position};
            leaf = isRoot ? tree->roots_[root].firstLeaf : tree->nodes_[node].firstLeaf;
            child = isRoot ? tree->roots_[root].firstChild : tree->nodes_[node].firstChild;
            isLink = leaf == INDEXNULL && child != INDEXNULL &&
                     tree->nodes_[child].nextSibling == INDEXNULL;
        }
        TrellisCostSuccessors n;
        for (; leaf != INDEXNULL; leaf = tree->leafs_[leaf].nextLeaf, ++n.wordN) {
            TrellisLeaf& l = tree->leafs_[leaf];
            l.costPosition = position;
            const int place = subtree.slots.pushBack(INDEXNULL);
            subtree.hasFillers |= l.filler;
            if (!l.filler) words.pushBack({l.vocabIndex, place});
        }
        for (; child != INDEXNULL; child = tree->nodes_[child].nextSibling, ++n.elementN) {
            nodes.pushBack(child);
            subtree.parents.pushBack(position);
        }
        subtree.successors.pushBack(n);
    }
    // Language models have their costs by word.
    std::sort(words.begin(), words.end(), [](const Word& a, const Word& b) {
        return a.word < b.word || (a.word == b.word && a.place < b.place);
    });
    subtree.words.ensureCapacity(static_cast<std::size_t>(words.size()));
    for (const Word& word : words) {
        subtree.slots[word.place] = subtree.words.pushBack(word.word);
    }
    std::replace(subtree.slots.begin(), subtree.slots.end(), INDEXNULL, subtree.words.size());
    subtree.slots.minimizeCapacity();
    subtree.successors.minimizeCapacity();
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
    ModelScore* const costs = scratch_.data();
    costs[subtree.words.size()] = fillerLmCost_;
    // From the last one on, since each needs those behind it.
    line.resize(subtree.successors.size());
    const ModelScore* behind = line.end();
    const int* slot = subtree.slots.end();
    for (int p = line.size() - 1; p >= 0; --p) {
        const TrellisCostSuccessors n = subtree.successors[p];
        ModelScore lowest = WORSTSCORE;
        for (int i = 0; i < n.elementN; ++i) lowest = min(lowest, *--behind);
        for (int i = 0; i < n.wordN; ++i) lowest = min(lowest, costs[*--slot]);
        line[p] = lowest;
    }
}

void TrellisCostTree::fillCostLine(std::uint32_t root, Array<ModelScore>& line,
                                   const Array<TrellisCostWord>& words) const {
    const TrellisCostSubtree& subtree = subtrees_[root];
    line.resize_(std::max(line.size(), subtree.successors.size()), WORSTSCORE);
    for (const TrellisCostWord& word : words) {
        if (word.root != static_cast<int>(root)) continue;
        // Where a cheaper word was, it was in all elements before, too.
        for (std::uint32_t p = word.position; p != kNone && word.cost < line[p];
             p = subtree.parents[p]) {
            line[p] = word.cost;
        }
    }
}

void TrellisCostTree::clearCostLine(std::uint32_t root, Array<ModelScore>& line,
                                    const Array<TrellisCostWord>& words) const {
    for (const TrellisCostWord& word : words) {
        if (word.root != static_cast<int>(root)) continue;
        for (std::uint32_t p = word.position; p != kNone && line[p] < WORSTSCORE;
             p = subtrees_[root].parents[p]) {
            line[p] = WORSTSCORE;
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

/// There may be hundreds of roots, of which a state with few words needs one or two. The others are
/// left as they are.
void TrellisCostCache::clear(TrellisCost& cost) {
    cost.arcs = nullptr;
    for (int root : cost.filledLines) {
        Array<ModelScore>& line = cost.lines[root];
        if (!line.empty() && isSparse(cost, root)) {
            costTree_.clearCostLine(static_cast<std::uint32_t>(root), line, cost.words);
            spareLines_.pushBack(std::move(line));
        } else {
            line.resize(0);
        }
    }
    cost.filledLines.resize(0);
    for (const TrellisCostWord& word : cost.words) {
        cost.entryCosts[word.root] = fillerCosts_[word.root];
    }
    cost.words.resize(0);
}

void TrellisCostCache::fillState(TrellisCost& cost, const Ref<FsmArcIterator>& arcs) {
    clear(cost);
    cost.lastFrame = -1;
    cost.lines.resize(rootN_);
    cost.hasFewRoots = arcs->size() <= kFewArcs;
    if (cost.hasFewRoots) {
        if (cost.entryCosts.size() != rootN_) cost.entryCosts = fillerCosts_;
        listWords(*arcs, cost.words);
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
    if (isSparse(cost, static_cast<int>(root))) {
        Array<ModelScore> line;
        if (!spareLines_.empty()) line = spareLines_.takeBack();
        costTree_.fillCostLine(root, line, cost.words);
        cost.lines[root] = std::move(line);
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
