#pragma once

#include <utility>

#include "base/Array.h"
#include "decoder/StateHash.h"
#include "decoder/TrellisHmm.h"

namespace QEL {

/// The paths at the beginnings of words in one frame, side by side: for each active root of the
/// tree some searches, each with a row of tokens.
class ActiveTrellisRoots {
public:
    /// A search through a root: there is one for each state of the machine and each HMM.
    struct Item {
        unsigned long long state;
        TrellisHmm hmm;
        int hmmPlace;  ///< The place of the HMM among those of the tree.
        int root;
        ModelScore lmCost;  ///< The cost of the look-ahead, which the tokens' scores contain.
        ModelScore score;
        int first = 0;         ///< The index of the row's first token among all tokens.
        int next = INDEXNULL;  ///< The next search through the same root, or none.
    };

    /// The active roots.
    const Array<int>& getRoots() const { return roots_; }
    int getRootN() const { return roots_.size(); }
    Array<Item>& getItems() { return items_; }
    const Array<Item>& getItems() const { return items_; }

    /// All searches through a root.
    struct Group {
        int first = INDEXNULL;
        int last = INDEXNULL;
        int size = 0;
        /// The best score with which a search was added or lowered.
        ModelScore bestScore = WORSTSCORE;
    };
    Group& groupOf(int root) {
        if (root >= groups_.size()) groups_.resize(root + 1);
        return groups_[root];
    }
    /// The first search through a root. Null for a root that isn't active.
    Item* firstOf(int root) { return root < groups_.size() ? at(groups_[root].first) : nullptr; }
    const Item* firstOf(int root) const {
        return const_cast<ActiveTrellisRoots*>(this)->firstOf(root);
    }
    /// The next search through the same root, or null.
    Item* after(const Item& item) { return at(item.next); }
    const Item* after(const Item& item) const {
        return const_cast<ActiveTrellisRoots*>(this)->after(item);
    }
    TrellisToken* rowOf(const Item& item) { return tokens_.data() + item.first; }
    const TrellisToken* rowOf(const Item& item) const { return tokens_.data() + item.first; }

    /// Prepares this frame and the other one for so many roots. Both must be empty.
    void expectRoots(int rootN, ActiveTrellisRoots& other) {
        if (marks_.empty()) takeMarks(other);
        marks_.resize_(rootN, 0);
        latest_.resize(rootN * kMarkN);
    }
    /// Whether there may be a search with this root, state and HMM. False is certain, and found
    /// quickly.
    bool mayHave(int root, unsigned long long state, int hmmPlace) const {
        return (marks_[root] >> markOf(state, hmmPlace) & 1) != 0;
    }
    /// The search with this root, state and HMM, or null. Only call it when `mayHave` is true.
    Item* find(int root, unsigned long long state, int hmmPlace) {
        const auto isIt = [&](const Item& item) {
            return item.hmmPlace == hmmPlace && item.state == state && item.root == root;
        };
        // The latest search with this mark is mostly the right one.
        Item* item = &items_[latest_[root * kMarkN + markOf(state, hmmPlace)]];
        if (isIt(*item)) return item;
        item = firstOf(root);
        while (item && !isIt(*item)) item = after(*item);
        return item;
    }

    /// Adds a search to its root. The caller sets its tokens.
    Item& add(const Item& item) {
        const int i = items_.pushBack(item);
        Item& added = items_.back();
        added.first = tokens_.size();
        added.next = INDEXNULL;
        Group& group = groupOf(item.root);
        if (group.first == INDEXNULL) {
            roots_.pushBack(item.root);
            group.first = i;
        } else {
            items_[group.last].next = i;
        }
        group.last = i;
        ++group.size;
        group.bestScore = min(group.bestScore, item.score);
        tokens_.extend_(item.hmm.getTokenN());
        mark(added, i);
        return added;
    }
    /// Lowers the score of a search, unless it is lower already.
    void lower(Item& item, ModelScore score) {
        item.score = min(item.score, score);
        Group& group = groups_[item.root];
        group.bestScore = min(group.bestScore, score);
    }
    /// Replaces a search by another one of the same root. The caller sets its tokens.
    void replace(Item& old, const Item& item) {
        const int first = old.first;
        const int next = old.next;
        old = item;
        old.first = first;
        old.next = next;
        mark(old, static_cast<int>(&old - items_.data()));
        Group& group = groups_[item.root];
        group.bestScore = min(group.bestScore, item.score);
    }

    /// Takes searches over from another frame, root by root, into an empty one. After that `find`
    /// no longer works for the other frame.
    class Heir {
    public:
        Heir(ActiveTrellisRoots& roots, ActiveTrellisRoots& from) : roots_(roots) {
            roots.clear();
            // When a frame is pruned again, it has given its marks away already.
            if (!from.marks_.empty()) roots.takeMarks(from);
            for (int root : from.roots_) roots.marks_[root] = 0;
            if (roots.groups_.size() < from.groups_.size()) {
                roots.groups_.resize(from.groups_.size());
            }
            root_ = roots.roots_.extend_(from.roots_.size());
            item_ = roots.items_.extend_(from.items_.size());
            token_ = roots.tokens_.extend_(from.tokens_.size());
        }
        ~Heir() {
            roots_.roots_.resize(static_cast<int>(root_ - roots_.roots_.data()));
            roots_.items_.resize(static_cast<int>(item_ - roots_.items_.data()));
            roots_.tokens_.resize(static_cast<int>(token_ - roots_.tokens_.data()));
        }

        void add(const Item& item, const TrellisToken* row) {
            const auto i = static_cast<int>(item_ - roots_.items_.data());
            const int tokenN = item.hmm.getTokenN();
            *item_ = item;
            item_->first = static_cast<int>(token_ - roots_.tokens_.data());
            item_->next = i + 1;
            copyTokens(row, tokenN, token_);
            roots_.mark(item, i);
            group_.bestScore = min(group_.bestScore, item.score);
            ++item_;
            token_ += tokenN;
        }
        /// Call it after the last search of each root.
        void endRoot(int root) {
            const auto end = static_cast<int>(item_ - roots_.items_.data());
            if (end == first_) return;
            item_[-1].next = INDEXNULL;
            group_.first = std::exchange(first_, end);
            group_.last = end - 1;
            group_.size = end - group_.first;
            roots_.groups_[root] = std::exchange(group_, Group());
            *root_++ = root;
        }

    private:
        ActiveTrellisRoots& roots_;
        int* root_;
        Item* item_;
        TrellisToken* token_;
        int first_ = 0;  // The index of the root's first search.
        Group group_;
    };

    void clear() {
        for (int root : roots_) groups_[root] = Group();
        if (!marks_.empty()) {
            for (int root : roots_) marks_[root] = 0;
        }
        roots_.resize(0);
        items_.resize(0);
        tokens_.resize(0);
    }

private:
    static constexpr int kMarkN = 64;

    Item* at(int item) { return item == INDEXNULL ? nullptr : items_.data() + item; }
    /// The bit that marks a search among all through its root. Several searches may share a bit.
    static int markOf(unsigned long long state, int hmmPlace) {
        return static_cast<int>(hashOfState(state, static_cast<std::uint32_t>(hmmPlace)) >> 26);
    }
    void mark(const Item& item, int i) {
        const int mark = markOf(item.state, item.hmmPlace);
        marks_[item.root] |= std::uint64_t{1} << mark;
        latest_[item.root * kMarkN + mark] = static_cast<std::uint16_t>(i);
    }
    /// Takes over the memory for the marks, which only the latest frame needs.
    void takeMarks(ActiveTrellisRoots& from) {
        marks_.swap(from.marks_);
        latest_.swap(from.latest_);
    }

    Array<int> roots_;
    Array<Group> groups_;  // By number of the root.
    Array<Item> items_;
    Array<TrellisToken> tokens_;
    Array<std::uint64_t> marks_;  // For each root the marks of all its searches.
    // For each root and mark the last 16 bits of the latest search's index.
    Array<std::uint16_t> latest_;
};

}  // namespace QEL
