#pragma once

#include "lm/FsmHybridTemplate.h"

namespace QEL {

/// The arcs of a hybrid state, from up to four sources. Arcs of one label come in the sources'
/// order.
template <class State>
class FsmHybridArcIterator : public FsmArcIterator {
public:
    FsmHybridArcIterator(const State& state, const FsmHybridTemplate<State>* fsm);

    Ref<FsmArcIterator> copy() const override { return new FsmHybridArcIterator(*this); }
    int size() const override;
    /// Computes the costs of the language model at once.
    void compile() override;
    bool begin() override { return findFrom(0); }
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;
    void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) override;
    /// The costs of the language model; null for a state without its arcs.
    Ref<ScoreLine> getAllScores(ScoreLine* line) override;

private:
    enum Source { Lm, Within, Entry, Outer, None };

    bool has(Source source) const { return (sources_ & 1u << source) != 0; }
    void add(Source source) { sources_ |= 1u << source; }
    void addOuterSources(unsigned long long outerState);
    const Array<FsmCfgArc>& arcsOf(Source source) const {
        return (source == Within ? within_ : outer_)->arcs;
    }

    /// Goes to the first arc whose label is not below the given one.
    bool findFrom(unsigned int label);
    /// Goes on behind the present place to the next arc of the label.
    bool findNext(unsigned int label);
    bool stepWithinSource(unsigned int label);
    /// Fills the present arc. False when it is forbidden.
    bool setArc(unsigned int label);

    ModelScore lmCost(unsigned int word);
    ModelScore ruleCost(unsigned int ruleToken);
    ModelScore outerWordCost();

    Ref<const FsmHybridTemplate<State>> fsm_;
    State state_;
    State lmHistory_;  // Whose words the language model goes by.
    unsigned int sources_ = 0;
    Ref<FsmArrayArcIterator> within_;
    Ref<HybridEntryArcs> entry_;
    Ref<FsmArrayArcIterator> outer_;
    /// The word before which dictated text ends that an outer arc follows.
    unsigned int entryWord_ = VOCABINDEXNULL;
    /// What it costs to end the embedded grammar here, part of a phrase's weight among it. Arcs
    /// that leave the grammar bear it.
    ModelScore leavingCost_{0};
    Ref<ScoreLine> scoreLine_;
    // The place of the present arc.
    Source source_ = None;
    int index_ = -1;
};

extern template class FsmHybridArcIterator<FsmHybridState>;
extern template class FsmHybridArcIterator<FsmHybridState3o>;
extern template class FsmHybridArcIterator<FsmHybridState4>;
extern template class FsmHybridArcIterator<FsmHybridState4o>;

}  // namespace QEL
