#pragma once

#include "fsm/Fsm.h"
#include "grammar/GrammarSet.h"

namespace QEL {

/// A grammar set as a machine whose arcs carry the words of a vocabulary.
class FsmGrammarSetBase : public Fsm {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/FsmGrammarSetBase", Fsm)

public:
    using Fsm::toString;

    /// How many low bits of a state the machine may use, from 8 to 64; the caller uses the others.
    /// Call it before asking for any state.
    virtual void setUsableBits(int bits) = 0;
    /// For each token of the set, its word in the vocabulary, or `VOCABINDEXNULL`.
    virtual const Array<unsigned int>& getVocXMap() const = 0;
    /// The state where the sentences of a top-level rule begin.
    virtual unsigned long long initialRuleStateX(const String& ruleName) const = 0;
    /// The names of the rules that can be said: grammar name, dot and rule name.
    virtual Array<String> getTopLevelRuleNames() const = 0;
    virtual bool isRecursive() const = 0;
    /// The parse of a path: `states` are those that it has visited, `words` those that it has read
    /// between them.
    virtual Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                         const Array<String>& words) const = 0;
    /// The states where the sentences of the top-level rules begin.
    virtual Array<unsigned long long> getTopLevelRuleStates() const;
    Ref<IRuleParse> getRuleParse(const Array<int>& states, const Array<String>& words) const;

    /// The size of the machine in words and numbers.
    String getStats() const;
    /// Counts the states that can be reached from this one, and their arcs.
    void computeStats(unsigned long long state, IndexSet<unsigned int, unsigned long long>& visited,
                      int* stateCount, int* maxFanOut, int* arcCount) const;
};

/// The common parts of machines over a committed set.
class FsmGrammarSetAbstract : public FsmGrammarSetBase {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/FsmGrammarSetAbstract", FsmGrammarSetBase)

public:
    FsmGrammarSetAbstract(GrammarSet* grammarSet, Vocab* vocab)
        : FsmGrammarSetAbstract(grammarSet, vocab, mapTokens(*grammarSet, *vocab)) {}
    /// For a set that has the same tokens as another one, whose `getVocXMap` is known.
    FsmGrammarSetAbstract(GrammarSet* grammarSet, Vocab* vocab, Array<unsigned int> vocXMap);

    unsigned long long initial() const override { return 0; }
    Ref<Vocab> getInputVocab() const override { return vocab_; }
    void setUsableBits(int bits) override;
    const Array<unsigned int>& getVocXMap() const override { return vocXMap_; }
    Array<String> getTopLevelRuleNames() const override;
    bool isRecursive() const override { return rules_->recursive; }
    void write(ObjectOutputStream* out) const override;

protected:
    static Array<unsigned int> mapTokens(const GrammarSet& set, const Vocab& vocab);

    const Ref<GrammarSet> grammarSet_;
    const Ref<Vocab> vocab_;
    /// The rules as they were compiled when the machine was made.
    const Ref<const CompiledRules> rules_;
    const Array<unsigned int> vocXMap_;
    unsigned long long stateN_;
    int usableBits_ = 64;
};

}  // namespace QEL
