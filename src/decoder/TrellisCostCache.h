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
    /// The same by way of a state's words: much less work when there are few. All that the line has
    /// is `WORSTSCORE`, and is again when `clearCostLine` was called with the same words.
    void fillCostLine(std::uint32_t root, Array<ModelScore>& line,
                      const Array<TrellisCostWord>& words) const;
    void clearCostLine(std::uint32_t root, Array<ModelScore>& line,
                       const Array<TrellisCostWord>& words) const;
    /// Whether fillers begin there, which are not among a state's words.
    bool hasFillers(std::uint32_t root) const { return subtrees_[root].hasFillers; }

private:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    struct TrellisCostSubtree {
        Array<TrellisCostSuccessors> successors;  // By position.
        Array<int> slots;                         // Of the words among them.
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
    /// By root what it costs at least to begin a word there, or `kUnknown`. Valid until the next
    /// question.
    const ModelScore* entryCosts(unsigned long long state) {
        if (!last_ || state != lastState_) find(state);
        return lastEntryCosts_;
    }
    /// The roots below which words can follow, ascending. Null where many can. Valid until the next
    /// question.
    const Array<int>* fewRoots(unsigned long long state) {
        if (!last_ || state != lastState_) find(state);
        return last_->hasFewRoots ? &last_->roots : nullptr;
    }
    /// Finds that of a root in the last state: much less work than the costs below it, and most
    /// roots are left alone then.
    ModelScore findEntryCost(int root);
    /// The costs of all elements below a root, by position. Valid until the next question.
    const ModelScore* costsBelow(std::uint32_t root, unsigned long long state) {
        if (!last_ || state != lastState_) find(state);
        const Array<ModelScore>& line = last_->lines[root];
        if (line.empty()) fill(root);
        return line.data();
    }
    /// Ends a frame. Returns whether it asked for far more states than the cache holds.
    bool nextFrame();
    String toString() const override;

private:
    struct TrellisCost {
        Ref<FsmArcIterator> arcs;
        Array<TrellisCostWord> words;    // Of few arcs.
        Array<Array<ModelScore>> lines;  // By root; empty until it is needed.
        Array<int> filledLines;
        Array<ModelScore> entryCosts;
        Array<int> roots;  // Those with such a cost, when there are few arcs.
        bool hasFewRoots = false;
        int lastFrame = -1;
    };

    void find(unsigned long long state);
    TrellisCost& findLargeOrNew(unsigned long long state);
    void fillState(TrellisCost& cost, const Ref<FsmArcIterator>& arcs);
    void clear(TrellisCost& cost);
    /// Whether the line is filled by way of the state's words.
    bool isSparse(const TrellisCost& cost, int root) const {
        return cost.hasFewRoots && !costTree_.hasFillers(static_cast<std::uint32_t>(root));
    }
    void listWords(FsmArcIterator& arcs, Array<TrellisCostWord>& words) const;
    ModelScore entryCostOf(int root, ModelScore lowest) const;
    void fill(std::uint32_t root);

    const TrellisTree* tree_;  // Owns this.
    int rootN_;
    ModelScore weight_;
    Array<ModelScore> rootCosts_;
    Array<ModelScore> fillerCosts_;  // By root what it costs to begin a filler there.
    Array<int> fillerRoots_;
    Array<Array<ModelScore>> spareLines_;  // For few words. They have nothing but `WORSTSCORE`.
    TrellisCostTree costTree_;
    Ref<Fsm> fsm_;
    int cacheSize_;
    // States with many arcs take much longer to come back, and those with few don't drive them out.
    LruMap<unsigned long long, TrellisCost> largeStates_;
    LruMap<unsigned long long, TrellisCost> costs_;
    int frameCount_ = 0;
    int frameRequestN_ = 0;
    unsigned long long lastState_ = 0;
    TrellisCost* last_ = nullptr;
    ModelScore* lastEntryCosts_ = nullptr;
};

}  // namespace QEL
