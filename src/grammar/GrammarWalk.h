#pragma once

#include <utility>

#include "fsm/Fsm.h"
#include "grammar/GrammarPlaces.h"

namespace QEL {

/// A sum of costs. Forbidden parts must not add up to one that wraps into the best cost of all.
constexpr ModelScore addRuleCosts(ModelScore a, ModelScore b) {
    const std::int64_t sum = std::int64_t{a.raw()} + b.raw();
    return sum < WORSTSCORE.raw() ? ModelScore::fromRaw(static_cast<int>(sum)) : WORSTSCORE;
}

/// Follows the moves through rules that read no word, the cheapest first: so no place is followed
/// twice. Rules call each other without end, so the open ones stand on a stack of their own.
class GrammarWalk {
public:
    /// What becomes of a walk that visits too many places.
    enum class Limit { Throw, Stop };
    /// Rules that need no word can call each other in more ways than any memory holds.
    static constexpr int kMaxPlaces = 1 << 21;

    /// The words are those of the tokens.
    GrammarWalk(GrammarPlaces& places, const CompiledRules& rules, const Array<unsigned int>& words)
        : places_(places), rules_(rules), words_(words) {}

    GrammarWalk(const GrammarWalk&) = delete;

    /// Forgets where the last walks have been.
    void begin(Limit limit = Limit::Throw);
    /// How many places were visited since `begin` or the last such question.
    int takeVisitedCount() { return std::exchange(visitedCount_, 0); }
    /// Appends the arcs of the words that can come next, at the cost of the cheapest way there.
    void findArcs(const GrammarPlace& from, ModelScore cost, Array<FsmCfgArc>& arcs) {
        follow(from, cost, &arcs);
    }
    /// What it costs to end the sentence.
    ModelScore computeCost(const GrammarPlace& from) {
        return follow(from, ModelScore::fromRaw(0), nullptr);
    }

private:
    /// One call of a rule.
    struct Frame {
        unsigned long long context;
        unsigned int ruleStart;
        RuleArcs arcs;
        bool hasEnd;  ///< Whether its end was reached.
        int pendingBase;

        void arrive(RuleNodeIndex node);
    };
    /// A place that costs more to reach than the present ones.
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
    Array<RuleNodeIndex> pending_;  ///< Nodes of the open rules where nobody went on yet.
    ModelScore cost_{0};            ///< Of the way to each of them.
    Array<Dearer> dearer_;          ///< A heap with the cheapest first.
    Array<Visit> visited_;  ///< A hash table whose entries hold for one generation.
    int visitedCount_ = 0;
    int claimedCount_ = 0;
    Limit limit_ = Limit::Throw;
    std::uint32_t generation_ = 0;
};

}  // namespace QEL
