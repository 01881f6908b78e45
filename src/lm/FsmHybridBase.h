#pragma once

#include "grammar/GrammarSet.h"
#include "lm/FsmNgram.h"
#include "lm/HybridStateMapper.h"

namespace QEL {

/// A language model together with rule grammars: grammars inside dictated text, which are entered
/// through the token "<grammar.rule>" of the model, or dictated text inside a grammar. Without
/// grammar sets it is a plain N-gram machine. Everything here is done by `impl`.
class FsmHybridBase : public FsmNgram, public DefaultInitialFsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/lm/FsmHybridBase", FsmNgram)

public:
    explicit FsmHybridBase(LanguageModel* lm) : FsmNgram(lm->vocab.get()) {}

    unsigned long long initial() const override { return impl->initial(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override { return impl->arcs(state); }
    ModelScore cost(unsigned long long state) const override { return impl->cost(state); }
    Ref<Vocab> getInputVocab() const override { return impl->getInputVocab(); }
    using FsmNgram::toString;
    String toString(unsigned long long state) const override { return impl->toString(state); }

    using FsmNgram::setInitialState;
    void setInitialState(const Array<unsigned int>& words) override {
        impl->setInitialState(words);
    }
    void resetInitialState() override { impl->resetInitialState(); }
    void findLmObjects(const Class* cls, Array<Ref<LanguageModel>>& found,
                       bool stopAtMatch) override {
        impl->findLmObjects(cls, found, stopAtMatch);
    }
    Ref<LanguageModel> getLm() const override { return impl->getLm(); }
    using FsmNgram::setExitSymbol;
    void setExitSymbol(unsigned int word) override;
    void resetExitSymbol() override;
    using FsmNgram::setDefaultExitSymbol;
    void setDefaultExitSymbol(unsigned int word) override;
    unsigned int getExitSymbol() const override { return impl->getExitSymbol(); }

    /// The grammars inside dictated text, or null.
    virtual Ref<GrammarSet> getGrammarSet() const { return impl->getGrammarSet(); }
    /// Compiles the set and puts its words into the model's vocabulary. After an exception the
    /// former set is still there.
    virtual void setGrammarSet(IGrammarSet* set, bool determinized) {
        impl->setGrammarSet(set, determinized);
    }
    /// The same for the grammars around dictated text, which not every class supports.
    virtual void setOuterGrammarSet(IGrammarSet* set) { impl->setOuterGrammarSet(set); }
    virtual Ref<GrammarSet> getOuterGrammarSet() const { return impl->getOuterGrammarSet(); }
    /// Makes a token of the outer grammars stand for dictated text, which begins as after the words
    /// of the context and ends as before the word.
    virtual void setGrammarToLmTransition(String token, const Array<String>& context, String word) {
        impl->setGrammarToLmTransition(token, context, word);
    }
    virtual bool isGrammarToLmTransition(String token) const {
        return impl->isGrammarToLmTransition(token);
    }
    /// Forgets what was numbered for the last utterances.
    virtual void flushTransientCaches() { impl->flushTransientCaches(); }
    virtual Ref<HybridStateMapper> getHybridStateMapper() const {
        return impl->getHybridStateMapper();
    }
    /// What each word inside an embedded grammar costs.
    virtual void setWordTransitionCost(ModelScore cost) { impl->setWordTransitionCost(cost); }
    /// Makes each word inside an embedded grammar cost as much as entering it.
    virtual void useCarryForwardCost(bool on) { impl->useCarryForwardCost(on); }
    /// Whether the word can be dictated outside the grammars.
    virtual void setLmWordActivation(String word, bool active) {
        impl->setLmWordActivation(word, active);
    }
    /// What entering the rule costs in place of its token's cost. A null name sets the default.
    virtual void setGrammarRuleTransitionCost(String ruleToken, ModelScore cost) {
        impl->setGrammarRuleTransitionCost(ruleToken, cost);
    }
    virtual bool isDeterminized() const { return impl->isDeterminized(); }
    /// The parse of a path: the first state, and those after each word.
    virtual Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                         const Array<String>& words) const {
        return impl->getRuleParse(states, words);
    }
    /// The same once the outer grammar is complete, else null.
    virtual Ref<IRuleParse> getPartialRuleParse(const Array<unsigned long long>& states,
                                                const Array<String>& words) const {
        return impl->getPartialRuleParse(states, words);
    }
    virtual void readPartial(ObjectInputStream* /*in*/, int /*version*/) {}
    virtual void writePartial(ObjectOutputStream* /*out*/) const {}

    // Last, since they take places of their own among the virtual operations.
    bool hasFixedCosts() const override { return impl->hasFixedCosts(); }
    unsigned long long defaultInitial() const override { return impl->defaultInitial(); }

protected:
    Ref<FsmHybridBase> impl;
};

}  // namespace QEL
