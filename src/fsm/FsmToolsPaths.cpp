/*
 * Answers questions about machines without building new ones: what labels cost, the cheapest ways
 * from a state, an order of the states, whether there is a cycle and whether two machines match.
 * The best label sequence is read off the search with backtrace, going back from the cheapest end.
 * The walks keep their own lists of states instead of calling themselves, so long paths don't use
 * up the call stack.
 */
#include <algorithm>

#include "base/Exception.h"
#include "base/PriorityQueue.h"
#include "base/Stack.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmTools.h"
#include "fsm/FsmWalk.h"

namespace QEL {

// Arcs of cost 1 and 2 and an exit cost of 3 give 6. Without labels, the result is the exit cost
// of the initial state.
ModelScore FsmTools::getCost(const Fsm* fsm, const Array<unsigned int>& labels) {
    unsigned long long state = fsm->initial();
    ModelScore total{};
    for (unsigned int label : labels) {
        const Ref<FsmArcIterator> arc = fsm->arcs(state);
        if (!arc->seekLabel(label)) return WORSTSCORE;
        total += arc->cost;
        state = arc->next;
    }
    const ModelScore exitCost = fsm->cost(state);
    return exitCost < WORSTSCORE ? exitCost + total : WORSTSCORE;
}

// Both searches use a queue that returns the greatest priority first, so costs are negated. When a
// cheaper way to a state is found, its old entry stays in the queue, and is dropped when its turn
// comes.

IndexMap<int, unsigned long long, ModelScore> FsmTools::singleSourceShortestPath(
    const Fsm* fsm, unsigned long long start, const FsmArcPredicate& accepts) {
    // The first time a state leaves the queue settles its cost. That is the lowest one only if no
    // accepted arc has a negative cost, as a cheaper way found later is ignored.
    IndexMap<int, unsigned long long, ModelScore> result(16);
    PriorityQueue<unsigned long long, ModelScore> queue;
    queue.push(start, ModelScore{});
    while (!queue.empty()) {
        const ModelScore priority = queue.topPriority();
        const unsigned long long state = queue.pop();
        if (result.contains(state)) continue;
        result.put(state, -priority);
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            // Costs are subtracted because priorities are negative: from a state at cost 2, an arc
            // of cost 3 gives priority -5.
            if (accepts(&arc)) queue.push(arc.next, priority - arc.cost);
        });
    }
    return result;
}

IndexMap<int, unsigned long long, FsmTools::StateCostPair>
FsmTools::singleSourceShortestPathBacktrace(const Fsm* fsm, unsigned long long start,
                                            const FsmArcPredicate& accepts) {
    // The state in a priority is the one before, not the queued one. It has no part in `<`, which
    // compares costs alone.
    IndexMap<int, unsigned long long, StateCostPair> result(16);
    PriorityQueue<unsigned long long, StateCostPair> queue;
    queue.push(start, {FSMSTATENULL, ModelScore{}});
    while (!queue.empty()) {
        const StateCostPair priority = queue.topPriority();
        const unsigned long long state = queue.pop();
        if (result.contains(state)) continue;
        const ModelScore cost = -priority.cost;
        result.put(state, {priority.state, cost});
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            if (accepts(&arc)) queue.push(arc.next, {state, -(cost + arc.cost)});
        });
    }
    return result;
}

Array<unsigned int> FsmTools::shortestPath(const Fsm* fsm, unsigned int labelToLeaveOut) {
    const IndexMap<int, unsigned long long, StateCostPair> reached =
        singleSourceShortestPathBacktrace(fsm, fsm->initial(), AllArcPredicate());
    ModelScore best = WORSTSCORE;
    unsigned long long state = FSMSTATENULL;
    // Exit costs count here, so the cheapest end needn't be the one that was reached first. Among
    // equal totals the first one visited stays.
    reached.forEachByBucket([&](int i) {
        const ModelScore exitCost = fsm->cost(reached.keyAt(i));
        if (exitCost >= WORSTSCORE) return;
        const ModelScore total = exitCost + reached.valueAt(i).cost;
        if (total >= best) return;
        best = total;
        state = reached.keyAt(i);
    });
    Array<unsigned int> labels;
    if (best == WORSTSCORE) return labels;
    // The state before was settled earlier than its successor, so going back ends at the initial
    // state. Labels come out last to first and are turned round afterwards.
    while (state != fsm->initial()) {
        const unsigned long long before = reached.get(state).state;
        // The search keeps the state before, but not the arc that was taken. Of several arcs
        // between the two states it must have been the cheapest: with costs 4 and 2, the one of
        // cost 2.
        ModelScore lowest = WORSTSCORE;
        unsigned int label = labelToLeaveOut;
        forEachArc(fsm, before, [&](const FsmArcIterator& arc) {
            if (arc.next != state || arc.cost >= lowest) return;
            lowest = arc.cost;
            label = arc.inpLabel;
        });
        if (label != labelToLeaveOut) labels.pushBack(label);
        state = before;
    }
    std::reverse(labels.begin(), labels.end());
    return labels;
}

Array<unsigned long long> FsmTools::topologicalSort(const Fsm* fsm) {
    // Counts the arcs into each state, and is also the list of states still to be visited.
    // Parallel arcs count one by one, and are taken off one by one below.
    IndexMap<int, unsigned long long, int> incoming(16);
    incoming.put(fsm->initial(), 0);
    for (int i = 0; i < incoming.getSize(); ++i) {
        forEachArc(fsm, incoming.keyAt(i), [&](const FsmArcIterator& arc) {
            const int target = incoming.getIndex(arc.next);
            if (target == incoming.none) {
                incoming.put(arc.next, 1);
            } else {
                ++incoming.valueAt(target);
            }
        });
    }
    Array<unsigned long long> order;
    order.ensureCapacity(static_cast<std::size_t>(incoming.getSize()));
    // Index 0 is the initial state, which was put first. If an arc leads back to it, the order
    // stays empty and the check below throws.
    if (incoming.valueAt(0) == 0) order.pushBack(fsm->initial());
    for (int i = 0; i < order.size(); ++i) {
        forEachArc(fsm, order[i], [&](const FsmArcIterator& arc) {
            // With arcs 0→1, 0→2 and 1→2, state 2 has count 2. It drops to 1 after state 0 and to
            // 0 after state 1, so the order is 0, 1, 2.
            if (--incoming.get(arc.next) == 0) order.pushBack(arc.next);
        });
    }
    // States on a cycle or behind one never get down to zero, so they are missing from the order.
    if (order.size() < incoming.getSize()) throwException("can't toposort cyclic graph");
    return order;
}

// A depth-first search in which all frames share one stack of targets. A cycle is an arc to a
// state still on the current path; one to a finished state only means that paths meet.
bool FsmTools::isCyclic(const Fsm* fsm) {
    enum class Mark { OnPath, Finished };
    struct Frame {
        unsigned long long state;
        int targetEnd;  // Targets behind this index are still to be visited, the last one first.
    };
    IndexMap<int, unsigned long long, Mark> marks(16);
    Stack<Frame> path;
    Stack<unsigned long long> waiting;
    const auto enter = [&](unsigned long long state) {
        // Marked before its targets are visited, so that an arc from a state to itself is found,
        // too.
        marks.put(state, Mark::OnPath);
        const int first = waiting.size();
        path.push({state, first});
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) { waiting.push(arc.next); });
        std::reverse(waiting.begin() + first, waiting.end());
    };
    enter(fsm->initial());
    while (!path.empty()) {
        if (waiting.size() == path.back().targetEnd) {
            marks.put(path.pop().state, Mark::Finished);
            continue;
        }
        const unsigned long long target = waiting.pop();
        const int known = marks.getIndex(target);
        if (known == marks.none) {
            enter(target);
        } else if (marks.valueAt(known) == Mark::OnPath) {
            return true;
        }
    }
    return false;
}

bool FsmTools::isEquivalentGraph(const Fsm* first, const Fsm* second) {
    // Maps states of the first machine to those of the second, and is also the list of pairs to
    // compare. A state that comes up again must have the same partner as before.
    IndexMap<int, unsigned long long, unsigned long long> partners(16);
    const auto pair = [&](unsigned long long a, unsigned long long b) {
        const int known = partners.getIndex(a);
        if (known != partners.none) return partners.valueAt(known) == b;
        partners.put(a, b);
        return first->cost(a) == second->cost(b);
    };
    if (!pair(first->initial(), second->initial())) return false;
    for (int i = 0; i < partners.getSize(); ++i) {
        IndexMap<int, unsigned int, FsmGraphArc> arcs(16);
        forEachArc(first, partners.keyAt(i), [&](const FsmArcIterator& arc) {
            arcs.put(arc.inpLabel, {arc.inpLabel, arc.outLabel, arc.cost, arc.next});
        });
        const Ref<FsmArcIterator> arc = second->arcs(partners.valueAt(i));
        for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
            const int known = arcs.getIndex(arc->inpLabel);
            if (known == arcs.none) return false;
            // A copy, since the entry is removed before `other.next` is used.
            const FsmGraphArc other = arcs.valueAt(known);
            if (other.cost != arc->cost || other.outLabel != arc->outLabel) return false;
            arcs.remove(arc->inpLabel);
            if (!pair(other.next, arc->next)) return false;
        }
        // Matched arcs were removed, so what remains are labels that the second machine lacks
        // here.
        if (arcs.getSize() > 0) return false;
    }
    return true;
}

}  // namespace QEL
