#pragma once

#include "grammar/W3cGrammar.h"

namespace QEL {

/// A grammar from W3C ABNF text.
class RuleGrammarAbnf : public W3cRuleGrammar<IRuleGrammarAbnf> {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleGrammarAbnf", IRuleGrammarAbnf)

public:
    RuleGrammarAbnf(const String& name, CFGTokenVocab* tokens)
        : RuleGrammarAbnf(new RuleGrammar(name, tokens)) {}
    /// Makes a new top-level grammar in the set.
    static Ref<RuleGrammarAbnf> construct(const String& name, IGrammarSet* set);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens);
    static void registerClassForDeserialization() { registerReader<RuleGrammarAbnf>(); }

    /// Reads a text, which the URI names. The encoding may be null when the text has a header. The
    /// grammar is always top-level.
    static Ref<RuleGrammarAbnf> loadAbnf(IInputStream* in, const String& uri,
                                         const String& encoding, bool loadReferences,
                                         IGrammarSet* set, bool topLevel = true);
    static Ref<RuleGrammarAbnf> loadAbnf(const String& uri, bool loadReferences, IGrammarSet* set,
                                         bool topLevel = true);
    static Ref<RuleGrammarAbnf> loadObject(ObjectInputStream* in, bool loadReferences,
                                           IGrammarSet* set, bool topLevel = true);

    Ref<IRuleGrammar> copy(CFGTokenVocab* tokens, bool keep) const override;
    Ref<URL> getBaseURI() const override;

    String toString() const override { return toString(this); }
    static String toString(const IRule* rule);
    static String toString(const IRuleGrammar* grammar);

    String baseUri;       ///< As the text declares it, or null.
    String textEncoding;  ///< The encoding of the text, or null.

private:
    explicit RuleGrammarAbnf(RuleGrammar* rules) : W3cRuleGrammar(rules) {}
};

class RuleGrammarAbnfFactory {
public:
    static Ref<IRuleGrammarAbnf> construct(const String& name, IGrammarSet* set) {
        return RuleGrammarAbnf::construct(name, set);
    }
    static Ref<IRuleGrammarAbnf> loadAbnf(IInputStream* in, const String& uri,
                                          const String& encoding, bool loadReferences,
                                          IGrammarSet* set) {
        return RuleGrammarAbnf::loadAbnf(in, uri, encoding, loadReferences, set);
    }
    static Ref<IRuleGrammarAbnf> loadAbnf(const String& uri, bool loadReferences,
                                          IGrammarSet* set) {
        return RuleGrammarAbnf::loadAbnf(uri, loadReferences, set);
    }
    static Ref<IRuleGrammarAbnf> loadObject(ObjectInputStream* in, bool loadReferences,
                                            IGrammarSet* set) {
        return RuleGrammarAbnf::loadObject(in, loadReferences, set);
    }
};

class RuleGrammarAbnfTools {
public:
    static String toString(const IRule* rule) { return RuleGrammarAbnf::toString(rule); }
    static String toString(const IRuleGrammar* grammar) {
        return RuleGrammarAbnf::toString(grammar);
    }
};

}  // namespace QEL
