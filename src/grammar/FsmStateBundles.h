#pragma once

#include "fsm/Fsm.h"
#include "grammar/GrammarPlaces.h"

namespace QEL {

/// A bundle: the states to which one word leads at the same time.
struct FsmStateIndexBundle {
    Array<unsigned long long> states;  ///< In ascending order.

    bool operator==(const FsmStateIndexBundle&) const = default;
    std::uint32_t hashCode() const;
    String toString() const;
};

/// A bundle of states that cost more or less to reach. The cheapest come first.
struct FsmWeightedBundle {
    Array<unsigned long long> states;
    /// How much more each state costs to reach than the first one. Empty when all cost the same.
    Array<ModelScore> costs;

    bool operator==(const FsmWeightedBundle&) const = default;
    std::uint32_t hashCode() const;
    ModelScore costOf(int i) const { return costs.empty() ? ModelScore(0) : costs[i]; }
};

/// Numbers the bundles of a machine and makes the arcs that lead to them. Bundles are numbered as
/// they are met and kept for good.
class FsmStateBundles {
public:
    /// When a word leads to this many states or more, they are joined even if they have costs. Else
    /// a search would follow only the cheapest, and the right one is seldom among them.
    static constexpr int kManyTargets = 16;

    FsmStateBundles(GrammarPlaces& places, bool isRecursive)
        : places_(places), isRecursive_(isRecursive) {}
    FsmStateBundles(const FsmStateBundles&) = delete;

    /// The bit that only bundles have. Those with weights have the next lower one too.
    void setFlag(unsigned long long flag) { flag_ = flag; }

    bool isBundle(unsigned long long state) const { return (state & flag_) != 0; }
    bool isWeighted(unsigned long long state) const {
        return state - firstWeighted() < weightedBundles_.getHighWater();
    }
    unsigned long long numberOf(unsigned long long state) const { return state & ~flag_; }
    /// The members of a bundle; for any other state, the state itself.
    FsmWeightedBundle membersOf(unsigned long long state) const;
    void cleanupArcs(Array<FsmCfgArc>& arcs);

private:
    unsigned long long firstWeighted() const { return flag_ / 2 * 3; }
    FsmCfgArc* joinWeighted(FsmCfgArc* begin, FsmCfgArc* end);
    unsigned long long bundle(Array<unsigned long long> states);
    template <class T>
    void dropTwins(Array<T>& members);

    GrammarPlaces& places_;
    const bool isRecursive_;
    unsigned long long flag_ = 1ULL << 63;
    IndexSet<unsigned int, FsmStateIndexBundle> freeBundles_;
    IndexSet<unsigned int, FsmWeightedBundle> weightedBundles_;
    int weightedMemberN_ = 0;
};

}  // namespace QEL
