/*
 * Puts a numbering layer in front of a grammar machine. Each state that leaves goes through
 * numberOf(), each one that comes back through wrappedState(), and questions that involve no state
 * are passed straight on. The table and the arc cache grow inside const methods, so even a call
 * that looks like plain reading can change the object.
 */
#pragma once

#include "fsm/FsmCache.h"
#include "grammar/FsmGrammarSetBase.h"

namespace QEL {

/// Numbers the states of another grammar machine 0, 1, 2, ... as they are met, for callers that
/// have few bits for a state.
class FsmGrammarSetCompact : public FsmGrammarSetBase {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/FsmGrammarSetCompact", FsmGrammarSetBase)

public:
    // No state is numbered here. Number 0 goes to whichever state is met first, which is the
    // initial one only if initial() is called before the other methods that number states.
    explicit FsmGrammarSetCompact(FsmGrammarSetBase* wrapped) : wrapped_(wrapped), arcCache_(0) {}
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmGrammarSetCompact>(); }

    unsigned long long initial() const override { return numberOf(wrapped_->initial()); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override {
        return wrapped_->cost(wrappedState(state));
    }
    Ref<Vocab> getInputVocab() const override { return wrapped_->getInputVocab(); }
    String toString() const override;
    String toString(unsigned long long state) const override {
        return String::valueOf(static_cast<long long>(state));
    }
    void write(ObjectOutputStream* out) const override;
    /// Gives the wrapped machine 32 bits, whatever is asked for.
    void setUsableBits(int bits) override;
    const Array<unsigned int>& getVocXMap() const override { return wrapped_->getVocXMap(); }
    unsigned long long initialRuleStateX(const String& ruleName) const override {
        return numberOf(wrapped_->initialRuleStateX(ruleName));
    }
    Array<String> getTopLevelRuleNames() const override { return wrapped_->getTopLevelRuleNames(); }
    Array<unsigned long long> getTopLevelRuleStates() const override;
    bool isRecursive() const override { return wrapped_->isRecursive(); }
    using FsmGrammarSetBase::getRuleParse;
    Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                 const Array<String>& words) const override;

private:
    // A state that is already in the table gets its old number back, so equal states stay equal
    // after numbering.
    unsigned long long numberOf(unsigned long long wrappedState) const {
        return states_.put(wrappedState);
    }
    // Numbers are 32-bit indexes into the table, so the upper half of the argument is dropped.
    unsigned long long wrappedState(unsigned long long state) const {
        return states_.getKey(static_cast<unsigned int>(state));
    }

    const Ref<FsmGrammarSetBase> wrapped_;
    // Its keys are the compact numbers, not the wrapped states.
    mutable FsmArcIteratorCache arcCache_;
    // The index is the compact number and the key is the wrapped state. Nothing here removes an
    // entry, so a number stays valid as long as the object lives.
    mutable IndexSet<unsigned int, unsigned long long> states_;
};

}  // namespace QEL
