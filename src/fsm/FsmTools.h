#pragma once

#include "base/IndexMap.h"
#include "fsm/Fsm.h"
#include "fsm/FsmArcPredicate.h"

namespace QEL {

class IWriter;

/// Algorithms over machines. They don't change their input, and look only at what can be reached
/// from its initial state. The results are new graphs without outputs, over the same input
/// vocabulary.
class FsmTools {
public:
    /// A state and a cost. Ordered by the cost alone.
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

    // These and the next ones treat arcs without a word like any others.

    /// Makes a machine in which a state has at most one arc for each label. Arcs lose their costs.
    /// A state has the lowest exit cost of those for which it stands.
    static Ref<Fsm> determinizeFsm(const Fsm* fsm);
    /// The same, but keeps all costs. Some machines with cycles can't be determinized like this;
    /// then it throws.
    static Ref<Fsm> determinizeWeightedFsm(const Fsm* fsm);

    /// Makes the machine with the fewest states that accepts the same sequences of labels. Drops
    /// costs. When paths return to the initial state, that may be there twice.
    static Ref<Fsm> minimizeFsm(const Fsm* fsm);
    /// Merges states behind which the labels and costs are the same. Pushes the costs first, see
    /// `pushCosts`.
    static Ref<Fsm> minimizeWeightedFsm(const Fsm* fsm);
    /// The same for machines that can be determinized in both directions.
    static Ref<Fsm> minimizeBideterminizableWeightedFsm(const Fsm* fsm);

    static Ref<Fsm> reverseFsm(const Fsm* fsm);
    static Ref<Fsm> reverseWeightedFsm(const Fsm* fsm);
    /// Reverses a machine. When there are several final states, a new initial state leads to them
    /// by arcs with this label.
    static Ref<Fsm> reverseFsmWithEpsilonArcs(const Fsm* fsm, unsigned int epsilonLabel,
                                              bool& hasEpsilonArcs);
    /// Removes all arcs with this label. Their costs are lost.
    static Ref<Fsm> epsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel);
    /// Removes all arcs with this label. Their costs are added to what follows.
    static Ref<Fsm> weightedEpsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel);

    /// Moves costs toward the initial state: an arc then costs only what it adds to the cheapest
    /// way to the end. The cost of the best path moves into the exit costs. Every state must lead
    /// to a final one.
    static Ref<Fsm> pushCosts(const Fsm* fsm);
    /// The same for a machine without cycles.
    static Ref<Fsm> pushCostsAcyclic(const Fsm* fsm);
    /// Makes a tree, in which no two paths have a state in common.
    static Ref<Fsm> treeifyFsm(const Fsm* fsm);

    /// The cost of reading these labels. `WORSTSCORE` when the machine can't read them. For each
    /// label, follows the first arc.
    static ModelScore getCost(const Fsm* fsm, const Array<unsigned int>& labels);
    /// Finds the cheapest way from `start` to each state, along arcs that `accepts` allows. The
    /// states in the result have the order in which they were reached, the cheapest first.
    static IndexMap<int, unsigned long long, ModelScore> singleSourceShortestPath(
        const Fsm* fsm, unsigned long long start, const FsmArcPredicate& accepts);
    /// The same. Also has the state before each one, which is none for `start`.
    static IndexMap<int, unsigned long long, StateCostPair> singleSourceShortestPathBacktrace(
        const Fsm* fsm, unsigned long long start, const FsmArcPredicate& accepts);
    /// The input labels on the cheapest complete path. Leaves out `labelToLeaveOut`.
    static Array<unsigned int> shortestPath(const Fsm* fsm, unsigned int labelToLeaveOut);
    /// Lists all states, each behind those that lead to it. Throws when there is a cycle.
    static Array<unsigned long long> topologicalSort(const Fsm* fsm);
    static bool isCyclic(const Fsm* fsm);
    /// Whether two machines differ only in the numbers of their states. The second one must be
    /// deterministic.
    static bool isEquivalentGraph(const Fsm* first, const Fsm* second);

    static String toString(const Fsm* fsm);
    /// A state with its arcs as text. `arcs` may be null.
    static String toString(unsigned long long state, const Fsm* fsm, FsmArcIterator* arcs);
    /// Writes a graph for Graphviz. Arcs with `labelToHide` get no word.
    static void toGraphvizFormat(const Fsm* fsm, IWriter* writer, unsigned int labelToHide);
};

/// Writes the numbers of words, arcs and states to the info log.
void printFsmStats(const Fsm* fsm);

}  // namespace QEL
