#pragma once

#include "fsm/Fsm.h"
#include "lattice/CnfNet.h"

namespace QEL {

/// The arcs of a boundary between slots by label, those of one label in the order of slots and
/// alternatives. Keeps nothing of the network.
class FsmCnfNetArcIterator : public FsmArcIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/FsmCnfNetArcIterator", FsmArcIterator)

public:
    void build(const CnfNet* network, unsigned long long state);

    Ref<FsmArcIterator> copy() const override { return new FsmCnfNetArcIterator(*this); }
    int size() const override { return arcs_.size(); }
    bool begin() override;
    bool seekLabel(unsigned int label) override;
    /// Throws before `begin` or `seekLabel`.
    bool nextArc(bool sameLabel) override;

private:
    void leaveArc();
    bool moveTo(int position);

    Array<FsmCfgArc> arcs_;
    int position_ = -1;
};

/// Shows a confusion network as a machine. States are the boundaries between slots. Arcs are words;
/// they also lead over the slots behind them that can be skipped, and cost what that costs.
class FsmCnfNet : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/lattice/FsmCnfNet", Fsm)

public:
    explicit FsmCnfNet(CnfNet* network) : network_(network) {}
    /// Throws: the machine has no stored form.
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
