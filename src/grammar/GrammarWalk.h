#pragma once

#include <utility>

#include "fsm/Fsm.h"
#include "grammar/GrammarPlaces.h"

namespace QEL {

/// Adds costs. Two forbidden parts would else add up to a number that wraps and becomes the best
/// cost of all.
constexpr ModelScore addRuleCosts(ModelScore a, ModelScore b) {
    const std::int64_t sum = std::int64_t{a.raw()} + b.raw();
    return sum < WORSTSCORE.raw() ? ModelScore::fromRaw(static_cast<int>(sum)) : WORSTSCORE;
}

/// Follows the moves through rules that read no word. Takes the cheapest first, so that no place is
/// followed twice. Open rules stand on a stack of their own, since rules may call each other
/// without end.
class GrammarWalk {
public:
    /// What to do when a walk visits too many places.
    enum class Limit { Throw, Stop };
    /// The most places that a walk visits. Rules that need no word can call each other in more ways
    /// than any memory holds.
    static constexpr int kMaxPlaces = 1 << 21;

    /// `words` has the word of each token.
    GrammarWalk(GrammarPlaces& places, const CompiledRules& rules, const Array<unsigned int>& words)
        : places_(places), rules_(rules), words_(words) {}

    GrammarWalk(const GrammarWalk&) = delete;

    /// Forgets which places were visited.
    void begin(Limit limit = Limit::Throw);
    /// How many places were visited since `begin` or since the last call of this.
    int takeVisitedCount() { return std::exchange(visitedCount_, 0); }
    /// Appends an arc for each word that can come next. `cost` is added to the cost of the cheapest
    /// way to it.
    void findArcs(const GrammarPlace& from, ModelScore cost, Array<FsmCfgArc>& arcs) {
        follow(from, cost, &arcs);
    }
    /// The cost of ending the sentence here.
    ModelScore computeCost(const GrammarPlace& from) {
        return follow(from, ModelScore::fromRaw(0), nullptr);
    }

private:
    /// One call of a rule.
    struct Frame {
        unsigned long long context;
        unsigned int ruleStart;
        RuleArcs arcs;
        bool hasEnd;  ///< Whether the walk has come to the rule's end.
        int pendingBase;

        void arrive(RuleNodeIndex node);
    };
    /// A place that is left for later, since it costs more to reach than the present ones.
    struct Dearer {
        ModelScore cost;
        unsigned long long position;
    };
    struct Visit {
        unsigned long long position = 0;
        std::uint32_t generation = 0;
        ModelScore cost{0};
    };

    static bool isDearer(const Dearer& a, const Dearer& b);
    ModelScore follow(const GrammarPlace& from, ModelScore cost, Array<FsmCfgArc>* out);
    bool claim(const GrammarPlace& p, ModelScore cost);
    int slotOf(unsigned long long position) const;
    void growVisited();
    void enter(const GrammarPlace& p);
    bool enterDearer();
    bool step(Array<FsmCfgArc>* out);
    void addWord(const Frame& frame, RuleNodeIndex node, ModelScore cost, Array<FsmCfgArc>& out);

    GrammarPlaces& places_;
    const CompiledRules& rules_;
    const Array<unsigned int>& words_;
    Array<Frame> frames_;
    /// Nodes of the open rules from which the walk has yet to go on.
    Array<RuleNodeIndex> pending_;
    /// The cost of reaching the pending nodes, which is the same for all.
    ModelScore cost_{0};
    Array<Dearer> dearer_;  ///< A heap with the cheapest first.
    Array<Visit> visited_;  ///< A hash table. Entries of another generation count as empty.
    int visitedCount_ = 0;
    int claimedCount_ = 0;
    Limit limit_ = Limit::Throw;
    std::uint32_t generation_ = 0;
};

}  // namespace QEL
