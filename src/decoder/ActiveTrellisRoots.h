#pragma once

#include "base/Array.h"
#include "decoder/TrellisHmm.h"

namespace QEL {

/// The paths at the beginnings of words in one frame, side by side: for each active root of the
/// tree some searches, each with a row of tokens.
class ActiveTrellisRoots {
public:
    /// A search through a root: for one state of the machine and one HMM.
    struct Item {
        unsigned long long state;
        TrellisHmm hmm;
        int hmmPlace;  ///< Among those of the tree.
        int root;
        ModelScore lmCost;  ///< The look-ahead in the tokens' scores.
        ModelScore score;
        int first = 0;         ///< Of all tokens the first of its row.
        int next = INDEXNULL;  ///< The item of the same root behind it, or none.
    };

    /// The active ones.
    const Array<int>& getRoots() const { return roots_; }
    int getRootN() const { return roots_.size(); }
    Array<Item>& getItems() { return items_; }
    const Array<Item>& getItems() const { return items_; }

    /// Null for a root that isn't active.
    Item* firstOf(int root) { return root < firsts_.size() ? at(firsts_[root]) : nullptr; }
    const Item* firstOf(int root) const {
        return const_cast<ActiveTrellisRoots*>(this)->firstOf(root);
    }
    /// The next one of the same root, or null.
    Item* after(const Item& item) { return at(item.next); }
    const Item* after(const Item& item) const {
        return const_cast<ActiveTrellisRoots*>(this)->after(item);
    }
    TrellisToken* rowOf(const Item& item) { return tokens_.data() + item.first; }
    const TrellisToken* rowOf(const Item& item) const { return tokens_.data() + item.first; }

    /// Adds a search behind the others of its root. The caller sets its tokens, which it returns.
    TrellisToken* add(const Item& item) {
        const int i = items_.pushBack(item);
        Item& added = items_.back();
        added.first = tokens_.size();
        added.next = INDEXNULL;
        if (item.root >= firsts_.size()) firsts_.resize_(item.root + 1, INDEXNULL);
        int* link = &firsts_[item.root];
        if (*link == INDEXNULL) roots_.pushBack(item.root);
        while (*link != INDEXNULL) link = &items_[*link].next;
        *link = i;
        return tokens_.extend_(item.hmm.getTokenN());
    }
    /// Puts a search in the place of another one of its root. The caller sets its tokens, which it
    /// returns.
    TrellisToken* replace(Item& old, const Item& item) {
        const int first = old.first;
        const int next = old.next;
        old = item;
        old.first = first;
        old.next = next;
        return rowOf(old);
    }
    void clear() {
        for (int root : roots_) firsts_[root] = INDEXNULL;
        roots_.resize(0);
        items_.resize(0);
        tokens_.resize(0);
    }

private:
    Item* at(int item) { return item == INDEXNULL ? nullptr : items_.data() + item; }

    Array<int> roots_;
    Array<int> firsts_;  // By root that of its items.
    Array<Item> items_;
    Array<TrellisToken> tokens_;
};

}  // namespace QEL
