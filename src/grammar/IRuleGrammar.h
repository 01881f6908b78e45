#pragma once

#include "base/IndexMap.h"
#include "grammar/CompactGrammar.h"
#include "grammar/IRule.h"
#include "word/WordInfo.h"

namespace QEL {

class IGrammarSet;

using RuleTable = IndexMap<unsigned int, String, Ref<RuleData>>;

/// Named rules, some of them public. Only an enabled public rule takes part in recognition.
class IRuleGrammar : public RefObject {
    QEL_OBJECT("com/trevix/api/IRuleGrammar", RefObject)

public:
    /// A locked grammar refuses every change of its rules.
    virtual bool isLocked() const = 0;
    virtual String getGrammarName() const = 0;
    virtual String getGrammarLang() const = 0;
    virtual void setGrammarLang(const String& language) = 0;
    virtual String getTagFormat() const = 0;
    virtual void setTagFormat(const String& format) = 0;
    virtual Array<String> listRuleNames() const = 0;
    /// Makes a new tree of the rule. Null when there is no such rule.
    virtual Ref<IRule> getRule(const String& name) const = 0;
    /// A rule that replaces an enabled one is enabled too, if it is public.
    virtual void setRule(const String& name, const IRule* rule, bool isPublic) = 0;
    virtual void deleteRules() = 0;
    virtual void deleteRule(const String& name) = 0;
    virtual bool isRuleDefined(const String& name) const = 0;
    virtual bool isRulePublic(const String& name) const = 0;
    virtual void setEnabled(bool value) = 0;
    virtual void setEnabled(const String& name, bool value) = 0;
    /// Whether any rule is enabled.
    virtual bool isEnabled() const = 0;
    virtual bool isEnabled(const String& name) const = 0;
    virtual void saveObject(ObjectOutputStream* out) const = 0;
    virtual void lock() = 0;
    /// Whether the grammar is free now.
    virtual bool unlock() = 0;
    /// Grows with every change.
    virtual unsigned int getContentId() const = 0;
    /// Raises the content id above the given one.
    virtual void touch(unsigned int id) = 0;
    /// Finds the grammar that defines the rule, and returns the reference with that grammar's name.
    /// Null when there is none.
    virtual Ref<IRuleName> resolve(const IRuleName* reference, const IGrammarSet* set) = 0;
    virtual Array<Ref<IWord>> getAddedWords() const = 0;
    virtual Ref<CFGTokenVocab> getTokenVocab() const = 0;
    /// The texts to which compact rules refer by number: tags, and names of rules.
    virtual Ref<CFGTagVocab> getStringTable() const = 0;
    virtual const RuleTable& getRules() const = 0;
    /// A copy that uses another vocabulary of tokens. With `keep`, tokens have the same numbers
    /// there.
    virtual Ref<IRuleGrammar> copy(CFGTokenVocab* tokens, bool keep) const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

class IRuleGrammarJsgf : public IRuleGrammar {
    QEL_OBJECT("com/trevix/api/IRuleGrammarJsgf", IRuleGrammar)

public:
    virtual void addImport(const IRuleName* name) = 0;
    virtual void removeImport(const IRuleName* name) = 0;
    virtual Array<Ref<IRuleName>> listImports() const = 0;
};

/// A grammar in one of the two forms of the W3C. When it names a root rule, this is the one that
/// enabling the grammar enables.
class IRuleGrammarAbnf : public IRuleGrammar {
    QEL_OBJECT("com/trevix/api/IRuleGrammarAbnf", IRuleGrammar)

public:
    /// The grammars to which rules refer, as the rules write them.
    virtual Array<String> listGrammarReferences() const = 0;
    virtual void setRootRuleName(const String& name) = 0;
    virtual String getRootRuleName() const = 0;
};

class IRuleGrammarXml : public IRuleGrammar {
    QEL_OBJECT("com/trevix/api/IRuleGrammarXml", IRuleGrammar)

public:
    virtual Array<String> listGrammarReferences() const = 0;
    virtual void setRootRuleName(const String& name) = 0;
    virtual String getRootRuleName() const = 0;
};

}  // namespace QEL
