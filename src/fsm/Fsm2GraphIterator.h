#pragma once

#include "fsm/Fsm.h"
#include "fsm/IGraphIterator.h"

namespace QEL {

/// Shows a machine as a graph of words. Arcs that consume nothing have the null word.
class Fsm2GraphIterator : public IGraphIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/fsm/Fsm2GraphIterator", IGraphIterator)

public:
    /// Begins at the initial state. Throws when the machine has none.
    explicit Fsm2GraphIterator(const Fsm* fsm);

    Ref<IGraphIterator> copy() const override;
    bool seekInitial() override;
    void seekState(unsigned long long state) override;
    unsigned long long getState() const override { return state_; }
    ModelScore getStateExitCost() const override { return fsm_->cost(state_); }
    bool isStateFinal() const override { return fsm_->cost(state_) != WORSTSCORE; }
    bool hasArc() const override { return arc_->valid; }
    bool seekFirstArc() override { return arc_->begin(); }
    bool nextArc() override { return arc_->nextArc(false); }
    unsigned int getArcN() const override { return static_cast<unsigned>(arc_->size()); }
    unsigned long long getArcTargetState() const override { return arc_->next; }
    String getArcWord() const override;
    ModelScore getArcCost() const override { return arc_->cost; }
    bool isArcEmpty() const override { return false; }
    Ref<Vocab> getVocab() const override { return fsm_->getInputVocab(); }

private:
    Fsm2GraphIterator(const Fsm2GraphIterator& other);

    Ref<const Fsm> fsm_;
    // An iterator of its own, since a cached machine gives everybody the same one.
    Ref<FsmArcIterator> arc_;
    unsigned long long state_;
};

}  // namespace QEL
