#include "decoder/TrellisCostCache.h"

#include <algorithm>
#include <utility>

#include "base/StringBuffer.h"
#include "decoder/ScoreBase.h"
#include "decoder/TrellisTree.h"

namespace QEL {

namespace {

/// States with more arcs count as large: it then takes less time to ask for the words below the few
/// roots that matter than to list all arcs.
constexpr int kFewArcs = 64;
// How many states with few arcs are kept: as many as an utterance with a large grammar needs.
constexpr int kLeastSmallN = 32;
constexpr int kMostSmallN = 1024;
// Roots with more elements than this get a list of places, since a few words leave most elements
// without any cost.
constexpr int kShortLine = 32;

/// Sorts the places from `first` on by position and keeps the lowest cost of each.
void sortPlaces(Array<TrellisCostPlace>& places, int first) {
    TrellisCostPlace* const begin = places.begin() + first;
    std::sort(begin, places.end(), [](const auto& a, const auto& b) {
        return a.position < b.position || (a.position == b.position && a.cost < b.cost);
    });
    const auto isSame = [](const auto& a, const auto& b) { return a.position == b.position; };
    places.removeElements(std::unique(begin, places.end(), isSame), places.end());
}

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

/// Numbers the elements below a root level by level, so that those with the same parent are side by
/// side.
void TrellisCostTree::buildRoot(std::uint32_t root, TrellisTree* tree) {
    struct Word {
        unsigned int word;
        int place;  // The index in `wordSlots`.
    };
    TrellisCostSubtree& subtree = subtrees_[root];
    Array<Word> words;
    Array<int> nodes;  // By position. The root itself has none.
    nodes.pushBack(INDEXNULL);
    subtree.parents.pushBack(kNone);
    for (int p = 0; p < nodes.size(); ++p) {
        const auto position = static_cast<std::uint32_t>(p);
        int node = nodes[p];
        int leaf;
        int child;
        // An element with a single child and no words has the same costs as the child, so both
        // share a position.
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
            const int place = subtree.wordSlots.pushBack(INDEXNULL);
            subtree.hasFillers |= l.filler;
            if (!l.filler) words.pushBack({l.vocabIndex, place});
        }
        for (; child != INDEXNULL; child = tree->nodes_[child].nextSibling, ++n.elementN) {
            nodes.pushBack(child);
            subtree.parents.pushBack(position);
        }
        subtree.successors.pushBack(n);
    }
    // Sort by word, since language models look up their costs in this order.
    std::sort(words.begin(), words.end(), [](const Word& a, const Word& b) {
        return a.word < b.word || (a.word == b.word && a.place < b.place);
    });
    subtree.words.ensureCapacity(static_cast<std::size_t>(words.size()));
    for (const Word& word : words) {
        subtree.wordSlots[word.place] = subtree.words.pushBack(word.word);
    }
    std::replace(subtree.wordSlots.begin(), subtree.wordSlots.end(), INDEXNULL,
                 subtree.words.size());
    subtree.wordSlots.minimizeCapacity();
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
    // Goes from the last element to the first, since each needs the costs of those below it.
    line.resize(subtree.successors.size());
    const ModelScore* behind = line.end();
    const int* slot = subtree.wordSlots.end();
    for (int p = line.size() - 1; p >= 0; --p) {
        const TrellisCostSuccessors n = subtree.successors[p];
        ModelScore lowest = WORSTSCORE;
        for (int i = 0; i < n.elementN; ++i) lowest = min(lowest, *--behind);
        for (int i = 0; i < n.wordN; ++i) lowest = min(lowest, costs[*--slot]);
        line[p] = lowest;
    }
}

void TrellisCostTree::lowerCosts(const TrellisCostWord& word, ModelScore* line) const {
    const Array<std::uint32_t>& parents = subtrees_[word.root].parents;
    // Stops at the first element with a cheaper word: all elements above have a cost as low as
    // that.
    for (std::uint32_t p = word.position; p != kNone && word.cost < line[p]; p = parents[p]) {
        line[p] = word.cost;
    }
}

void TrellisCostTree::listCosts(const TrellisCostWord& word,
                                Array<TrellisCostPlace>& places) const {
    const Array<std::uint32_t>& parents = subtrees_[word.root].parents;
    for (std::uint32_t p = word.position; p != kNone; p = parents[p]) {
        places.pushBack({p, word.cost});
    }
}

TrellisCostCache::TrellisCostCache(TrellisTree* tree, unsigned int cacheSize, Fsm* fsm, int)
    : tree_(tree),
      rootN_(tree->roots_.size()),
      weight_(tree->lmLaWeight),
      costTree_(tree),
      fsm_(fsm),
      cacheSize_(static_cast<int>(std::min<unsigned>(cacheSize, INT_MAX))),
      largeStates_(this->cacheSize_) {
    for (const TrellisRoot& root : tree->roots_) rootCosts_.pushBack(root.cost);
    classOfRoot_.resize_(rootN_, INDEXNULL);
    for (int c = 0; c < tree->rootsOfClass.size(); ++c) {
        for (int root : tree->rootsOfClass[c]) classOfRoot_[root] = c;
    }
    for (int r = 0; r < rootN_; ++r) {
        const bool hasFillers = costTree_.hasFillers(static_cast<std::uint32_t>(r));
        fillerCosts_.pushBack(entryCostOf(r, hasFillers ? tree->fillerLmCost : WORSTSCORE));
        if (hasFillers) fillerRoots_.pushBack(r);
    }
    int smallN = kLeastSmallN;
    while (smallN < kMostSmallN && smallN < tree->leafs_.size() && smallN / 32 < cacheSize_) {
        smallN *= 2;
    }
    smallStates_.resize(smallN);
}

ModelScore TrellisCostCache::entryCostOf(int root, ModelScore lowest) const {
    if (lowest >= WORSTSCORE) return kNever;
    // A huge bonus must not make the cost equal to `kUnknown`.
    const ModelScore lowestKnown = ModelScore::fromRaw(kUnknown.raw() + 1);
    return max(sumOf(weigh(weight_, lowest), rootCosts_[root]), lowestKnown);
}

void TrellisCostCache::findOther(unsigned long long state) {
    // If the machine throws, nothing is known of the state.
    isLastKnown_ = false;
    lastState_ = state;
    if (newestLarge_ != largeStates_.none && largeStates_.keyAt(newestLarge_) == state) {
        return answerLarge(newestLarge_);
    }
    SmallState& small = placeInSmall(state);
    if (small.holds(state)) return answerSmall(small);
    const int known = largeStates_.find(state);
    if (known != largeStates_.none && largeStates_.valueAt(known).arcs) return answerLarge(known);
    // This is a copy, since the machine may use the same iterator for its next answer.
    const Ref<FsmArcIterator> arcs = fsm_->arcs(state)->copy();
    arcs->compile();
    if (arcs->size() > kFewArcs) {
        newestLarge_ = largeStates_.none;
        const int slot = largeStates_.getSlot(state).slot;
        fillLarge(largeStates_.valueAt(slot), arcs);
        answerLarge(slot);
    } else {
        fillSmall(small, *arcs);
        small.state = state;
        small.isKnown = true;
        answerSmall(small);
    }
}

// --- States with many arcs

void TrellisCostCache::answerLarge(int slot) {
    newestLarge_ = slot;
    lastLarge_ = &largeStates_.valueAt(slot);
    countRequest(lastLarge_->lastFrame);
    isLastKnown_ = true;
}

/// Only prepares the state: an utterance needs few of the hundreds of roots, and their costs are
/// found when somebody asks for them.
void TrellisCostCache::fillLarge(LargeState& large, const Ref<FsmArcIterator>& arcs) {
    large.arcs = nullptr;
    for (int root : large.filledLines) large.lines[root].resize(0);
    large.filledLines.resize(0);
    large.lastFrame = -1;
    large.lines.resize(rootN_);
    large.entryCosts.resize(0);
    large.entryCosts.resize_(rootN_, kUnknown);
    large.arcs = arcs;
}

ModelScore TrellisCostCache::findEntryCost(int root) {
    return lastLarge_->entryCosts[root] = entryCostOf(
               root,
               costTree_.lowestCost(static_cast<std::uint32_t>(root), lastLarge_->arcs.get()));
}

void TrellisCostCache::fill(std::uint32_t root) {
    lastLarge_->filledLines.pushBack(static_cast<int>(root));
    costTree_.fillCostLine(root, lastLarge_->lines[root], lastLarge_->arcs.get());
}

// --- States with few arcs

/// Each state has two possible places: with a single one, some states would always replace each
/// other. A new state takes the place that was used longest ago.
TrellisCostCache::SmallState& TrellisCostCache::placeInSmall(unsigned long long state) {
    const auto hash = static_cast<std::uint32_t>(state ^ state >> 32) * 0x9E3779B1u;
    const int place = static_cast<int>(hash >> 16) & (smallStates_.size() - 1);
    SmallState& first = smallStates_[place];
    if (first.holds(state)) return first;
    SmallState& second = smallStates_[place ^ 1];
    return second.holds(state) || second.lastFrame < first.lastFrame ? second : first;
}

void TrellisCostCache::answerSmall(SmallState& small) {
    countRequest(small.lastFrame);
    lastLarge_ = nullptr;
    lastSmall_ = &small;
    isLastKnown_ = true;
}

void TrellisCostCache::listWords(FsmArcIterator& arcs) {
    const Dict& dict = *tree_->dict;
    words_.resize(0);
    for (bool more = arcs.begin(); more; more = arcs.nextArc(false)) {
        if (arcs.cost >= WORSTSCORE) continue;
        for (int d = dict.getDictIndex(arcs.inpLabel); d != INDEXNULL; d = dict.getVariant(d)) {
            if (const TrellisLeaf* const leaf = tree_->leafOf(d)) {
                words_.pushBack({leaf->root, leaf->costPosition, arcs.cost});
            }
        }
    }
    std::sort(words_.begin(), words_.end(),
              [](const auto& a, const auto& b) { return a.root < b.root; });
}

void TrellisCostCache::fillSmall(SmallState& small, FsmArcIterator& arcs) {
    small.isKnown = false;
    small.lastFrame = -1;
    std::fill_n(small.hints, SmallState::kHintN, static_cast<signed char>(-1));
    std::fill_n(small.firstOfClass, SmallState::kHintN, static_cast<short>(-1));
    small.roots.resize(0);
    small.costsOfRoots.resize(0);
    small.lines.resize(0);
    small.places.resize(0);
    small.fillerLines.resize(0);
    listWords(arcs);
    const TrellisCostWord* word = words_.begin();
    const int* filler = fillerRoots_.begin();
    while (word != words_.end() || filler != fillerRoots_.end()) {
        const bool hasFillers =
            word == words_.end() || (filler != fillerRoots_.end() && *filler <= word->root);
        const int root = hasFillers ? *filler++ : word->root;
        const TrellisCostWord* const first = word;
        ModelScore entryCost = fillerCosts_[root];
        for (; word != words_.end() && word->root == root; ++word) {
            entryCost = min(entryCost, entryCostOf(root, word->cost));
        }
        small.roots.pushBack(root);
        small.costsOfRoots.pushBack(
            {root, entryCost, 0, SmallRoot::kFillerLine, classOfRoot_[root], -1});
        if (!hasFillers) listCosts({first, word}, small);
    }
    // Goes from the last root to the first, so that each hint leads to the first root with these
    // last bits.
    for (int i = small.roots.size() - 1; i >= 0; --i) {
        small.hints[small.roots[i] & (SmallState::kHintN - 1)] =
            static_cast<signed char>(std::min(i, 127));
        SmallRoot& root = small.costsOfRoots[i];
        short& first = small.firstOfClass[root.firstClass & (SmallState::kHintN - 1)];
        root.next = std::exchange(first, static_cast<short>(i));
    }
}

/// Stores the costs of the words below the last root.
void TrellisCostCache::listCosts(ArrayRange<TrellisCostWord> words, SmallState& small) const {
    SmallRoot& root = small.costsOfRoots.back();
    const int size = costTree_.getLineSize(static_cast<std::uint32_t>(root.root));
    if (size <= kShortLine) {
        root.first = small.lines.size();
        root.placeN = SmallRoot::kLine;
        small.lines.resize_(root.first + size, WORSTSCORE);
        for (const TrellisCostWord& word : words) {
            costTree_.lowerCosts(word, small.lines.data() + root.first);
        }
    } else {
        root.first = small.places.size();
        for (const TrellisCostWord& word : words) costTree_.listCosts(word, small.places);
        sortPlaces(small.places, root.first);
        root.placeN = small.places.size() - root.first;
    }
}

TrellisCosts TrellisCostCache::costsInSmallState(std::uint32_t root) {
    const SmallRoot* const found = lastSmall_->find(static_cast<int>(root));
    if (!found) return TrellisCosts(ArrayRange<TrellisCostPlace>());
    if (found->placeN == SmallRoot::kFillerLine) return TrellisCosts(fillerLineOf(root));
    if (found->placeN == SmallRoot::kLine) {
        return TrellisCosts(lastSmall_->lines.data() + found->first);
    }
    const TrellisCostPlace* const places = lastSmall_->places.data() + found->first;
    return TrellisCosts({places, places + found->placeN});
}

/// Fillers have lines of their own, since the words of the state's arcs don't contain them.
const ModelScore* TrellisCostCache::fillerLineOf(std::uint32_t root) {
    Array<FillerLine>& lines = lastSmall_->fillerLines;
    for (const FillerLine& line : lines) {
        if (line.root == root) return line.costs.data();
    }
    const Ref<FsmArcIterator> arcs = fsm_->arcs(lastSmall_->state)->copy();
    arcs->compile();
    FillerLine line{root, {}};
    costTree_.fillCostLine(root, line.costs, arcs.get());
    lines.pushBack(std::move(line));
    return lines.back().costs.data();
}

bool TrellisCostCache::nextFrame() {
    const bool isThrashing = frameRequestN_ > 30LL * cacheSize_;
    frameRequestN_ = 0;
    ++frameCount_;
    return isThrashing;
}

String TrellisCostCache::toString() const {
    // Nothing counts the look-ups, so the shares are those of 0 look-ups.
    StringBuffer text;
    text->append_("cacheSize:%d n:0 missN:0 (-nan%%) buildN:0 (-nan%%", cacheSize_);
    return text;
}

}  // namespace QEL
