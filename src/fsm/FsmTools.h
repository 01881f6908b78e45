#pragma once

#include "base/IndexMap.h"
#include "fsm/Fsm.h"
#include "fsm/FsmArcPredicate.h"

namespace QEL {

class IWriter;

/// Algorithms over machines. They leave their input alone, see what can be reached from its initial
/// state, and answer new editable graphs over its input vocabulary, without outputs.
class FsmTools {
public:
    /// A state with what it costs. Ordered by the cost alone.
    struct StateCostPair {
        unsigned long long state = FSMSTATENULL;
        ModelScore cost{};

        bool operator==(const StateCostPair&) const = default;
        friend bool operator<(const StateCostPair& a, const StateCostPair& b) {
            return a.cost < b.cost;
        }
        friend bool operator>(const StateCostPair& a, const StateCostPair& b) {
            return !(a == b) && !(a < b);
        }
        std::uint32_t hashCode() const {
            return Type<unsigned long long>::hashCode(state) ^
                   std::bit_cast<std::uint32_t>(cost.toFloat());
        }
    };
    struct LabelCostPair {
        unsigned int label = VOCABINDEXNULL;
        ModelScore cost{};

        bool operator==(const LabelCostPair&) const = default;
        std::uint32_t hashCode() const {
            return label ^ std::bit_cast<std::uint32_t>(cost.toFloat());
        }
    };

    // A label without a word is one like all others to the first two groups.

    /// At most one arc for a label leaves a state. Drops the costs of arcs; a state keeps the least
    /// exit cost of those that it stands for.
    static Ref<Fsm> determinizeFsm(const Fsm* fsm);
    /// The same with all costs kept. Throws for a machine with cycles to which no finite one is
    /// equal.
    static Ref<Fsm> determinizeWeightedFsm(const Fsm* fsm);

    /// The machine with the fewest states for the same label sequences, without costs. An initial
    /// state to which paths return may have a double.
    static Ref<Fsm> minimizeFsm(const Fsm* fsm);
    /// Merges states with equal labels and costs behind them. Costs are pushed first.
    static Ref<Fsm> minimizeWeightedFsm(const Fsm* fsm);
    /// For machines that can be determinized from both ends.
    static Ref<Fsm> minimizeBideterminizableWeightedFsm(const Fsm* fsm);

    static Ref<Fsm> reverseFsm(const Fsm* fsm);
    static Ref<Fsm> reverseWeightedFsm(const Fsm* fsm);
    /// Joins several final states under a new initial state, by arcs with the label.
    static Ref<Fsm> reverseFsmWithEpsilonArcs(const Fsm* fsm, unsigned int epsilonLabel,
                                              bool& hasEpsilonArcs);
    /// Drops the arcs with the label together with their costs.
    static Ref<Fsm> epsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel);
    /// Drops the arcs with the label and adds their costs to what follows.
    static Ref<Fsm> weightedEpsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel);

    /// Costs move toward the initial state: an arc costs what it adds over the cheapest way on, and
    /// final states the whole best path. Every state must lead to a final one.
    static Ref<Fsm> pushCosts(const Fsm* fsm);
    /// The same for a machine without cycles.
    static Ref<Fsm> pushCostsAcyclic(const Fsm* fsm);
    /// Gives every path states of its own.
    static Ref<Fsm> treeifyFsm(const Fsm* fsm);

    /// What it costs to read the labels, `WORSTSCORE` when that can't be. Follows the first arc for
    /// each label.
    static ModelScore getCost(const Fsm* fsm, const Array<unsigned int>& labels);
    /// The cheapest way to each state, by accepted arcs only. States are numbered as they come,
    /// the cheapest first.
    static IndexMap<int, unsigned long long, ModelScore> singleSourceShortestPath(
        const Fsm* fsm, unsigned long long start, const FsmArcPredicate& accepts);
    /// The same together with the state before, which is none for the start.
    static IndexMap<int, unsigned long long, StateCostPair> singleSourceShortestPathBacktrace(
        const Fsm* fsm, unsigned long long start, const FsmArcPredicate& accepts);
    /// The input labels of the best complete path, except the one to leave out.
    static Array<unsigned int> shortestPath(const Fsm* fsm, unsigned int labelToLeaveOut);
    /// The states, each behind all that lead to it. Throws when there is a cycle.
    static Array<unsigned long long> topologicalSort(const Fsm* fsm);
    static bool isCyclic(const Fsm* fsm);
    /// Whether the machines are the same but for the numbers of their states. The second one must
    /// be deterministic.
    static bool isEquivalentGraph(const Fsm* first, const Fsm* second);

    static String toString(const Fsm* fsm);
    /// One state with its arcs, which may be given.
    static String toString(unsigned long long state, const Fsm* fsm, FsmArcIterator* arcs);
    /// Writes a drawing for Graphviz, without the words of one label.
    static void toGraphvizFormat(const Fsm* fsm, IWriter* writer, unsigned int labelToHide);
};

/// Writes the numbers of words, arcs and states to the info log.
void printFsmStats(const Fsm* fsm);

}  // namespace QEL
