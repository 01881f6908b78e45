#pragma once

#include "grammar/W3cGrammar.h"

namespace QEL {

/// A grammar from SRGS XML text.
class RuleGrammarXml : public W3cRuleGrammar<IRuleGrammarXml> {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleGrammarXml", IRuleGrammarXml)

public:
    RuleGrammarXml(const String& name, CFGTokenVocab* tokens)
        : RuleGrammarXml(new RuleGrammar(name, tokens)) {}
    /// Makes a new top-level grammar in the set.
    static Ref<RuleGrammarXml> construct(const String& name, IGrammarSet* set);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens);
    static void registerClassForDeserialization() { registerReader<RuleGrammarXml>(); }

    /// Reads a document, which the URI names. An encoding that is not null overrides its own.
    static Ref<RuleGrammarXml> loadXml(IInputStream* in, const String& baseURI,
                                       const String& encoding, bool loadReferences,
                                       IGrammarSet* set, bool topLevel = true);
    static Ref<RuleGrammarXml> loadXml(const String& uri, bool loadReferences, IGrammarSet* set,
                                       bool topLevel = true);
    static Ref<RuleGrammarXml> loadObject(ObjectInputStream* in, bool loadReferences,
                                          IGrammarSet* set, bool topLevel = true);

    Ref<IRuleGrammar> copy(CFGTokenVocab* tokens, bool keep) const override;

    String toString() const override { return toString(this); }
    static String toString(const IRule* rule);
    static String toString(const IRuleGrammar* grammar);

private:
    explicit RuleGrammarXml(RuleGrammar* rules) : W3cRuleGrammar(rules) {}
};

class RuleGrammarXmlFactory {
public:
    static Ref<IRuleGrammarXml> construct(const String& name, IGrammarSet* set) {
        return RuleGrammarXml::construct(name, set);
    }
    static Ref<IRuleGrammarXml> loadXml(IInputStream* in, const String& baseURI,
                                        const String& encoding, bool loadReferences,
                                        IGrammarSet* set) {
        return RuleGrammarXml::loadXml(in, baseURI, encoding, loadReferences, set);
    }
    static Ref<IRuleGrammarXml> loadXml(const String& uri, bool loadReferences, IGrammarSet* set) {
        return RuleGrammarXml::loadXml(uri, loadReferences, set);
    }
    static Ref<IRuleGrammarXml> loadObject(ObjectInputStream* in, bool loadReferences,
                                           IGrammarSet* set) {
        return RuleGrammarXml::loadObject(in, loadReferences, set);
    }
};

class RuleGrammarXmlTools {
public:
    static String toString(const IRule* rule) { return RuleGrammarXml::toString(rule); }
    static String toString(const IRuleGrammar* grammar) {
        return RuleGrammarXml::toString(grammar);
    }
};

}  // namespace QEL
