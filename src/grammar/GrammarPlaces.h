#pragma once

#include "base/IntegerMap.h"
#include "grammar/CompiledRules.h"

namespace QEL {

/// A node of a rule within the calls that led there.
struct GrammarPlace {
    unsigned long long context;  ///< The open calls, or 0 for none.
    unsigned int state;          ///< The grammar state.

    bool operator==(const GrammarPlace&) const = default;
};

/// The places of a machine over compiled rules, and their numbers as states. Calls are numbered as
/// they are met and kept for good.
class GrammarPlaces {
public:
    /// An open call. Numbered from 1 on, a callee above its caller.
    struct Context {
        unsigned long long caller;
        unsigned int behindCall;    ///< The grammar state after the node that calls.
        unsigned int back;          ///< The same with trivial nodes skipped.
        unsigned long long target;  ///< The state there, with all ended rules left.
    };

    explicit GrammarPlaces(const CompiledRules& rules) : rules_(rules), stateN_(rules.stateCount) {}

    /// All states stay below it.
    void setStateBound(unsigned long long bound) { stateBound_ = bound; }

    unsigned long long positionOf(const GrammarPlace& p) const {
        return p.context * stateN_ + p.state;
    }
    /// The place of a state that is neither the first nor a bundle.
    GrammarPlace placeOf(unsigned long long state, const char* operation = "expandArc") const;
    const Context& contextAt(unsigned long long number, const char* operation = "expandArc") const;
    /// The context of a call, which is made when it is new.
    unsigned long long enterRule(const GrammarPlace& call);
    /// The state after a word that leads to the place.
    unsigned long long targetOf(const GrammarPlace& p, bool isEnd) const {
        return isEnd && p.context != 0 ? contexts_[p.context - 1].target : positionOf(p) + 1;
    }
    /// One number for states from which the same phrases lead to the end. Calls that end together
    /// with their callers make no difference.
    unsigned long long futureOf(unsigned long long state);

private:
    const CompiledRules& rules_;
    const unsigned long long stateN_;
    unsigned long long stateBound_ = 1ULL << 63;
    IntegerMap<unsigned int, unsigned long long, unsigned long long> contextsByCall_;
    Array<Context> contexts_;
    /// Numbers for what comes behind the calls of a context, as far as they were needed.
    Array<unsigned long long> futures_;
    IndexSet<unsigned int, unsigned long long> futureNumbers_;
};

}  // namespace QEL
