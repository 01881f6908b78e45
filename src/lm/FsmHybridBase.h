#pragma once

#include "grammar/GrammarSet.h"
#include "lm/FsmNgram.h"
#include "lm/HybridStateMapper.h"

namespace QEL {

/// A language model together with rule grammars. Grammars may stand inside dictated text, which
/// enters them through the token "<grammar.rule>" of the model, or dictated text may stand inside a
/// grammar. Without grammars this is a plain N-gram machine. All the work is done by `impl`.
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

    /// The grammars inside dictated text. Null when there are none.
    virtual Ref<GrammarSet> getGrammarSet() const { return impl->getGrammarSet(); }
    /// Compiles a set of grammars for use inside dictated text, and adds its words to the model's
    /// vocabulary. When it throws, the former set stays.
    virtual void setGrammarSet(IGrammarSet* set, bool determinized) {
        impl->setGrammarSet(set, determinized);
    }
    /// The same for grammars around dictated text. Not every class supports these.
    virtual void setOuterGrammarSet(IGrammarSet* set) { impl->setOuterGrammarSet(set); }
    virtual Ref<GrammarSet> getOuterGrammarSet() const { return impl->getOuterGrammarSet(); }
    /// Makes a token of the outer grammars stand for dictated text. The text begins as if the words
    /// of `context` had come before, and ends as if `word` came next.
    virtual void setGrammarToLmTransition(String token, const Array<String>& context, String word) {
        impl->setGrammarToLmTransition(token, context, word);
    }
    virtual bool isGrammarToLmTransition(String token) const {
        return impl->isGrammarToLmTransition(token);
    }
    /// Forgets the states that were numbered for former utterances.
    virtual void flushTransientCaches() { impl->flushTransientCaches(); }
    virtual Ref<HybridStateMapper> getHybridStateMapper() const {
        return impl->getHybridStateMapper();
    }
    /// Sets the cost of each word inside an embedded grammar.
    virtual void setWordTransitionCost(ModelScore cost) { impl->setWordTransitionCost(cost); }
    /// Has each word inside an embedded grammar cost as much as entering the grammar.
    virtual void useCarryForwardCost(bool on) { impl->useCarryForwardCost(on); }
    /// Sets whether the word can be dictated outside the grammars.
    virtual void setLmWordActivation(String word, bool active) {
        impl->setLmWordActivation(word, active);
    }
    /// Sets the cost of entering a rule, in place of the cost of its token. A null name sets the
    /// default.
    virtual void setGrammarRuleTransitionCost(String ruleToken, ModelScore cost) {
        impl->setGrammarRuleTransitionCost(ruleToken, cost);
    }
    virtual bool isDeterminized() const { return impl->isDeterminized(); }
    /// Parses a path. `states` has the first state, then the one after each word.
    virtual Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                         const Array<String>& words) const {
        return impl->getRuleParse(states, words);
    }
    /// The same, but null unless the outer grammar is complete.
    virtual Ref<IRuleParse> getPartialRuleParse(const Array<unsigned long long>& states,
                                                const Array<String>& words) const {
        return impl->getPartialRuleParse(states, words);
    }
    virtual void readPartial(ObjectInputStream* /*in*/, int /*version*/) {}
    virtual void writePartial(ObjectOutputStream* /*out*/) const {}

    // Declared last, since these take places of their own among the virtual operations.
    bool hasFixedCosts() const override { return impl->hasFixedCosts(); }
    unsigned long long defaultInitial() const override { return impl->defaultInitial(); }

protected:
    Ref<FsmHybridBase> impl;
};

}  // namespace QEL
