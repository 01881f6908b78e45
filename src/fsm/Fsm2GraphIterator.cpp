/*
 * Shows the arcs of one state at a time through the graph interface. `seekState` replaces the arc
 * iterator and the state together, so that both describe the same place.
 */
#include "fsm/Fsm2GraphIterator.h"

#include "base/Exception.h"
#include "fsm/FsmText.h"

namespace QEL {

Fsm2GraphIterator::Fsm2GraphIterator(const Fsm* fsm) : fsm_(fsm) { seekInitial(); }

Fsm2GraphIterator::Fsm2GraphIterator(const Fsm2GraphIterator& other)
    : IGraphIterator(other), fsm_(other.fsm_), arc_(other.arc_->copy()), state_(other.state_) {}

Ref<IGraphIterator> Fsm2GraphIterator::copy() const { return new Fsm2GraphIterator(*this); }

bool Fsm2GraphIterator::seekInitial() {
    const unsigned long long start = fsm_->initial();
    if (start == FSMSTATENULL) QEL_THROW(IllegalStateException, "FSM has no initial state.");
    seekState(start);
    return hasArc();
}

void Fsm2GraphIterator::seekState(unsigned long long state) {
    arc_ = fsm_->arcs(state)->copy();
    // The copy begins wherever the machine's iterator was left, so it must be sent to the first
    // arc.
    arc_->begin();
    state_ = state;
}

String Fsm2GraphIterator::getArcWord() const {
    return labelText(getVocab().get(), arc_->inpLabel, nullptr);
}

}  // namespace QEL
