#pragma once

#include "fsm/FsmCache.h"
#include "grammar/FsmGrammarSetBase.h"
#include "grammar/FsmStateBundles.h"
#include "grammar/GrammarWalk.h"

namespace QEL {

/// Expands a committed grammar set on demand. Every arc reads a word; what lies between two words
/// is followed while the arcs of a state are built.
///
/// State 0 is the start of all entry rules. Any other state is 1 + context * stateN + grammar
/// state, where the context stands for the open calls of rules and 0 for none, or a bundle of such
/// states, which has the highest usable bit. Contexts and bundles are numbered as they are met and
/// kept for good. Serves one thread at a time.
class FsmGrammarSet : public FsmGrammarSetAbstract, public FixedCostFsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/FsmGrammarSet", FsmGrammarSetAbstract)

public:
    /// Keeps the arcs of `arcCacheCapacity` states, 0 for all.
    FsmGrammarSet(GrammarSet* grammarSet, Vocab* vocab, unsigned int arcCacheCapacity)
        : FsmGrammarSet(grammarSet, vocab, arcCacheCapacity, mapTokens(*grammarSet, *vocab)) {}
    FsmGrammarSet(GrammarSet* grammarSet, Vocab* vocab, unsigned int arcCacheCapacity,
                  const Array<unsigned int>& vocXMap);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmGrammarSet>(); }

    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override;
    bool hasFixedCosts() const override { return true; }
    /// Lists all states with their arcs. Throws for a recursive set, which has no end of them.
    String toString() const override;
    String toString(unsigned long long state) const override;
    void setUsableBits(int bits) override;
    unsigned long long initialRuleStateX(const String& ruleName) const override;
    Array<unsigned long long> getTopLevelRuleStates() const override;
    using FsmGrammarSetBase::getRuleParse;
    Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                 const Array<String>& words) const override;

    /// The cheapest parse without any word.
    Ref<IRuleParse> getRuleParseForEmpty() const;
    /// One parse for each path that reads the words.
    Array<Ref<IRuleParse>> getRuleParses(const Array<String>& words) const;
    /// Whether the state is a bundle.
    bool isStateAmbiguous(unsigned long long state) const { return bundles_.isBundle(state); }

private:
    bool mayRead(unsigned long long state, unsigned int label) const;
    bool disambiguate(int first, Array<unsigned long long>& states,
                      const Array<unsigned int>& labels) const;
    void checkStart(unsigned long long state) const;

    mutable GrammarPlaces places_;
    mutable IndexMap<unsigned int, unsigned long long, ModelScore> costs_;
    mutable FsmStateBundles bundles_;
    mutable FsmArcIteratorCache arcCache_;
    mutable Array<FsmCfgArc> spareArcs_;
    mutable GrammarWalk walk_;
};

}  // namespace QEL
