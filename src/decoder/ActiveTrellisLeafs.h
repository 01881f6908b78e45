#pragma once

#include <utility>

#include "base/Array.h"
#include "decoder/WordEndPaths.h"
#include "fsm/Fsm.h"

namespace QEL {

/// A search through the last sound of a word, for one state of the machine.
struct TrellisLeafItem {
    unsigned long long state = FSMSTATENULL;  ///< The machine's state before the word.
    /// The state behind the word; none when several arcs have the word.
    unsigned long long targetState = FSMSTATENULL;
    /// What the word costs. The tokens' scores are still without it.
    ModelScore cost{0};
    ModelScore score = WORSTSCORE;
    ModelScore wordEndScore = WORSTSCORE;
    bool areAllReached = false;  ///< Whether all open paths have reached all their states.
    WordEndPaths::OpenStates open = WordEndPaths::kAllOpen;
};

/// The paths through the last sounds of words: for each active leaf of the tree some searches. The
/// leaves of a large tree are all over the memory, so nothing here needs them.
class ActiveTrellisLeafs {
public:
    struct Leaf {
        int leaf;
        int mpx;
        int fastMatchIndex;
        ModelScore bestScore = WORSTSCORE;
        /// The sounds that may follow, as bits by slot of the fast match.
        std::uint64_t followers = 0;
        const WordEndPaths* paths = nullptr;
        Array<TrellisLeafItem> items{};
        Array<TrellisToken> tokens{};  ///< For each item the tokens of its paths.

        TrellisToken* tokensOf(int item) { return tokens.data() + item * paths->getTokenN(); }
        const TrellisToken* tokensOf(int item) const {
            return tokens.data() + item * paths->getTokenN();
        }
    };

    int size() const { return size_; }
    int countItems() const {
        int n = 0;
        for (int i = 0; i < size_; ++i) n += (*this)[i].items.size();
        return n;
    }
    Leaf& operator[](int i) { return leafs_[slots_[i]]; }
    const Leaf& operator[](int i) const { return leafs_[slots_[i]]; }

    /// Returns null for a leaf that isn't active.
    Leaf* find(int leaf) {
        if (places_.empty()) return nullptr;
        const int slot = places_[placeFor(leaf)].slot;
        return slot == kNone ? nullptr : &leafs_[slot];
    }
    const Leaf* find(int leaf) const { return const_cast<ActiveTrellisLeafs*>(this)->find(leaf); }
    /// Adds a leaf without searches. References to other leaves may become invalid.
    Leaf& add(int leaf, int mpx, int fastMatchIndex, const WordEndPaths* paths);
    /// Keeps the leaves for which `isKept` holds, in their order.
    template <class F>
    void keepIf(F isKept) {
        int kept = 0;
        for (int i = 0; i < size_; ++i) {
            if (isKept(leafs_[slots_[i]])) std::swap(slots_[kept++], slots_[i]);
        }
        if (std::exchange(size_, kept) != kept) listPlaces();
    }
    void clear() {
        size_ = 0;
        listPlaces();
    }

private:
    static constexpr int kNone = -1;
    static constexpr int kMostSpareItems = 3;
    struct Place {
        int leaf;
        int slot = kNone;
    };

    /// The place in the hash table where the leaf is listed, or would be.
    std::uint32_t placeFor(int leaf) const {
        const auto last = static_cast<std::uint32_t>(places_.size()) - 1;
        std::uint32_t p = static_cast<std::uint32_t>(leaf) * 0x9E3779B1u >> shift_;
        while (places_[p].slot != kNone && places_[p].leaf != leaf) p = (p + 1) & last;
        return p;
    }
    void listPlaces();

    Array<Leaf> leafs_;
    // First the slots of the active leaves, then free ones, which keep little memory.
    Array<int> slots_;
    int size_ = 0;
    Array<Place> places_;  // A hash table, of which at least half is free.
    int shift_ = 0;
};

}  // namespace QEL
