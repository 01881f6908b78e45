#include "grammar/RuleGrammarAbnf.h"

#include <cstring>

#include "base/CharSetProvider.h"
#include "base/StringBuffer.h"
#include "base/UtfPackage.h"
#include "grammar/AbnfReader.h"
#include "xml/Syntax.h"
#include "xml/URLConnection.h"

namespace QEL {

Ref<RuleGrammarAbnf> RuleGrammarAbnf::construct(const String& name, IGrammarSet* set) {
    const Ref<CFGTokenVocab> tokens = requireLoadable(set)->getTokenVocab();
    const Ref<RuleGrammarAbnf> grammar(new RuleGrammarAbnf(name, tokens.get()));
    set->putGrammar(grammar.get(), true);
    return grammar;
}

Ref<RefObject> RuleGrammarAbnf::readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens) {
    return new RuleGrammarAbnf(readRules(in, tokens).get());
}

Ref<RuleGrammarAbnf> RuleGrammarAbnf::loadAbnf(IInputStream* in, const String& uri,
                                               const String& encoding, bool loadReferences,
                                               IGrammarSet* set, bool) {
    requireLoadable(set);
    if (uri.isNull()) QEL_THROW(IllegalArgumentException, "The grammar URI must be specified");
    const Ref<URL> url(new URL(uri));
    const Ref<CharSet> charSet =
        encoding.isNull() ? nullptr : CharSetProvider::charSetForName(encoding);
    const Ref<RuleGrammarAbnf> grammar =
        AbnfReader::construct(url.get(), in, set, charSet.get())->readAbnfGrammar();
    if (grammar->textEncoding.isNull()) grammar->textEncoding = encoding;
    grammar->sourceUrl = url;
    place(grammar.get(), loadReferences, set, true);
    return grammar;
}

Ref<RuleGrammarAbnf> RuleGrammarAbnf::loadAbnf(const String& uri, bool loadReferences,
                                               IGrammarSet* set, bool topLevel) {
    requireLoadable(set);
    const Ref<URLConnection> connection = Ref<URL>(new URL(uri))->openConnection();
    const Ref<IInputStream> in = connection->getInputStream();
    return loadAbnf(in.get(), uri, connection->getContentEncoding(), loadReferences, set, topLevel);
}

Ref<RuleGrammarAbnf> RuleGrammarAbnf::loadObject(ObjectInputStream* in, bool loadReferences,
                                                 IGrammarSet* set, bool topLevel) {
    Ref<RuleGrammarAbnf> grammar;
    readNonNull<RuleGrammarAbnf, CFGTokenVocab*>(in, grammar,
                                                 requireLoadable(set)->getTokenVocab().get());
    place(grammar.get(), loadReferences, set, topLevel);
    return grammar;
}

Ref<IRuleGrammar> RuleGrammarAbnf::copy(CFGTokenVocab* tokens, bool keep) const {
    const Ref<RuleGrammarAbnf> result(new RuleGrammarAbnf(rules_->copy_(tokens, keep).get()));
    result->copyDocument(*this);
    result->baseUri = baseUri;
    result->textEncoding = textEncoding;
    return result;
}

Ref<URL> RuleGrammarAbnf::getBaseURI() const {
    if (!baseUri.isNull()) {
        // Texts write the address between "<" and ">".
        const String address = baseUri.trim();
        const std::size_t n = std::strlen(address.utf8());
        const bool isBracketed = n > 1 && address.startsWith("<") && address.endsWith(">");
        return new URL(isBracketed ? String(address.utf8() + 1, n - 2) : address);
    }
    if (sourceUrl) return sourceUrl;
    // A grammar that was read from a stream has the address of its text as its name.
    try {
        return W3cGrammar::documentOf(nullptr, rules_->name);
    } catch (const Exception&) {
        return nullptr;
    }
}

namespace {

void appendAbnf(const IRule* rule, StringBufferObj& text);

/// Whether a word can be written without quotes.
bool isPlainWord(const String& word) {
    const char* p = word.utf8();
    if (!*p || !Syntax::isLetter(UtfPackage::utf2unicode(p))) return false;
    while (*p) {
        int n;
        if (!AbnfReader::isNmtokenPart(UtfPackage::utf2unicode(p, n))) return false;
        p += n;
    }
    return true;
}

void appendToken(const String& word, StringBufferObj& text) {
    const char* quote = isPlainWord(word) ? "" : std::strchr(word.utf8(), '"') ? "'" : "\"";
    text.append(quote);
    text.append(word);
    text.append(quote);
}

/// Whether a repeat needs brackets around the rule. Without them, it would repeat only the last
/// part.
bool needsBrackets(const IRule* rule) {
    if (dynamicCast<RuleTag>(rule)) return true;
    if (const auto* count = dynamicCast<RuleCount>(rule)) {
        return count->count != IRuleCount::Optional;
    }
    const auto* sequence = dynamicCast<RuleSequence>(rule);
    if (!sequence || sequence->rules.empty()) return false;
    return sequence->rules.size() > 1 || needsBrackets(sequence->rules[0].get());
}

void appendAbnf(const RuleCount& count, StringBufferObj& text) {
    const String minimum = String::valueOf(static_cast<unsigned int>(count.minimum));
    const String maximum = String::valueOf(static_cast<unsigned int>(count.maximum));
    if (count.count == IRuleCount::Optional) {
        text.append("[");
        appendAbnf(count.rule.get(), text);
        text.append("]");
        return;
    }
    const bool isBracketed = needsBrackets(count.rule.get());
    if (isBracketed) text.append("(");
    if (count.rule) {
        appendAbnf(count.rule.get(), text);
    } else {
        text.append("$NULL");
    }
    if (isBracketed) text.append(")");
    switch (count.count) {
        case IRuleCount::OnceOrMore:
            return text.append("<1->");
        case IRuleCount::ZeroOrMore:
            return text.append("<0->");
        case IRuleCount::Times:
            return text.append("<" + minimum + ">");
        case IRuleCount::AtLeast:
            return text.append("<" + minimum + "->");
        default:
            text.append("<" + minimum + "-" + maximum + ">");
    }
}

void appendAbnf(const RuleName& name, StringBufferObj& text) {
    const String& simple = name.simpleRuleName;
    if (RuleName::isSpecial(simple) || name.grammarName.isNull()) {
        if (*simple.utf8()) text.append("$" + simple);
        return;
    }
    text.append("$<" + name.grammarName);
    if (*simple.utf8()) text.append("#" + simple);
    text.append(">");
}

void appendAbnf(const IRule* rule, StringBufferObj& text) {
    if (!rule) return;
    visitRule(*rule,
              RuleVisitor{
                  [&](const RuleToken& token) { appendToken(token.text, text); },
                  [&](const RuleName& name) { appendAbnf(name, text); },
                  [&](const RuleTag& tag) {
                      text.append("(");
                      appendAbnf(tag.rule.get(), text);
                      text.append("){");
                      text.append(tag.tag);
                      text.append("}");
                  },
                  [&](const RuleSequence& sequence) {
                      if (sequence.rules.empty()) text.append("$NULL");
                      for (int i = 0; i < sequence.rules.size(); ++i) {
                          if (i) text.append(" ");
                          appendAbnf(sequence.rules[i].get(), text);
                      }
                  },
                  [&](const RuleAlternatives& alternatives) {
                      if (alternatives.rules().empty()) return text.append("$VOID");
                      for (int i = 0; i < alternatives.rules().size(); ++i) {
                          text.append(i ? " | " : "(");
                          if (!alternatives.weights().empty()) {
                              text.append("/" + String::valueOf(alternatives.weights()[i]) + "/ ");
                          }
                          appendAbnf(alternatives.rules()[i].get(), text);
                      }
                      text.append(")");
                  },
                  [&](const RuleCount& count) { appendAbnf(count, text); },
                  [&](const RuleParse& parse) {
                      text.append("(");
                      if (parse.ruleName) {
                          appendAbnf(parse.ruleName.get(), text);
                      } else {
                          text.append("$");
                      }
                      text.append(" = ");
                      appendAbnf(parse.rule.get(), text);
                      text.append(")");
                  },
                  [](const IRule&) { QEL_THROW(IllegalArgumentException, "Illegal rule object."); },
              });
}

}  // namespace

String RuleGrammarAbnf::toString(const IRule* rule) {
    if (!rule) return {};
    StringBuffer text(128);
    appendAbnf(rule, *text);
    return text;
}

String RuleGrammarAbnf::toString(const IRuleGrammar* grammar) {
    StringBuffer text(256);
    const auto declare = [&](const char* keyword, const String& value) {
        if (*value.utf8()) text->append(keyword + value + ";\n");
    };
    declare("language ", grammar->getGrammarLang());
    declare("tag-format ", grammar->getTagFormat());
    if (const auto* abnf = dynamicCast<IRuleGrammarAbnf>(grammar)) {
        declare("root $", abnf->getRootRuleName());
    }
    for (const String& name : grammar->listRuleNames()) {
        if (grammar->isRulePublic(name)) text->append("public ");
        text->append("$" + name + " = ");
        appendAbnf(grammar->getRule(name).get(), *text);
        text->append(";\n");
    }
    return text;
}

}  // namespace QEL
