/*
 * Translates between compact state numbers and the states of the wrapped machine. States that come
 * in are looked up with wrappedState(), and states that go out are numbered with numberOf(). A
 * state passed in must therefore have been handed out by this same object before.
 */
#include "grammar/FsmGrammarSetCompact.h"

#include "base/ObjectOutputStream.h"
#include "fsm/FsmTools.h"

namespace QEL {

Ref<FsmArcIterator> FsmGrammarSetCompact::arcs(unsigned long long state) const {
    if (Ref<FsmArcIterator> cached = arcCache_.getCache(state)) return cached;
    // Others share this iterator, so its position must stay as it is.
    const Ref<FsmArcIterator> source = wrapped_->arcs(wrappedState(state));
    // Reads the array directly, which limits the wrapped machine to one whose iterators are
    // FsmArrayArcIterator, as those of FsmGrammarSetDet are.
    const Array<FsmCfgArc>& arcs = checkedCast<FsmArrayArcIterator>(source.get())->arcs;
    const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
    iterator->arcs.ensureCapacity(static_cast<std::size_t>(arcs.size()));
    for (const FsmCfgArc& arc : arcs) {
        // Targets are numbered in the order of the arcs. If only 0 is taken and the arcs lead to
        // the new states 90 and 17, these become 1 and 2, and a later arc to 90 gets 1 again.
        iterator->arcs.pushBack({arc.inpLabel, arc.cost, numberOf(arc.next)});
    }
    iterator->begin();
    arcCache_.putCache(state, iterator.get());
    return iterator;
}

Array<unsigned long long> FsmGrammarSetCompact::getTopLevelRuleStates() const {
    Array<unsigned long long> states = wrapped_->getTopLevelRuleStates();
    // Asking for these states may number them, so the numbers depend on which calls came earlier.
    for (unsigned long long& state : states) state = numberOf(state);
    return states;
}

String FsmGrammarSetCompact::toString() const {
    return "<FsmGrammarSetCompact>\n" + FsmTools::toString(this) + "\n</FsmGrammarSetCompact>";
}

void FsmGrammarSetCompact::setUsableBits(int) { wrapped_->setUsableBits(32); }

Ref<IRuleParse> FsmGrammarSetCompact::getRuleParse(const Array<unsigned long long>& states,
                                                   const Array<String>& words) const {
    Array<unsigned long long> wrappedStates;
    wrappedStates.ensureCapacity(static_cast<std::size_t>(states.size()));
    for (unsigned long long state : states) wrappedStates.pushBack(wrappedState(state));
    return wrapped_->getRuleParse(wrappedStates, words);
}

// 1, machine
void FsmGrammarSetCompact::write(ObjectOutputStream* out) const {
    out->write(1);
    // The numbering is not stored. A machine that is read back starts counting afresh, so states
    // kept from before do not carry over.
    out->writeReference(wrapped_);
}

Ref<RefObject> FsmGrammarSetCompact::readAndConstruct(ObjectInputStream* in, Vocab* input,
                                                      Vocab* output) {
    // Skips the leading 1 that write() puts out.
    in->readInt();
    Ref<FsmGrammarSetBase> wrapped;
    readNonNull<FsmGrammarSetBase, Vocab*, Vocab*>(in, wrapped, input, output);
    return new FsmGrammarSetCompact(wrapped.get());
}

}  // namespace QEL
