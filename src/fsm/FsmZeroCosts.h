#pragma once

#include "base/ObjectInputStream.h"
#include "fsm/ZeroCostNodes.h"

namespace QEL {

/// A machine without costs and outputs that takes little memory. Its states have numbers from 0 on.
/// If the machine from which it was made has just these numbers, too, states keep theirs. Never
/// changes, so threads may share it.
class FsmZeroCosts : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmZeroCosts", Fsm)

public:
    /// Packs all that can be reached in a machine. Throws when an arc or an end has a cost.
    explicit FsmZeroCosts(const Fsm* fsm);
    FsmZeroCosts(ObjectInputStream* in, Vocab* input);
    static Ref<Fsm> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmZeroCosts>(); }

    unsigned long long initial() const override { return initialState_; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    Ref<Vocab> getInputVocab() const override { return inputVocab_; }
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 0;

    unsigned int offsetOf(unsigned long long state) const;

    ZeroCostNodes nodes_;
    Array<unsigned int> nodeOfState_;  // The place of each state's node.
    // The number that each state had in the original machine. Empty when these are the same.
    Array<unsigned long long> sourceStates_;
    unsigned long long initialState_ = 0;
    Ref<Vocab> inputVocab_;
};

}  // namespace QEL
