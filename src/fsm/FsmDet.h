#pragma once

#include "fsm/FsmGraph.h"

namespace QEL {

/// A set of states of another machine, in ascending order.
struct FsmStateIndexArray {
    Array<unsigned long long> states;

    bool operator==(const FsmStateIndexArray&) const = default;
    std::uint32_t hashCode() const;
};

/// Shows a machine with at most one arc for each pair of labels. Built as far as somebody walks it.
/// Arcs and ends have the lowest cost of all for which they stand, so paths may come out too cheap.
/// Serves one thread at a time.
class FsmDet : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/FsmDet", Fsm)

public:
    explicit FsmDet(Fsm* fsm);
    // These always throw, since the machine has no stored form.
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization();
    void write(ObjectOutputStream* out) const override;

    unsigned long long initial() const override { return graph_->initial(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return graph_->cost(state); }
    Ref<Vocab> getInputVocab() const override { return fsm_->getInputVocab(); }
    Ref<Vocab> getOutputVocab() const override { return fsm_->getOutputVocab(); }
    using Fsm::toString;
    /// Lists all states, which first have to be built.
    String toString() const override;

    /// Builds all states that can be reached from this one.
    void createRec(unsigned long long state) const;

private:
    void expand(unsigned long long state) const;

    Ref<Fsm> fsm_;
    // The sets of states. The index of a set is its state here.
    mutable IndexSet<int, FsmStateIndexArray> subsets_{16};
    Ref<FsmGraph> graph_;
};

}  // namespace QEL
