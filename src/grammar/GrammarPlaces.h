#pragma once

#include "base/IntegerMap.h"
#include "grammar/CompiledRules.h"

namespace QEL {

/// A node of a rule, together with the calls through which it was reached.
struct GrammarPlace {
    unsigned long long context;  ///< The number of the innermost open call, or 0 for none.
    unsigned int state;          ///< The grammar state.

    bool operator==(const GrammarPlace&) const = default;
};

/// Gives the places of a machine numbers, which are its states. Calls are numbered as they are met
/// and kept for good.
class GrammarPlaces {
public:
    /// An open call. Numbered from 1 on; a call has a higher number than the one around it.
    struct Context {
        unsigned long long caller;
        unsigned int behindCall;  ///< The grammar state after the node that calls.
        unsigned int back;        ///< The same, behind nodes without content.
        /// The machine's state there. When the call ends its rule, that rule is left, too, and so
        /// on.
        unsigned long long target;
    };

    explicit GrammarPlaces(const CompiledRules& rules) : rules_(rules), stateN_(rules.stateCount) {}

    /// No state may reach this number.
    void setStateBound(unsigned long long bound) { stateBound_ = bound; }

    unsigned long long positionOf(const GrammarPlace& p) const {
        return p.context * stateN_ + p.state;
    }
    /// The place of a state. Throws for the first state and for bundles.
    GrammarPlace placeOf(unsigned long long state, const char* operation = "expandArc") const;
    const Context& contextAt(unsigned long long number, const char* operation = "expandArc") const;
    /// The context for a call at this place, which is made when it is new.
    unsigned long long enterRule(const GrammarPlace& call);
    /// The machine's state after a word that leads to this place.
    unsigned long long targetOf(const GrammarPlace& p, bool isEnd) const {
        return isEnd && p.context != 0 ? contexts_[p.context - 1].target : positionOf(p) + 1;
    }
    /// A number that states share when the same phrases lead from them to the end. Calls that end
    /// together with their callers make no difference.
    unsigned long long futureOf(unsigned long long state);

private:
    const CompiledRules& rules_;
    const unsigned long long stateN_;
    unsigned long long stateBound_ = 1ULL << 63;
    IntegerMap<unsigned int, unsigned long long, unsigned long long> contextsByCall_;
    Array<Context> contexts_;
    /// For each context, a number for what comes behind its calls. Filled as far as somebody has
    /// asked.
    Array<unsigned long long> futures_;
    IndexSet<unsigned int, unsigned long long> futureNumbers_;
};

}  // namespace QEL
