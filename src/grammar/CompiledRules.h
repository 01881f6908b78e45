#pragma once

#include "base/IntegerMap.h"
#include "grammar/IRuleGrammar.h"

namespace QEL {

/// The rules of one compilation. Each node is a grammar state; the states of a rule follow each
/// other. Never changes, so that machines can go on with the rules that they were made for.
class CompiledRules : public RefObject {
public:
    static constexpr unsigned int kNoState = 0xFFFFFFFF;

    struct Grammar {
        String name;
        Ref<CFGTagVocab> strings;
    };

    /// The number of the rule that owns the state.
    unsigned int getRuleIndex(unsigned int state) const;
    /// The start of the rule that this state refers to.
    unsigned int getReferencedState(unsigned int state) const;
    ArrayRange<unsigned int> getEntryPoints() const {
        return {ruleStarts.begin(), ruleStarts.begin() + entryRuleCount};
    }
    /// The start of a rule by its full name, or `kNoState`.
    unsigned int getRuleStart(const String& fullName) const;
    /// The full name of a rule.
    String getRuleName(unsigned int rule) const {
        return grammars[ruleGrammars[rule]].name + "." + ruleNames[rule];
    }
    unsigned int getRuleEnd(unsigned int rule) const {
        return ruleStarts[rule] + static_cast<unsigned int>(ruleData[rule]->nodes.size()) - 1;
    }

    /// The tree that visited states spell out from the position on, which moves behind it. The rule
    /// `kNoState` is that of the state there.
    Ref<IRule> getRule(unsigned int rule, const Array<unsigned int>& path, unsigned int& position,
                       bool asParse) const;
    Ref<IRuleParse> getRuleParse(const Array<unsigned int>& path) const;
    /// The number that nodes have for a word, or that of `tokens` when they have none.
    unsigned int findToken(const String& word, const CFGTokenVocab& vocab) const;

    /// Which of the rules can be said without a word.
    Array<bool> findNullable() const;
    /// In how many ways the rules that can be said call others, over any number of calls. A huge
    /// number when these have no end.
    std::uint64_t countCallChains() const;
    /// The full names of the rules that nobody can say, since they have no words or never end.
    Array<String> listSilentRules() const;
    /// Visits the nodes of a rule that can be reached from one without a word. Stops and answers
    /// true when the end is one of them, if `toEnd`.
    bool search(unsigned int rule, unsigned int from, const Array<bool>& nullable, bool toEnd,
                Array<bool>& reached) const;

    unsigned int stateCount = 0;
    unsigned int entryRuleCount = 0;  ///< The rules that can be said come first.
    bool recursive = false;
    // By rule number.
    Array<unsigned int> ruleStarts;
    Array<unsigned short> ruleGrammars;
    Array<unsigned int> ruleSlots;
    Array<String> ruleNames;
    Array<Ref<const RuleData>> ruleData;
    /// By the numbers in the nodes, which the vocabulary may give to other words later. Null for
    /// those that no node has.
    Array<String> tokens;
    /// By grammar slot; only those with compiled rules are filled.
    Array<Grammar> grammars;
    /// From states that refer to rules to rule numbers.
    IntegerMap<unsigned int, unsigned int, unsigned int> referencedRules;

private:
    class ParseBuilder;

    /// Calls `call(caller, callee)` with both rules, for each reference of one to the other.
    template <class F>
    void forEachCall(F call) const;
    /// Which rules `isOne` accepts. It is asked again when a rule that one refers to is accepted.
    template <class F>
    Array<bool> collect(F isOne) const;
    /// Whether a phrase of the rule has a word, when `spoken` are known to have such phrases.
    bool hasPhrase(unsigned int rule, const Array<bool>& nullable, const Array<bool>& spoken) const;
};

}  // namespace QEL
