#pragma once

#include "grammar/GrammarSet.h"
#include "grammar/RuleGrammar.h"

namespace QEL {

/// A grammar of a text format. Passes everything on to the `RuleGrammar` inside, which holds the
/// rules.
template <class Interface>
class RuleGrammarProxy : public Interface {
public:
    bool isLocked() const override { return rules_->isLocked(); }
    String getGrammarName() const override { return rules_->getGrammarName(); }
    String getGrammarLang() const override { return rules_->getGrammarLang(); }
    void setGrammarLang(const String& language) override { rules_->setGrammarLang(language); }
    String getTagFormat() const override { return rules_->getTagFormat(); }
    void setTagFormat(const String& format) override { rules_->setTagFormat(format); }
    Array<String> listRuleNames() const override { return rules_->listRuleNames(); }
    Ref<IRule> getRule(const String& name) const override { return rules_->getRule(name); }
    void setRule(const String& name, const IRule* rule, bool isPublic) override {
        rules_->setRule(name, rule, isPublic);
    }
    void deleteRules() override { rules_->deleteRules(); }
    void deleteRule(const String& name) override { rules_->deleteRule(name); }
    bool isRuleDefined(const String& name) const override { return rules_->isRuleDefined(name); }
    bool isRulePublic(const String& name) const override { return rules_->isRulePublic(name); }
    void setEnabled(bool value) override { rules_->setEnabled(value); }
    void setEnabled(const String& name, bool value) override { rules_->setEnabled(name, value); }
    bool isEnabled() const override { return rules_->isEnabled(); }
    bool isEnabled(const String& name) const override { return rules_->isEnabled(name); }
    void saveObject(ObjectOutputStream* out) const override { out->writeReference(this); }
    void lock() override { rules_->lock(); }
    bool unlock() override { return rules_->unlock(); }
    unsigned int getContentId() const override { return rules_->getContentId(); }
    void touch(unsigned int id) override { rules_->touch(id); }
    Array<Ref<IWord>> getAddedWords() const override { return rules_->getAddedWords(); }
    Ref<CFGTokenVocab> getTokenVocab() const override { return rules_->getTokenVocab(); }
    Ref<CFGTagVocab> getStringTable() const override { return rules_->getStringTable(); }
    const RuleTable& getRules() const override { return rules_->getRules(); }

protected:
    explicit RuleGrammarProxy(RuleGrammar* rules) : rules_(rules) {}

    const Ref<RuleGrammar> rules_;
};

/// Puts a grammar into a set and takes it out again, unless the load succeeds. An earlier grammar
/// of the same name then comes back. One that takes the place of a top-level grammar is top-level
/// too.
class GrammarPlacement {
public:
    GrammarPlacement(IGrammarSet* set, IRuleGrammar* grammar, bool topLevel);
    ~GrammarPlacement();
    GrammarPlacement(const GrammarPlacement&) = delete;
    GrammarPlacement& operator=(const GrammarPlacement&) = delete;

    void keep() { isKept_ = true; }

private:
    IGrammarSet* const set_;
    const Ref<IRuleGrammar> grammar_;
    const Ref<IRuleGrammar> old_;
    const bool oldWasTopLevel_;
    bool isKept_ = false;
};

/// The set as the class that readers need. Throws when it is locked.
GrammarSet* requireLoadable(IGrammarSet* set);

}  // namespace QEL
