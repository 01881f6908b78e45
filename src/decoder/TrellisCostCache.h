#pragma once

#include <climits>

#include "base/LruMap.h"
#include "fsm/Fsm.h"
#include "modeler/Modeler.h"

namespace QEL {

class TrellisTree;

/// Tells where the look-ahead has the costs of a tree element. Elements with the same parent have
/// neighbouring positions.
struct TrellisCostIndex {
    std::uint32_t root = 0;
    std::uint32_t position = 0;
};

/// A word that can follow in a state.
struct TrellisCostWord {
    int root;
    std::uint32_t position;  ///< The position of the last element before the word's end.
    ModelScore cost;
};

/// The position of an element that leads to words, and the lowest cost of these words.
struct TrellisCostPlace {
    std::uint32_t position;
    ModelScore cost;
};

/// The look-ahead costs of all elements below a root, for one state of the machine. An element
/// costs `WORSTSCORE` when no word can follow there.
class TrellisCosts {
public:
    /// Takes a line with a cost for each position.
    explicit TrellisCosts(const ModelScore* line) : line_(line) {}
    /// Takes a list of those elements that lead to words, by ascending position.
    explicit TrellisCosts(ArrayRange<TrellisCostPlace> places) : places_(places) {}

    ModelScore operator[](std::uint32_t position) const {
        if (line_) return line_[position];
        const TrellisCostPlace* const place = from(position);
        return place != places_.end() && place->position == position ? place->cost : WORSTSCORE;
    }
    /// Looks at n elements from position `first` on. Calls f(i, cost) for each one that leads to
    /// words, where `first` + i is its position.
    template <class F>
    void forEach(std::uint32_t first, int n, F f) const {
        if (line_) {
            const ModelScore* const costs = line_ + first;
            for (int i = 0; i < n; ++i) {
                if (costs[i] < WORSTSCORE) f(i, costs[i]);
            }
            return;
        }
        const std::uint32_t end = first + static_cast<std::uint32_t>(n);
        for (const TrellisCostPlace* place = from(first);
             place != places_.end() && place->position < end; ++place) {
            f(static_cast<int>(place->position - first), place->cost);
        }
    }

private:
    const TrellisCostPlace* from(std::uint32_t position) const {
        const TrellisCostPlace* first = places_.begin();
        for (int n = places_.size(); n > 0;) {
            const int half = (n + 1) / 2;
            first += first[half - 1].position < position ? half : 0;
            n -= half;
        }
        return first;
    }

    const ModelScore* line_ = nullptr;
    ArrayRange<TrellisCostPlace> places_;
};

/// How many elements and words follow an element.
struct TrellisCostSuccessors {
    int elementN = 0;
    int wordN = 0;
};

/// Finds the lowest cost of the words below each element of a tree.
class TrellisCostTree {
public:
    /// Writes into each element of the tree its `costIndex`.
    explicit TrellisCostTree(TrellisTree* tree);

    /// The lowest cost of the words below a root.
    ModelScore lowestCost(std::uint32_t root, FsmArcIterator* arcs) const;
    void fillCostLine(std::uint32_t root, Array<ModelScore>& line, FsmArcIterator* arcs) const;
    /// Lowers the costs of the elements that lead to the word. Used when a state has few words.
    void lowerCosts(const TrellisCostWord& word, ModelScore* line) const;
    /// Adds the elements that lead to the word to `places`, the last one first.
    void listCosts(const TrellisCostWord& word, Array<TrellisCostPlace>& places) const;
    int getLineSize(std::uint32_t root) const { return subtrees_[root].successors.size(); }
    /// Whether fillers begin at the root. The machine's arcs don't contain them.
    bool hasFillers(std::uint32_t root) const { return subtrees_[root].hasFillers; }

private:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    struct TrellisCostSubtree {
        Array<TrellisCostSuccessors> successors;  // By position of the element.
        // For all words below the root, in the order of the elements, the index in `words`.
        Array<int> wordSlots;
        Array<std::uint32_t> parents;  // By position of an element that of its parent, or `kNone`.
        // The different words of the tree. One more index stands for all fillers.
        Array<unsigned int> words;
        bool hasFillers = false;
    };

    void buildRoot(std::uint32_t root, TrellisTree* tree);

    ModelScore fillerLmCost_;
    mutable Array<ModelScore> scratch_;
    Array<TrellisCostSubtree> subtrees_;
};

/// The look-ahead in the language model: tells for a tree element what the cheapest word costs that
/// a path there can still become. Keeps the answers for the latest states.
class TrellisCostCache : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisCostCache", RefObject)

public:
    TrellisCostCache(TrellisTree* tree, unsigned int cacheSize, Fsm* fsm, int = 0);

    static constexpr ModelScore kUnknown = ModelScore::fromRaw(INT_MIN);
    /// The value of `entryCost` when no word can follow.
    static constexpr ModelScore kNever = ModelScore::fromRaw(INT_MAX);

    /// Returns `WORSTSCORE` when no word below the element can follow.
    ModelScore cost(TrellisCostIndex index, unsigned long long state) {
        return costsBelow(index.root, state)[index.position];
    }
    /// The lowest cost of beginning a word at the root, or `kUnknown` if nobody has looked it up
    /// yet.
    ModelScore entryCost(int root, unsigned long long state) {
        find(state);
        if (lastLarge_) return lastLarge_->entryCosts[root];
        const SmallRoot* const found = lastSmall_->find(root);
        return found ? found->entryCost : kNever;
    }
    /// Looks up the entry cost of a root in the last state. This is much less work than
    /// `costsBelow`, and most roots turn out too expensive.
    ModelScore findEntryCost(int root);
    /// Calls f(root, entryCost), by ascending number, for the roots that belong to a class of first
    /// sounds and lead to words that can follow. Returns false, without any call, for a state with
    /// many arcs. `f` must not ask for another state.
    template <class F>
    bool forEachFewRoot(unsigned long long state, int firstClass, F f) {
        find(state);
        if (lastLarge_) return false;
        const SmallRoot* const roots = lastSmall_->costsOfRoots.data();
        for (int i = lastSmall_->firstOfClass[firstClass & (SmallState::kHintN - 1)]; i >= 0;
             i = roots[i].next) {
            if (roots[i].firstClass == firstClass) f(roots[i].root, roots[i].entryCost);
        }
        return true;
    }
    /// The costs of all elements below a root. Valid until the next call.
    TrellisCosts costsBelow(std::uint32_t root, unsigned long long state) {
        find(state);
        if (!lastLarge_) return costsInSmallState(root);
        const Array<ModelScore>& line = lastLarge_->lines[root];
        if (line.empty()) fill(root);
        return TrellisCosts(line.data());
    }
    /// Tells the processor to fetch the data of a state with few arcs, in two steps: call
    /// `prefetch` first and `prefetchRoots` a little later.
    void prefetch(unsigned long long state) {
        const SmallState* const small = &placeInSmall(state);
        __builtin_prefetch(small);
        __builtin_prefetch(&small->costsOfRoots);
    }
    void prefetchRoots(unsigned long long state) {
        __builtin_prefetch(placeInSmall(state).costsOfRoots.data());
    }
    /// Does the same for the costs below a root, if this was the last state and has many arcs.
    void prefetchCosts(std::uint32_t root, unsigned long long state) const {
        if (state != lastState_ || !isLastKnown_ || !lastLarge_) return;
        __builtin_prefetch(lastLarge_->lines[root].data());
    }
    /// Ends a frame. Returns whether more states were needed in it than the cache can hold by far.
    bool nextFrame();
    String toString() const override;

private:
    struct LargeState {
        Ref<FsmArcIterator> arcs;  // Null when the machine has thrown.
        // By root the costs of its elements; empty until somebody needs them.
        Array<Array<ModelScore>> lines;
        Array<int> filledLines;
        Array<ModelScore> entryCosts;
        int lastFrame = -1;
    };
    struct FillerLine {
        std::uint32_t root;
        Array<ModelScore> costs;
    };
    /// A root that leads to words which can follow, in a state with few arcs.
    struct SmallRoot {
        // Special values of `placeN`:
        static constexpr int kLine = -1;        // The costs of all elements are in `lines`.
        static constexpr int kFillerLine = -2;  // The costs are in `fillerLines`.

        int root;
        ModelScore entryCost;
        int first;  // The index of its first element in `places` or `lines`.
        int placeN;
        int firstClass;
        int next;  // The next root with the same last bits of `firstClass`, or -1.
    };
    /// A state with few arcs. Grammars have thousands of such states, so each needs little memory.
    struct SmallState {
        static constexpr int kHintN = 16;

        unsigned long long state = 0;
        bool isKnown = false;
        int lastFrame = -1;
        // Where to begin the search for a root in `roots`, by the last bits of the root's number:
        // at most 127, less than 0 when there is no such root.
        signed char hints[kHintN];
        short firstOfClass[kHintN];     // The first root by the last bits of its class, or -1.
        Array<int> roots;               // In ascending order.
        Array<SmallRoot> costsOfRoots;  // In the same order as `roots`.
        // The costs of roots with few elements, one for each element.
        Array<ModelScore> lines;
        // The costs of roots with many elements, for those that lead to words.
        Array<TrellisCostPlace> places;
        // The costs of roots with fillers, made when somebody needs them.
        Array<FillerLine> fillerLines;

        bool holds(unsigned long long s) const { return state == s && isKnown; }
        const SmallRoot* find(int root) const {
            int i = hints[root & (kHintN - 1)];
            if (i < 0) return nullptr;
            for (; i < roots.size(); ++i) {
                if (roots[i] == root) return &costsOfRoots[i];
            }
            return nullptr;
        }
    };

    void find(unsigned long long state) {
        if (state != lastState_ || !isLastKnown_) findOther(state);
    }
    void findOther(unsigned long long state);
    void countRequest(int& lastFrame) {
        if (lastFrame != frameCount_) ++frameRequestN_;
        lastFrame = frameCount_;
    }
    ModelScore entryCostOf(int root, ModelScore lowest) const;

    void answerLarge(int slot);
    void fillLarge(LargeState& large, const Ref<FsmArcIterator>& arcs);
    void fill(std::uint32_t root);

    SmallState& placeInSmall(unsigned long long state);
    void answerSmall(SmallState& small);
    void listWords(FsmArcIterator& arcs);
    void fillSmall(SmallState& small, FsmArcIterator& arcs);
    void listCosts(ArrayRange<TrellisCostWord> words, SmallState& small) const;
    TrellisCosts costsInSmallState(std::uint32_t root);
    const ModelScore* fillerLineOf(std::uint32_t root);

    const TrellisTree* tree_;  // The tree owns this cache.
    int rootN_;
    ModelScore weight_;
    Array<ModelScore> rootCosts_;
    // For each root the last class of first sounds that it belongs to.
    Array<int> classOfRoot_;
    Array<ModelScore> fillerCosts_;  // For each root what it costs to begin a filler there.
    Array<int> fillerRoots_;
    TrellisCostTree costTree_;
    Ref<Fsm> fsm_;
    int cacheSize_;
    LruMap<unsigned long long, LargeState> largeStates_;
    // The index of the large state that was used last.
    int newestLarge_ = LruMap<unsigned long long, LargeState>::none;
    Array<SmallState> smallStates_;  // Indexed by a hash of the state. The size is a power of two.
    Array<TrellisCostWord> words_;   // The words of the state that is being filled in.
    int frameCount_ = 0;
    int frameRequestN_ = 0;
    unsigned long long lastState_ = 0;
    bool isLastKnown_ = false;
    LargeState* lastLarge_ = nullptr;  // Null when the last state has few arcs.
    SmallState* lastSmall_ = nullptr;
};

}  // namespace QEL
