#pragma once

#include "grammar/IRuleGrammar.h"

namespace QEL {

/// A grammar that holds rules. The grammars of the text formats each have one inside.
class RuleGrammar : public IRuleGrammar {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleGrammar", IRuleGrammar)

public:
    /// Makes a grammar with tokens of its own.
    explicit RuleGrammar(const String& name);
    RuleGrammar(const String& name, CFGTokenVocab* tokens);
    /// Makes a new top-level grammar in the set.
    static Ref<IRuleGrammar> construct(const String& name, IGrammarSet* set);
    static Ref<IRuleGrammar> loadObject(ObjectInputStream* in, IGrammarSet* set);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens);
    static void registerClassForDeserialization() { registerReader<RuleGrammar>(); }

    bool isLocked() const override { return lockCount != 0; }
    String getGrammarName() const override { return name; }
    String getGrammarLang() const override { return language; }
    void setGrammarLang(const String& value) override { language = value; }
    String getTagFormat() const override { return tagFormat; }
    void setTagFormat(const String& format) override { tagFormat = format; }
    Array<String> listRuleNames() const override { return rules.getKeys(); }
    Ref<IRule> getRule(const String& name) const override;
    void setRule(const String& name, const IRule* rule, bool isPublic) override;
    void deleteRules() override;
    void deleteRule(const String& name) override;
    bool isRuleDefined(const String& name) const override { return isDefined(name); }
    bool isRulePublic(const String& name) const override { return find(name).isPublic; }
    void setEnabled(bool value) override;
    void setEnabled(const String& name, bool value) override;
    bool isEnabled() const override;
    bool isEnabled(const String& name) const override { return find(name).enabled; }
    void saveObject(ObjectOutputStream* out) const override;
    void lock() override { ++lockCount; }
    bool unlock() override;
    unsigned int getContentId() const override { return contentId; }
    void touch(unsigned int id) override;
    Ref<IRuleName> resolve(const IRuleName* reference, const IGrammarSet* set) override;
    Array<Ref<IWord>> getAddedWords() const override { return addedWords; }
    Ref<CFGTokenVocab> getTokenVocab() const override { return tokenVocab; }
    Ref<CFGTagVocab> getStringTable() const override { return stringTable; }
    const RuleTable& getRules() const override { return rules; }
    Ref<IRuleGrammar> copy(CFGTokenVocab* tokens, bool keep) const override;
    void write(ObjectOutputStream* out) const override;
    /// Null or empty when the grammar names none.
    virtual String getRootRuleName() const { return rootRuleName; }
    virtual void setRootRuleName(const String& value) { rootRuleName = value; }

    Ref<RuleGrammar> copy_(CFGTokenVocab* tokens, bool keep) const;
    void read(ObjectInputStream* in);
    Array<String> listPublicRuleNames() const;
    /// The names of all rules to which the rules refer, each once.
    Array<String> listReferredNames() const;
    bool isDefined(const String& name) const { return rules.contains(name); }
    /// Throws when the grammar is locked.
    void requireUnlocked() const;

    /// A tree in one line.
    static String toStringDebug(const IRule* rule);

    String name;
    String language{""};
    String tagFormat{""};
    const Ref<CFGTokenVocab> tokenVocab;
    String rootRuleName{""};
    Ref<CFGTagVocab> stringTable;
    RuleTable rules;
    Array<Ref<IWord>> addedWords;
    unsigned int lockCount = 0;
    unsigned int contentId = 0;

private:
    static constexpr signed char kVersion = 5;

    RuleData& find(const String& name) const;
};

class RuleGrammarFactory {
public:
    static Ref<IRuleGrammar> construct(const String& name, IGrammarSet* set) {
        return RuleGrammar::construct(name, set);
    }
    static Ref<IRuleGrammar> loadObject(ObjectInputStream* in, IGrammarSet* set) {
        return RuleGrammar::loadObject(in, set);
    }
};

/// Lists the texts of trees that have no repeats and no references.
class RuleGrammarTools {
public:
    static Array<String> getTokens(const IRule* rule);
    static void getTokens(const IRule* rule, Array<String>& tokens);
    /// A tag comes before those inside it.
    static Array<String> getTags(const IRule* rule);
    static void getTags(const IRule* rule, Array<String>& tags);
};

}  // namespace QEL
