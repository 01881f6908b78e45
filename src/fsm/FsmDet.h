#pragma once

#include "fsm/FsmGraph.h"

namespace QEL {

/// States of another machine, ascending.
struct FsmStateIndexArray {
    Array<unsigned long long> states;

    bool operator==(const FsmStateIndexArray&) const = default;
    std::uint32_t hashCode() const;
};

/// Shows a machine with at most one arc for each pair of labels, as far as it is walked. Arcs and
/// ends keep the least cost of those that they stand for, so paths may come out too cheap. Serves
/// one thread at a time.
class FsmDet : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmDet", Fsm)

public:
    explicit FsmDet(Fsm* fsm);
    // It has no stored form: these throw.
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();
    void write(ObjectOutputStream* out) const override;

    unsigned long long initial() const override { return graph_->initial(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return graph_->cost(state); }
    Ref<Vocab> getInputVocab() const override { return fsm_->getInputVocab(); }
    Ref<Vocab> getOutputVocab() const override { return fsm_->getOutputVocab(); }
    using Fsm::toString;
    /// All states, which it expands.
    String toString() const override;

    /// Expands all that the state leads to.
    void createRec(unsigned long long state) const;

private:
    void expand(unsigned long long state) const;

    Ref<Fsm> fsm_;
    mutable IndexSet<int, FsmStateIndexArray> subsets_{16};  // Their numbers are the states.
    Ref<FsmGraph> graph_;
};

}  // namespace QEL
