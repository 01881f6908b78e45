#pragma once

#include "base/IndexSet.h"
#include "fsm/Fsm.h"

namespace QEL {

/// Calls f(arc) for each arc that leaves the state. f must not ask a cached machine for the same
/// state again.
template <class F>
void forEachArc(const Fsm* fsm, unsigned long long state, F f) {
    const Ref<FsmArcIterator> arc = fsm->arcs(state);
    for (bool more = arc->begin(); more; more = arc->nextArc(false)) {
        f(static_cast<const FsmArcIterator&>(*arc));
    }
}

/// Visits all states that can be reached. Calls onArc(state, arc) for each arc of a state, then
/// onState(state). States come in the order in which they were found, which is also that of the
/// returned set.
template <class OnArc, class OnState>
IndexSet<int, unsigned long long> reachable(const Fsm* fsm, OnArc onArc, OnState onState) {
    IndexSet<int, unsigned long long> seen(16);
    seen.put(fsm->initial());
    for (int i = 0; i < seen.getSize(); ++i) {
        const unsigned long long state = seen.keyAt(i);
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            onArc(state, arc);
            seen.put(arc.next);
        });
        onState(state);
    }
    return seen;
}

}  // namespace QEL
