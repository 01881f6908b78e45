#pragma once

#include "base/Array.h"
#include "decoder/TrellisHmm.h"

namespace QEL {

/// The paths inside words in one frame: for each active node of the tree some rows of tokens. All
/// stand side by side, since a search through a large dictionary waits for memory most of the time.
class ActiveTrellisNodes {
public:
    struct Item {
        TrellisHmm hmm;
        int node;
        ModelScore bestScore = WORSTSCORE;
        int first = 0;    ///< The index of the node's first token among all tokens.
        int size = 0;     ///< How many tokens the node's rows have together.
        int passage = 0;  ///< The passage to the next sounds (see `SoundsAhead`). Not used here.
        /// The index of the first token of the row that the next path will probably need.
        int expected = 0;
    };

    int size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }
    Item& operator[](int i) { return items_[i]; }
    const Item& operator[](int i) const { return items_[i]; }
    Item* begin() { return items_.begin(); }
    Item* end() { return items_.end(); }
    const Item* begin() const { return items_.begin(); }
    const Item* end() const { return items_.end(); }

    /// Returns null for a node that isn't active.
    Item* find(int node) {
        if (places_.empty()) return nullptr;
        const int item = places_[placeFor(node)];
        return item == kNone ? nullptr : &items_[item];
    }
    const Item* find(int node) const { return const_cast<ActiveTrellisNodes*>(this)->find(node); }
    /// Adds a node without rows. Its score is the worst, so any path improves it.
    Item& add(int node, const TrellisHmm& hmm, int passage = 0) {
        expect(items_.size() + 1);
        places_[placeFor(node)] = items_.pushBack(
            {.hmm = hmm, .node = node, .first = tokens_.size(), .passage = passage});
        return items_.back();
    }

    TrellisToken* rowsOf(const Item& item) { return tokens_.data() + item.first; }
    const TrellisToken* rowsOf(const Item& item) const { return tokens_.data() + item.first; }
    /// Adds a row of tokens to a node; the caller sets them. The node's other rows may move.
    TrellisToken* addRow(Item& item) {
        if (item.first + item.size != tokens_.size()) moveToEnd(item);
        item.size += item.hmm.getTokenN();
        return tokens_.extend_(item.hmm.getTokenN());
    }

    /// Takes rows over from another frame, node by node, into an empty one.
    class Heir {
    public:
        Heir(ActiveTrellisNodes& nodes, const ActiveTrellisNodes& from);
        ~Heir();

        void addRow(const TrellisToken* row, int tokenN) {
            copyRow(row, tokenN);
            keepRow(tokenN);
        }
        /// Copies a row. The next copy overwrites it, unless `keepRow` is called before.
        TrellisToken* copyRow(const TrellisToken* row, int tokenN) {
            copyTokens(row, tokenN, token_);
            return token_;
        }
        void keepRow(int tokenN) { token_ += tokenN; }
        /// Gives the rows that were kept to the node. Returns false when there are none.
        bool addNode(const Item& from, ModelScore bestScore) {
            const auto end = static_cast<int>(token_ - nodes_.tokens_.data());
            if (end == first_) return false;
            *item_ = from;
            item_->bestScore = bestScore;
            item_->first = first_;
            item_->size = end - first_;
            item_->expected = 0;
            nodes_.places_[nodes_.placeFor(from.node)] =
                static_cast<int>(item_++ - nodes_.items_.data());
            first_ = end;
            return true;
        }

    private:
        ActiveTrellisNodes& nodes_;
        Item* item_;
        TrellisToken* token_;
        int first_ = 0;  // The index of the next node's first token.
    };

    void clear() {
        places_.resize(0);
        items_.resize(0);
        tokens_.resize(0);
    }

private:
    static constexpr int kNone = -1;

    /// The place in the hash table where the node is listed, or would be.
    std::uint32_t placeFor(int node) const {
        const auto last = static_cast<std::uint32_t>(places_.size()) - 1;
        std::uint32_t place = static_cast<std::uint32_t>(node) * 0x9E3779B1u >> shift_;
        while (places_[place] != kNone && items_.data()[places_[place]].node != node) {
            place = (place + 1) & last;
        }
        return place;
    }
    /// Makes room for this many nodes.
    void expect(int itemN) {
        if (2 * itemN > places_.size()) grow(itemN);
    }
    void moveToEnd(Item& item);
    void grow(int itemN);

    Array<Item> items_;
    Array<TrellisToken> tokens_;
    // A hash table of the items, of which at least half is free. A table with a place for every
    // node of the tree would be large, and its parts far apart in memory.
    Array<int> places_;
    int shift_ = 0;
};

}  // namespace QEL
