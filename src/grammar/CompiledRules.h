#pragma once

#include "base/IntegerMap.h"
#include "grammar/IRuleGrammar.h"

namespace QEL {

/// The rules of a grammar set as one compilation has left them. Each node is a grammar state; the
/// states of a rule follow each other. Never changes, so that machines can go on with the rules
/// that they were made for.
class CompiledRules : public RefObject {
public:
    static constexpr unsigned int kNoState = 0xFFFFFFFF;

    struct Grammar {
        String name;
        Ref<CFGTagVocab> strings;
    };

    /// The number of the rule that owns the state.
    unsigned int getRuleIndex(unsigned int state) const;
    /// The start of the rule to which the node at this state refers.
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

    /// Builds the tree of a path from `position` on, and moves `position` behind it. With
    /// `kNoState` for the rule, takes the rule of the state at `position`.
    Ref<IRule> getRule(unsigned int rule, const Array<unsigned int>& path, unsigned int& position,
                       bool asParse) const;
    Ref<IRuleParse> getRuleParse(const Array<unsigned int>& path) const;
    /// The number that nodes have for a word. When no node has the word, its number in `vocab`.
    unsigned int findToken(const String& word, const CFGTokenVocab& vocab) const;

    /// Which of the rules can be said without a word.
    Array<bool> findNullable() const;
    /// How many chains of calls there are, from the rules that can be said through any number of
    /// calls. A huge number when they never end.
    std::uint64_t countCallChains() const;
    /// The full names of the rules that nobody can say, since they have no words or never end.
    Array<String> listSilentRules() const;
    /// Marks the nodes of a rule that can be reached from one of them without a word. With `toEnd`,
    /// stops at the end of the rule and returns true.
    bool search(unsigned int rule, unsigned int from, const Array<bool>& nullable, bool toEnd,
                Array<bool>& reached) const;

    unsigned int stateCount = 0;
    unsigned int entryRuleCount = 0;  ///< How many rules can be said. They come first.
    bool recursive = false;
    // By the number of the rule:
    Array<unsigned int> ruleStarts;
    Array<unsigned short> ruleGrammars;
    Array<unsigned int> ruleSlots;
    Array<String> ruleNames;
    Array<Ref<const RuleData>> ruleData;
    /// The word for each number that nodes have, since the vocabulary may give the number to
    /// another word later. Null for numbers that no node has.
    Array<String> tokens;
    /// By the grammar's number in the set. Only grammars with compiled rules are filled.
    Array<Grammar> grammars;
    /// From each state that refers to a rule to the number of that rule.
    IntegerMap<unsigned int, unsigned int, unsigned int> referencedRules;

private:
    class ParseBuilder;

    /// Calls `call(caller, callee)` with both rules, for each reference of one to the other.
    template <class F>
    void forEachCall(F call) const;
    /// Finds the rules that `isOne` accepts. Once a rule is accepted, asks again about the rules
    /// that refer to it.
    template <class F>
    Array<bool> collect(F isOne) const;
    /// Whether the rule has a phrase with a word. `spoken` are the rules that are known to have
    /// one.
    bool hasPhrase(unsigned int rule, const Array<bool>& nullable, const Array<bool>& spoken) const;
};

}  // namespace QEL
