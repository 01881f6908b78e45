#pragma once

#include <algorithm>
#include <utility>

#include "base/Array.h"
#include "decoder/WordEndPaths.h"
#include "fsm/Fsm.h"

namespace QEL {

/// A search through a word of a single sound, for one state of the machine and one kind of sound
/// before the word.
struct TrellisStubItem {
    unsigned long long state = FSMSTATENULL;  ///< The machine's state before the word.
    /// The state behind the word; none when several arcs have the word.
    unsigned long long targetState = FSMSTATENULL;
    /// The stub's variant for the sound before the word.
    int variant = 0;
    /// What the word costs. The tokens' scores are still without it.
    ModelScore cost{0};
    ModelScore score = WORSTSCORE;  ///< The worst score marks a free place.
    bool areAllReached = false;     ///< Whether all open paths have reached all their states.
    WordEndPaths::OpenStates open = WordEndPaths::kAllOpen;
};

/// The paths through words of a single sound: for each active stub of the tree some searches. Such
/// words are few, so all have their room here.
class ActiveTrellisStubs {
public:
    struct Stub {
        bool isActive = false;
        ModelScore bestScore = WORSTSCORE;
        Array<TrellisStubItem> items{};
        int tokenN = 0;  ///< How many tokens each item has: enough for any variant.
        Array<TrellisToken> tokens{};

        TrellisToken* tokensOf(int item) { return tokens.data() + item * tokenN; }
        const TrellisToken* tokensOf(int item) const { return tokens.data() + item * tokenN; }
    };

    /// The active stubs.
    const Array<int>& getStubs() const { return active_; }
    int size() const { return active_.size(); }
    Stub& operator[](int stub) { return stubs_[stub]; }
    const Stub& operator[](int stub) const { return stubs_[stub]; }
    /// Returns null for a stub that isn't active.
    const Stub* find(int stub) const {
        return stub < stubs_.size() && stubs_[stub].isActive ? &stubs_[stub] : nullptr;
    }

    /// Makes room for a stub whose searches have at most `tokenN` tokens each.
    void expect(int stub, int tokenN) {
        if (stub >= stubs_.size()) stubs_.resize(stub + 1);
        stubs_[stub].tokenN = tokenN;
    }
    /// Puts a search without paths at a place of the stub: a new one at the end, or that of an old
    /// search.
    void put(int stub, int place, const TrellisStubItem& item) {
        Stub& s = stubs_[stub];
        if (!std::exchange(s.isActive, true)) active_.pushBack(stub);
        if (place == s.items.size()) s.items.pushBack(TrellisStubItem());
        s.items[place] = item;
        s.bestScore = min(s.bestScore, item.score);
        const int tokenN = s.items.size() * s.tokenN;
        if (s.tokens.size() < tokenN) s.tokens.resize(tokenN);
        std::fill_n(s.tokensOf(place), s.tokenN, TrellisToken());
    }
    /// Keeps the stubs for which `isKept(number, stub)` holds, in their order.
    template <class F>
    void keepIf(F isKept) {
        int kept = 0;
        for (int s : active_) {
            Stub& stub = stubs_[s];
            if (isKept(s, stub)) {
                active_[kept++] = s;
            } else {
                stub.isActive = false;
                stub.bestScore = WORSTSCORE;
                stub.items.resize(0);
            }
        }
        active_.resize(kept);
    }
    void clear() {
        keepIf([](int, const Stub&) { return false; });
    }

private:
    Array<int> active_;
    Array<Stub> stubs_;  // By number of the stub.
};

}  // namespace QEL
