#pragma once

#include "fsm/FsmGraph.h"
#include "grammar/FsmGrammarSetBase.h"

namespace QEL {

class RobustGraphParser;

/// A grammar set that is expanded and determinized once, rule by rule. From the initial state an
/// arc leads to the states of each rule; its word is the rule's name between "<" and ">", which the
/// vocabulary must have.
class FsmGrammarSetDet : public FsmGrammarSetAbstract {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/FsmGrammarSetDet", FsmGrammarSetAbstract)

public:
    FsmGrammarSetDet(GrammarSet* grammarSet, Vocab* vocab, unsigned int unused = 0);
    ~FsmGrammarSetDet() override;
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, Vocab* input, Vocab* output);
    static void registerClassForDeserialization() { registerReader<FsmGrammarSetDet>(); }

    unsigned long long initial() const override { return graph_->initial(); }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override;
    ModelScore cost(unsigned long long state) const override { return graph_->cost(state); }
    using Fsm::toString;
    String toString() const override;
    /// Finds a rule by its name. When none has the whole name, finds one that contains it.
    unsigned long long initialRuleStateX(const String& ruleName) const override;
    Array<unsigned long long> getTopLevelRuleStates() const override;
    using FsmGrammarSetBase::getRuleParse;
    /// The path must start at the first state of a rule.
    Ref<IRuleParse> getRuleParse(const Array<unsigned long long>& states,
                                 const Array<String>& words) const override;

    /// The rule that the state belongs to.
    String getRuleName(unsigned long long state) const;
    // These change the grammar set. The machine stays as it is.
    void enableOnly(const String& ruleName) const;
    void enableAll() const;
    /// Throws when a grammar that the machine was made from has left the set.
    void checkEnabling() const;

private:
    struct TopLevelRule {
        String fullName;
        String grammarName;
        String ruleName;
        unsigned long long start;  ///< The rule's first state.
    };

    void determinize();
    static const TopLevelRule& checked(const TopLevelRule& rule);
    Ref<IRuleGrammar> grammarOf(const TopLevelRule& rule) const;

    Array<TopLevelRule> topLevelRules_;  ///< In the order of their first states.
    const Ref<FsmGraph> graph_;

    // The parser of the rule that was asked for last.
    mutable Ref<RobustGraphParser> parser_;
    mutable const TopLevelRule* parsedRule_ = nullptr;
    mutable unsigned int parsedContent_ = 0;
};

}  // namespace QEL
