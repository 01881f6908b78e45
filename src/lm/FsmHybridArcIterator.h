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
    /// Computes the language model's costs of all words at once.
    void compile() override;
    bool begin() override { return findFrom(0); }
    bool seekLabel(unsigned int label) override;
    bool nextArc(bool sameLabel) override;
    void minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) override;
    /// The language model's costs of all words. Null for a state in which no text can be dictated.
    Ref<ScoreLine> getAllScores(ScoreLine* line) override;

private:
    enum Source { Lm, Within, Entry, Outer, None };

    bool has(Source source) const { return (sources_ & 1u << source) != 0; }
    void add(Source source) { sources_ |= 1u << source; }
    void addOuterSources(unsigned long long outerState);
    const Array<FsmCfgArc>& arcsOf(Source source) const {
        return (source == Within ? within_ : outer_)->arcs;
    }

    /// Goes to the first arc whose label is this one or a higher one.
    bool findFrom(unsigned int label);
    /// Goes to the next arc with this label.
    bool findNext(unsigned int label);
    bool stepWithinSource(unsigned int label);
    /// Fills the fields of the present arc. False when the arc is forbidden.
    bool setArc(unsigned int label);

    ModelScore lmCost(unsigned int word);
    ModelScore ruleCost(unsigned int ruleToken);
    ModelScore outerWordCost();

    Ref<const FsmHybridTemplate<State>> fsm_;
    State state_;
    State lmHistory_;  // The state whose last words the language model looks at.
    unsigned int sources_ = 0;
    Ref<FsmArrayArcIterator> within_;
    Ref<HybridEntryArcs> entry_;
    Ref<FsmArrayArcIterator> outer_;
    /// When an outer arc follows dictated text, the text ends as if this word came next.
    unsigned int entryWord_ = VOCABINDEXNULL;
    /// The cost of ending the embedded grammar here, which includes a part of the phrase's weight.
    /// Added to arcs that leave the grammar.
    ModelScore leavingCost_{0};
    Ref<ScoreLine> scoreLine_;
    // Where the present arc stands: in which source, and at which index.
    Source source_ = None;
    int index_ = -1;
};

extern template class FsmHybridArcIterator<FsmHybridState>;
extern template class FsmHybridArcIterator<FsmHybridState3o>;
extern template class FsmHybridArcIterator<FsmHybridState4>;
extern template class FsmHybridArcIterator<FsmHybridState4o>;

}  // namespace QEL
