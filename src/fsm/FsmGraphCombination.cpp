#include <algorithm>

#include "base/Exception.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmWalk.h"

namespace QEL {

namespace {

/// The number of an arc's target in a graph whose numbers are raised by `offset`.
unsigned long long raised(unsigned long long state, unsigned long long offset) {
    return state == FSMSTATENULL ? state : state + offset;
}

/// One more than the highest number of a state or target, when only the bits of `bits` count.
unsigned long long boundOf(const FsmGraphTemplate<FsmGraphArc>& graph, unsigned long long bits) {
    unsigned long long bound = 0;
    const auto take = [&](unsigned long long state) {
        if (state != FSMSTATENULL) bound = std::max(bound, (state & bits) + 1);
    };
    for (unsigned int i = 0; i < graph.size(); ++i) {
        take(graph.states.keyAt(i));
        for (const FsmGraphArc& arc : graph.arcs[i]) take(arc.next);
    }
    return bound;
}

/// By how much to raise the numbers of the second graph, so that the first one has none of them.
unsigned long long offsetBehind(const FsmGraph& first, const FsmGraph& second) {
    const unsigned long long bound = first.getStateBound();
    if (second.getStateBound() < FSMSTATENULL - bound) return bound;
    // Machines of grammars mark some states by the highest bit. Then that bit is left out here: two
    // marked numbers would wrap when they are added, but the sum is still marked.
    return boundOf(first.graph, FSMSTATENULL >> 1);
}

}  // namespace

Ref<FsmGraph> FsmGraph::copy(const Fsm* fsm) {
    const Ref<FsmGraph> copy(new FsmGraph(fsm->getInputVocab().get(), fsm->getOutputVocab().get()));
    if (fsm->initial() == FSMSTATENULL) return copy;
    reachable(
        fsm,
        [&](unsigned long long state, const FsmArcIterator& arc) {
            copy->put(state, arc.inpLabel, arc.outLabel, arc.cost, arc.next);
        },
        [&](unsigned long long state) {
            const ModelScore cost = fsm->cost(state);
            if (cost != WORSTSCORE) copy->setCost(state, cost);
        });
    copy->setInitial(fsm->initial());
    return copy;
}

unsigned long long FsmGraph::getStateBound() const { return boundOf(graph, FSMSTATENULL); }

void FsmGraph::checkVocabs(const char* operation, const FsmGraph* other) const {
    const auto refuse = [&](const char* which) {
        QEL_THROW(IllegalArgumentException,
                  String("FsmGraph::") + operation + "() " + which + " vocabularies don't match.");
    };
    if (getInputVocab() != other->getInputVocab()) refuse("Input");
    if (getOutputVocab() != other->getOutputVocab()) refuse("Output");
}

void FsmGraph::copy(const FsmGraph* other, unsigned long long offset) {
    checkVocabs("copy", other);
    if (other == this) {
        const Ref<FsmGraph> snapshot(new FsmGraph(*this));
        copy(snapshot.get(), offset);
        return;
    }
    Array<unsigned long long> states = other->graph.states.getKeys();
    std::sort(states.begin(), states.end());
    for (unsigned long long state : states) {
        if (state == FSMSTATENULL) continue;
        for (const FsmGraphArc& arc : other->graph.arcs[other->graph.indexOf(state)]) {
            put(state + offset, arc.inpLabel, arc.outLabel, arc.cost, raised(arc.next, offset));
        }
    }
    for (unsigned long long state : other->finalStates()) {
        if (state != FSMSTATENULL) setCost(state + offset, other->cost(state));
    }
}

// The union keeps the initial state of this graph. It gets copies of the arcs that leave the
// other's initial state. No arc may lead back to the initial state, or a phrase could change from
// one graph to the other in its middle.
void FsmGraph::join(const FsmGraph* other) {
    checkVocabs("join", other);
    if (other == this) {
        const Ref<FsmGraph> snapshot(new FsmGraph(*this));
        join(snapshot.get());
        return;
    }
    if (finalStates().empty()) {
        removeAllElements();
        copy(other, 0);
        if (other->initial() != FSMSTATENULL) setInitial(other->initial());
        return;
    }
    if (other->finalStates().empty() || other->initial() == FSMSTATENULL) return;

    unsigned long long start = initial();
    unsigned long long offset = offsetBehind(*this, *other);
    const auto leadsToStart = [&](const FsmGraphArc& arc) { return arc.next == start; };
    if (std::any_of(graph.arcs.begin(), graph.arcs.end(), [&](const Array<FsmGraphArc>& list) {
            return std::any_of(list.begin(), list.end(), leadsToStart);
        })) {
        const unsigned long long fresh = offset++;
        setInitial(fresh);
        graph.arcs[graph.indexOf(fresh)] = graph.arcs[graph.indexOf(start)];
        setCost(fresh, cost(start));
        start = fresh;
    }

    // When a state without arcs has the same exit cost, it can stand for the other graph's state.
    const auto equivalentOf = [&](unsigned long long target) {
        const unsigned int index = other->graph.indexOf(target);
        if (index == graph.none || !other->graph.arcs[index].empty()) return FSMSTATENULL;
        for (unsigned int i = 0; i < graph.size(); ++i) {
            const unsigned long long state = graph.states.keyAt(i);
            if (graph.arcs[i].empty() && graph.costs[i] == other->graph.costs[index] &&
                state != start && state != FSMSTATENULL) {
                return state;
            }
        }
        return FSMSTATENULL;
    };
    forEachArc(other, other->initial(), [&](const FsmArcIterator& arc) {
        const unsigned long long end = equivalentOf(arc.next);
        put(start, arc.inpLabel, arc.outLabel, arc.cost,
            end != FSMSTATENULL ? end : raised(arc.next, offset));
    });
    const ModelScore exitCost = other->cost(other->initial());
    if (exitCost != WORSTSCORE && exitCost < cost(start)) setCost(start, exitCost);
    copy(other, offset);
}

void FsmGraph::append(const FsmGraph* other) {
    checkVocabs("append", other);
    if (other == this) {
        const Ref<FsmGraph> snapshot(new FsmGraph(*this));
        append(snapshot.get());
        return;
    }
    const Array<unsigned long long> ends = finalStates();
    if (ends.empty() || other->finalStates().empty()) {
        removeAllElements();
        return;
    }
    if (other->initial() == FSMSTATENULL) return;

    const ModelScore emptyCost = other->cost(other->initial());
    const unsigned long long offset = offsetBehind(*this, *other);
    for (unsigned long long end : ends) {
        const ModelScore exitCost = cost(end);
        forEachArc(other, other->initial(), [&](const FsmArcIterator& arc) {
            put(end, arc.inpLabel, arc.outLabel, exitCost + arc.cost, raised(arc.next, offset));
        });
        setCost(end, emptyCost == WORSTSCORE ? WORSTSCORE : exitCost + emptyCost);
    }
    copy(other, offset);
}

void FsmGraph::kleene() {
    if (initial() == FSMSTATENULL) return;
    for (unsigned long long end : finalStates()) {
        if (end == initial()) continue;
        const ModelScore exitCost = cost(end);
        forEachArc(this, initial(), [&](const FsmArcIterator& arc) {
            put(end, arc.inpLabel, arc.outLabel, exitCost + arc.cost, arc.next);
        });
    }
}

}  // namespace QEL
