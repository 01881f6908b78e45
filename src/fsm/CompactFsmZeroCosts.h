#pragma once

#include "base/BitSet.h"
#include "base/ObjectInputStream.h"
#include "fsm/ZeroCostNodes.h"

namespace QEL {

/// A machine without costs and outputs that takes the least memory. The number of a state is the
/// place of its node, which changes when the machine is stored and read again. Never changes
/// otherwise, so threads may share it.
class CompactFsmZeroCosts : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/CompactFsmZeroCosts", Fsm)

public:
    /// Packs all that can be reached in a machine. Throws when an arc or an end has a cost.
    explicit CompactFsmZeroCosts(const Fsm* fsm);
    CompactFsmZeroCosts(ObjectInputStream* in, Vocab* input);
    static Ref<Fsm> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<CompactFsmZeroCosts>(); }

    unsigned long long initial() const override { return 0; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    Ref<Vocab> getInputVocab() const override { return inputVocab_; }
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 0;

    void finishNodes();
    unsigned int check(unsigned long long state) const;

    ZeroCostNodes nodes_;
    // Marks the places where nodes begin. Indexes are half the place, which is even.
    BitSet beginsNode_;
    Ref<Vocab> inputVocab_;
};

}  // namespace QEL
