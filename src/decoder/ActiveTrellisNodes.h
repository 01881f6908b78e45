#pragma once

#include <algorithm>
#include <cstring>

#include "base/Array.h"
#include "hmm/Hmm.h"
#include "hmm/TrellisToken.h"

namespace QEL {

/// The paths inside words in one frame: for each active node of the tree some rows of tokens. All
/// stand side by side, since a search through a large dictionary waits for memory most of the time.
class ActiveTrellisNodes {
public:
    struct Item {
        int node;
        ModelScore bestScore;
        const Hmm* hmm;
        int tokenN;     ///< Of a row.
        int first = 0;  ///< Of all tokens the first of its rows.
        int size = 0;   ///< The tokens of its rows.
    };

    int size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }
    Item& operator[](int i) { return items_[i]; }
    const Item& operator[](int i) const { return items_[i]; }
    Item* begin() { return items_.begin(); }
    Item* end() { return items_.end(); }
    const Item* begin() const { return items_.begin(); }
    const Item* end() const { return items_.end(); }

    /// Null for a node that isn't active.
    Item* find(int node) {
        const int place = node < places_.size() ? places_[node] : 0;
        return place < items_.size() && items_[place].node == node ? &items_[place] : nullptr;
    }
    const Item* find(int node) const { return const_cast<ActiveTrellisNodes*>(this)->find(node); }
    /// Without rows, and with a score that any path improves.
    Item& add(int node, const Hmm& hmm) {
        if (node >= places_.size()) growFor(node);
        places_[node] =
            items_.pushBack({node, WORSTSCORE, &hmm, hmm.getStateN() + 1, tokens_.size()});
        return items_.back();
    }

    TrellisToken* rowsOf(const Item& item) { return tokens_.data() + item.first; }
    const TrellisToken* rowsOf(const Item& item) const { return tokens_.data() + item.first; }
    /// The caller sets its tokens. The item's other rows may move.
    TrellisToken* addRow(Item& item) {
        if (item.first + item.size != tokens_.size()) moveToEnd(item);
        item.size += item.tokenN;
        return tokens_.extend_(item.tokenN);
    }

    /// Takes rows over from another frame, node by node, into an empty one.
    class Heir {
    public:
        Heir(ActiveTrellisNodes& nodes, const ActiveTrellisNodes& from);
        ~Heir();

        void addRow(const TrellisToken* row, int tokenN) {
            // Nearly all have three states, and to call a function for them would take longer.
            if (tokenN == 4) {
                std::memcpy(token_, row, 4 * sizeof *row);
            } else {
                std::copy_n(row, tokenN, token_);
            }
            token_ += tokenN;
        }
        /// Gives the new rows to the node. False when there are none.
        bool addNode(const Item& from, ModelScore bestScore) {
            const auto end = static_cast<int>(token_ - nodes_.tokens_.data());
            if (end == first_) return false;
            *item_ = {from.node, bestScore, from.hmm, from.tokenN, first_, end - first_};
            nodes_.places_[from.node] = static_cast<int>(item_++ - nodes_.items_.data());
            first_ = end;
            return true;
        }

    private:
        ActiveTrellisNodes& nodes_;
        Item* item_;
        TrellisToken* token_;
        int first_ = 0;  // Token of the next node.
    };

    void clear() {
        items_.resize(0);
        tokens_.resize(0);
    }

private:
    void moveToEnd(Item& item);
    void growFor(int node);

    Array<Item> items_;
    Array<TrellisToken> tokens_;
    Array<int> places_;  // By node that of its item, or of any other one.
};

}  // namespace QEL
