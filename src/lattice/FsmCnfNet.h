#pragma once

#include "fsm/Fsm.h"
#include "lattice/CnfNet.h"

namespace QEL {

/// The arcs at a boundary between slots, sorted by label. Arcs of one label are in the order of
/// slots and alternatives. Doesn't need the network any more once it is built.
class FsmCnfNetArcIterator : public FsmArcIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/FsmCnfNetArcIterator", FsmArcIterator)

public:
    void build(const CnfNet* network, unsigned long long state);

    Ref<FsmArcIterator> copy() const override { return new FsmCnfNetArcIterator(*this); }
    int size() const override { return arcs_.size(); }
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    /// Throws before the first `begin` or `seekLabel`.
    bool nextArc(bool sameLabel) override;

private:
    void leaveArc();
    bool moveTo(int position);

    Array<FsmCfgArc> arcs_;
    int position_ = -1;
};

/// Shows a confusion network as a machine. States are the boundaries between slots, arcs are words.
/// Further arcs also skip the slots behind the word that can be skipped, and cost what that costs.
class FsmCnfNet : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/FsmCnfNet", Fsm)

public:
    explicit FsmCnfNet(CnfNet* network) : network_(network) {}
    /// Always throws: the machine has no stored form.
    static Ref<FsmCnfNet> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmCnfNet>(); }
    void write(ObjectOutputStream* out) const override;

    unsigned long long initial() const override;
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    Ref<Vocab> getInputVocab() const override { return network_->dict->getVocab(); }

private:
    Ref<CnfNet> network_;
};

}  // namespace QEL
