#pragma once

#include <climits>

#include "base/LruMap.h"
#include "fsm/Fsm.h"
#include "modeler/Modeler.h"

namespace QEL {

class TrellisTree;

/// The place of a tree element in the look-ahead. Elements that follow the same one have places
/// side by side.
struct TrellisCostIndex {
    std::uint32_t root = 0;
    std::uint32_t position = 0;
};

/// A word that can follow in a state.
struct TrellisCostWord {
    int root;
    std::uint32_t position;  ///< That of the last element before its end.
    ModelScore cost;
};

/// An element that leads to words, and the lowest cost of these.
struct TrellisCostPlace {
    std::uint32_t position;
    ModelScore cost;
};

/// What the elements below a root cost in a state: `WORSTSCORE` where no word can follow.
class TrellisCosts {
public:
    /// By position.
    explicit TrellisCosts(const ModelScore* line) : line_(line) {}
    /// By ascending position only those that lead to words.
    explicit TrellisCosts(ArrayRange<TrellisCostPlace> places) : places_(places) {}

    ModelScore operator[](std::uint32_t position) const {
        if (line_) return line_[position];
        const TrellisCostPlace* const place = from(position);
        return place != places_.end() && place->position == position ? place->cost : WORSTSCORE;
    }
    /// Calls f(i, cost) for those that lead to words, of n elements from a position on.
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

/// What follows an element in the look-ahead.
struct TrellisCostSuccessors {
    int elementN = 0;
    int wordN = 0;
};

/// Finds the lowest cost of the words below each element of a tree.
class TrellisCostTree {
public:
    /// Writes the elements' cost indices.
    explicit TrellisCostTree(TrellisTree* tree);

    /// The lowest cost of the words below a root.
    ModelScore lowestCost(std::uint32_t root, FsmArcIterator* arcs) const;
    void fillCostLine(std::uint32_t root, Array<ModelScore>& line, FsmArcIterator* arcs) const;
    /// For one word of few: lowers the costs of the elements that lead to it.
    void lowerCosts(const TrellisCostWord& word, ModelScore* line) const;
    /// Adds the elements that lead to the word, the last one first.
    void listCosts(const TrellisCostWord& word, Array<TrellisCostPlace>& places) const;
    int getLineSize(std::uint32_t root) const { return subtrees_[root].successors.size(); }
    /// Whether fillers begin there, which are not among a state's words.
    bool hasFillers(std::uint32_t root) const { return subtrees_[root].hasFillers; }

private:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    struct TrellisCostSubtree {
        Array<TrellisCostSuccessors> successors;  // By position.
        Array<int> wordSlots;                     // Of the words among them.
        Array<std::uint32_t> parents;  // By position that of the element before, or none.
        Array<unsigned int> words;     // By slot. One more slot serves all fillers.
        bool hasFillers = false;
    };

    void buildRoot(std::uint32_t root, TrellisTree* tree);

    ModelScore fillerLmCost_;
    mutable Array<ModelScore> scratch_;
    Array<TrellisCostSubtree> subtrees_;
};

/// Looks ahead in the language model: the lowest cost of all words that a path through an element
/// can still become, for the states asked for most recently.
class TrellisCostCache : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/TrellisCostCache", RefObject)

public:
    TrellisCostCache(TrellisTree* tree, unsigned int cacheSize, Fsm* fsm, int = 0);

    static constexpr ModelScore kUnknown = ModelScore::fromRaw(INT_MIN);
    /// The entry cost when no word can follow.
    static constexpr ModelScore kNever = ModelScore::fromRaw(INT_MAX);

    /// `WORSTSCORE` when no word below the element can follow.
    ModelScore cost(TrellisCostIndex index, unsigned long long state) {
        return costsBelow(index.root, state)[index.position];
    }
    /// What it costs at least to begin a word there, or `kUnknown`.
    ModelScore entryCost(int root, unsigned long long state) {
        find(state);
        if (lastLarge_) return lastLarge_->entryCosts[root];
        const SmallRoot* const found = lastSmall_->find(root);
        return found ? found->entryCost : kNever;
    }
    /// Finds that of a root in the last state: much less work than the costs below it, and most
    /// roots are left alone then.
    ModelScore findEntryCost(int root);
    /// Calls f(root, entryCost) for the roots of a class of first sounds below which words can
    /// follow, ascending. False where many can. `f` may ask for no other state.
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
    /// The costs of all elements below a root. Valid until the next question.
    TrellisCosts costsBelow(std::uint32_t root, unsigned long long state) {
        find(state);
        if (!lastLarge_) return costsInSmallState(root);
        const Array<ModelScore>& line = lastLarge_->lines[root];
        if (line.empty()) fill(root);
        return TrellisCosts(line.data());
    }
    /// Lets the processor fetch what it needs soon for a state with few arcs, in two steps.
    void prefetch(unsigned long long state) {
        const SmallState* const small = &placeInSmall(state);
        __builtin_prefetch(small);
        __builtin_prefetch(&small->costsOfRoots);
    }
    void prefetchRoots(unsigned long long state) {
        __builtin_prefetch(placeInSmall(state).costsOfRoots.data());
    }
    /// Prefetches the costs below a root, if the last state was this one and had many arcs.
    void prefetchCosts(std::uint32_t root, unsigned long long state) const {
        if (state != lastState_ || !isLastKnown_ || !lastLarge_) return;
        __builtin_prefetch(lastLarge_->lines[root].data());
    }
    /// Ends a frame. Returns whether it asked for far more states than the cache holds.
    bool nextFrame();
    String toString() const override;

private:
    struct LargeState {
        Ref<FsmArcIterator> arcs;        // None where the machine failed.
        Array<Array<ModelScore>> lines;  // By root; empty until it is needed.
        Array<int> filledLines;
        Array<ModelScore> entryCosts;
        int lastFrame = -1;
    };
    struct FillerLine {
        std::uint32_t root;
        Array<ModelScore> costs;
    };
    /// A root below which words can follow in a state with few arcs.
    struct SmallRoot {
        // In place of a number of places:
        static constexpr int kLine = -1;        // The costs of all its elements are in `lines`.
        static constexpr int kFillerLine = -2;  // They are in `fillerLines`.

        int root;
        ModelScore entryCost;
        int first;  // Of its places, or of its costs in `lines`.
        int placeN;
        int firstClass;
        int next;  // With the same last bits of the class, or -1.
    };
    /// With few arcs. Grammars have thousands of such states, so each takes little room.
    struct SmallState {
        static constexpr int kHintN = 16;

        unsigned long long state = 0;
        bool isKnown = false;
        int lastFrame = -1;
        // By the last bits of a number: where the roots with these bits begin in `roots`, at most
        // 127. Less than 0 when there are none.
        signed char hints[kHintN];
        short firstOfClass[kHintN];      // Likewise by the last bits of a class, or -1.
        Array<int> roots;                // Ascending.
        Array<SmallRoot> costsOfRoots;   // Likewise.
        Array<ModelScore> lines;         // Of roots with few elements, for each of them.
        Array<TrellisCostPlace> places;  // Of roots with many.
        Array<FillerLine> fillerLines;   // Of roots with fillers, as far as they were needed.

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

    const TrellisTree* tree_;  // Owns this.
    int rootN_;
    ModelScore weight_;
    Array<ModelScore> rootCosts_;
    Array<int> classOfRoot_;         // Of its last class of first sounds.
    Array<ModelScore> fillerCosts_;  // By root what it costs to begin a filler there.
    Array<int> fillerRoots_;
    TrellisCostTree costTree_;
    Ref<Fsm> fsm_;
    int cacheSize_;
    LruMap<unsigned long long, LargeState> largeStates_;
    int newestLarge_ = LruMap<unsigned long long, LargeState>::none;  // The slot used last.
    Array<SmallState> smallStates_;  // By a hash of the state. A power of two.
    Array<TrellisCostWord> words_;   // Of the state that is being filled.
    int frameCount_ = 0;
    int frameRequestN_ = 0;
    unsigned long long lastState_ = 0;
    bool isLastKnown_ = false;
    LargeState* lastLarge_ = nullptr;  // Null for a small one.
    SmallState* lastSmall_ = nullptr;
};

}  // namespace QEL
