#pragma once

#include "base/BitSet.h"
#include "base/ObjectInputStream.h"
#include "fsm/ZeroCostNodes.h"

namespace QEL {

/// A machine without costs and outputs in the least room. Its states are the places of their nodes,
/// which are others after it was stored. Never changes, so threads may share it.
class CompactFsmZeroCosts : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/CompactFsmZeroCosts", Fsm)

public:
    /// Packs what can be reached. Throws when an arc or an end has a cost.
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
    BitSet beginsNode_;  // By half of the place, which is even.
    Ref<Vocab> inputVocab_;
};

}  // namespace QEL
