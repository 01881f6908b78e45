/*
 * Derives new graphs from a machine by walking what its initial state reaches: reversed, without
 * the arcs of one label, with costs moved toward the start, or unfolded into a tree. Pushing costs
 * reverses the machine and searches it from the end to learn how far each state is from there; the
 * variant without cycles takes these distances from a topological order. Results keep the state
 * numbers of the input, except for a start that reversing may add and the nodes of the tree.
 */
#include "base/Exception.h"
#include "base/Pair.h"
#include "base/Stack.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmTools.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

Ref<FsmGraph> newGraphLike(const Fsm* fsm) {
    return new FsmGraph(fsm->getInputVocab().get(), nullptr);
}

}  // namespace

// The old initial state becomes the only final one, at no cost. Without a final state in reach it
// throws and leaves `hasEpsilonArcs` unset.
Ref<Fsm> FsmTools::reverseFsmWithEpsilonArcs(const Fsm* fsm, unsigned int epsilonLabel,
                                             bool& hasEpsilonArcs) {
    const Ref<FsmGraph> reversed = newGraphLike(fsm);
    Array<unsigned long long> ends;
    const IndexSet<int, unsigned long long> seen = reachable(
        fsm,
        [&](unsigned long long state, const FsmArcIterator& arc) {
            reversed->graph.putArc_(arc.next, {arc.inpLabel, arc.outLabel, arc.cost, state});
        },
        [&](unsigned long long state) {
            if (fsm->cost(state) < WORSTSCORE) ends.pushBack(state);
        });
    reversed->setCost(fsm->initial(), ModelScore{});
    if (ends.empty()) throwException("FsmTools::reverseFsm fails: fsm has no final states");

    // A single end with an exit cost needs the new start, too, since that cost must go onto an
    // arc: exit cost 2 gives one arc of cost 2. Only a single end without cost can be the start
    // itself.
    hasEpsilonArcs = ends.size() > 1 || fsm->cost(ends[0]) != ModelScore{};
    unsigned long long start = ends[0];
    if (hasEpsilonArcs) {
        // Looks for an unused number from the count of states upward. States 0, 1 and 2 give 3;
        // states 0, 3 and 7 give 4, since 3 is taken.
        start = static_cast<unsigned>(seen.getSize());
        while (seen.contains(start)) ++start;
        for (unsigned long long end : ends) {
            reversed->graph.putArc_(start, {epsilonLabel, VOCABINDEXNULL, fsm->cost(end), end});
        }
    }
    reversed->graph.sortArcs();
    reversed->setInitial(start);
    return reversed;
}

// Targets of removed arcs become states of the result, too, even if nothing else leads there. Since
// they are on the agenda, each state can be marked by its index there.
Ref<Fsm> FsmTools::epsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel) {
    const Ref<FsmGraph> result = newGraphLike(fsm);
    result->setInitial(fsm->initial());
    IndexSet<int, unsigned long long> agenda(16);
    agenda.put(fsm->initial());
    Array<int> closure;
    Array<int> closureOf;  // For each state, the last closure to which it was added.
    for (int i = 0; i < agenda.getSize(); ++i) {
        const unsigned long long state = agenda.keyAt(i);
        const auto addToClosure = [&](int member) {
            // New entries get -1, which is no index on the agenda. As marks hold the number of the
            // closure, nothing has to be cleared between states, and cycles of removed arcs come
            // to an end.
            if (member >= closureOf.size()) closureOf.resize_(member + 1, -1);
            if (closureOf[member] == i) return;
            closureOf[member] = i;
            closure.pushBack(member);
        };
        closure.resize(0);
        addToClosure(i);
        ModelScore exitCost = WORSTSCORE;
        // The closure grows while it is walked, so chains of removed arcs are followed to their
        // end. The other arcs of all members are put on `state`.
        for (int k = 0; k < closure.size(); ++k) {
            const unsigned long long member = agenda.keyAt(closure[k]);
            forEachArc(fsm, member, [&](const FsmArcIterator& arc) {
                const int target = agenda.put(arc.next);
                if (arc.inpLabel == epsilonLabel) {
                    addToClosure(target);
                } else {
                    result->graph.putArc_(state, {arc.inpLabel, arc.outLabel, arc.cost, arc.next});
                }
            });
            exitCost = min(exitCost, fsm->cost(member));
        }
        if (exitCost < WORSTSCORE) result->setCost(state, exitCost);
    }
    result->graph.sortArcs();
    return result;
}

// Like `epsilonRemoval`, but each member of the closure needs its cheapest way, which is added to
// its arcs: one of cost 3 behind a removed arc of cost 2 becomes an arc of cost 5.
Ref<Fsm> FsmTools::weightedEpsilonRemoval(const Fsm* fsm, unsigned int epsilonLabel) {
    const Ref<FsmGraph> result = newGraphLike(fsm);
    result->setInitial(fsm->initial());
    const CompareInpLabelArcPredicate isEpsilon(epsilonLabel);
    IndexSet<int, unsigned long long> agenda(16);
    agenda.put(fsm->initial());
    for (int i = 0; i < agenda.getSize(); ++i) {
        const unsigned long long state = agenda.keyAt(i);
        const auto takeArcs = [&](unsigned long long member, ModelScore way) {
            forEachArc(fsm, member, [&](const FsmArcIterator& arc) {
                agenda.put(arc.next);
                if (arc.inpLabel == epsilonLabel) return;
                result->graph.putArc_(state,
                                      {arc.inpLabel, arc.outLabel, arc.cost + way, arc.next});
            });
        };
        ModelScore exitCost = WORSTSCORE;
        if (!fsm->arcs(state)->seekLabel(epsilonLabel)) {
            takeArcs(state, ModelScore{});
            exitCost = min(exitCost, fsm->cost(state));
        } else {
            // The result has `state` itself at cost zero, so its own arcs and exit cost are
            // covered here, too.
            const IndexMap<int, unsigned long long, ModelScore> ways =
                singleSourceShortestPath(fsm, state, isEpsilon);
            ways.forEach([&](int k) { takeArcs(ways.keyAt(k), ways.valueAt(k)); });
            ways.forEach([&](int k) {
                const ModelScore cost = fsm->cost(ways.keyAt(k));
                // Adding a way to `WORSTSCORE` could wrap and make a state that isn't final look
                // cheap.
                if (cost < WORSTSCORE) exitCost = min(exitCost, cost + ways.valueAt(k));
            });
        }
        if (exitCost != WORSTSCORE) result->setCost(state, exitCost);
    }
    result->graph.sortArcs();
    return result;
}

// The search over the reversed machine gives each state its potential: the cost of its cheapest
// way to the end. Exit costs are part of it, since reversing puts them on arcs.
Ref<Fsm> FsmTools::pushCosts(const Fsm* fsm) {
    bool hasEpsilonArcs;
    const Ref<Fsm> reversed = reverseFsmWithEpsilonArcs(fsm, VOCABINDEXNULL, hasEpsilonArcs);
    const IndexMap<int, unsigned long long, ModelScore> potentials =
        singleSourceShortestPath(reversed.get(), reversed->initial(), AllArcPredicate());

    const Ref<FsmGraph> result = newGraphLike(fsm);
    const IndexSet<int, unsigned long long> states = reachable(
        fsm,
        [&](unsigned long long state, const FsmArcIterator& arc) {
            // Take a state with an arc of cost 3 to potential 2 and one of cost 4 to potential 4.
            // Its potential is 5, and the arcs get costs 0 and 3.
            const ModelScore cost = arc.cost + potentials.get(arc.next) - potentials.get(state);
            result->put(state, arc.inpLabel, arc.outLabel, cost, arc.next);
        },
        [&](unsigned long long state) {
            const ModelScore cost = fsm->cost(state);
            if (cost != WORSTSCORE) result->setCost(state, cost);
        });
    result->setInitial(fsm->initial());
    // The arcs of a path have lost the potential of the initial state, which is paid back at the
    // end. It must be the same for all final states, as `minimizeWeightedFsm` checks that.
    const ModelScore best = potentials.get(fsm->initial());
    states.forEachByBucket([&](int i) {
        if (fsm->cost(states.keyAt(i)) < WORSTSCORE) result->setCost(states.keyAt(i), best);
    });
    return result;
}

// Goes through the order backwards, so that the potentials of all targets are known before a state
// needs them. `topologicalSort` throws when there is a cycle.
Ref<Fsm> FsmTools::pushCostsAcyclic(const Fsm* fsm) {
    const Array<unsigned long long> order = topologicalSort(fsm);
    const Ref<FsmGraph> result = newGraphLike(fsm);
    IndexMap<int, unsigned long long, ModelScore> potentials(16);
    for (int i = order.size() - 1; i >= 0; --i) {
        const unsigned long long state = order[i];
        const ModelScore exitCost = fsm->cost(state);
        ModelScore potential = min(WORSTSCORE, exitCost);
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            potential = min(potential, arc.cost + potentials.get(arc.next));
        });
        potentials.put(state, potential);
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            const ModelScore cost = arc.cost + potentials.get(arc.next) - potential;
            result->put(state, arc.inpLabel, arc.outLabel, cost, arc.next);
        });
        result->setCost(state, exitCost < WORSTSCORE ? ModelScore{} : WORSTSCORE);
    }
    result->setInitial(fsm->initial());
    const ModelScore best = potentials.get(fsm->initial());
    for (int i = order.size() - 1; i >= 0; --i) {
        if (fsm->cost(order[i]) < WORSTSCORE) result->setCost(order[i], best);
    }
    return result;
}

// A state where paths meet is copied for each of them, so the tree can become huge: ten forks in a
// row, each with two branches that join again, give 1024 copies of the last state. A cycle would
// never end.
Ref<Fsm> FsmTools::treeifyFsm(const Fsm* fsm) {
    if (isCyclic(fsm)) throwException("FsmTools::treeifyFsm impossible for cyclic fsm");
    const Ref<FsmGraph> tree = newGraphLike(fsm);
    tree->setInitial(0);
    Stack<Pair<unsigned long long, unsigned long long>> waiting;
    waiting.push({fsm->initial(), 0});
    for (unsigned long long next = 1; !waiting.empty();) {
        const auto [state, node] = waiting.pop();
        const ModelScore exitCost = fsm->cost(state);
        if (exitCost != WORSTSCORE) tree->setCost(node, exitCost);
        forEachArc(fsm, state, [&, node = node](const FsmArcIterator& arc) {
            tree->put(node, arc.inpLabel, arc.outLabel, arc.cost, next);
            waiting.push({arc.next, next++});
        });
    }
    return tree;
}

}  // namespace QEL
