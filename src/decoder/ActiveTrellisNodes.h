#pragma once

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
        places_[node] = items_.pushBack({node, WORSTSCORE, &hmm, hmm.getStateN() + 1});
        return items_.back();
    }

    TrellisToken* rowsOf(const Item& item) { return tokens_.data() + item.first; }
    const TrellisToken* rowsOf(const Item& item) const { return tokens_.data() + item.first; }
    /// The caller sets its tokens. Other rows may move.
    TrellisToken* addRow(Item& item);

    void clear() {
        items_.resize(0);
        tokens_.resize(0);
    }

private:
    void growFor(int node);

    Array<Item> items_;
    Array<TrellisToken> tokens_;
    Array<int> places_;  // By node that of its item, or of any other one.
};

}  // namespace QEL
