#include "grammar/RuleGrammarXml.h"

#include <cstring>

#include "base/CharSetProvider.h"
#include "base/MemoryInputStream.h"
#include "base/StreamTools.h"
#include "base/StringBuffer.h"
#include "grammar/GrammarEncoding.h"
#include "grammar/Rule.h"
#include "grammar/XmlGrammarHandler.h"
#include "xml/SAXParserFactory.h"
#include "xml/URLConnection.h"

namespace QEL {

namespace {

constexpr const char* kHead =
    "<!DOCTYPE grammar PUBLIC \"-//W3C//DTD GRAMMAR 1.0//EN\" "
    "\"http://www.w3.org/TR/speech-grammar/grammar.dtd\">\n"
    "<grammar xmlns=\"http://www.w3.org/2001/06/grammar\" "
    "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
    "xsi:schemaLocation=\"http://www.w3.org/2001/06/grammar "
    "http://www.w3.org/TR/speech-grammar/grammar.xsd\"";

void appendXml(const IRule* rule, StringBufferObj& text);

void appendXml(const RuleName& name, StringBufferObj& text) {
    const String simple = name.simpleRuleName.toXml();
    text.append("<ruleref");
    if (RuleName::isSpecial(simple)) {
        text.append(" special=\"" + simple + "\"");
    } else if (!name.grammarName.isNull()) {
        text.append(" uri=\"" + name.grammarName.toXml());
        if (*simple.utf8()) text.append("#" + simple);
        text.append("\"");
    } else if (*simple.utf8()) {
        text.append(" uri=\"#" + simple + "\"");
    }
    text.append("/>");
}

void appendXml(const RuleCount& count, StringBufferObj& text) {
    const String minimum = String::valueOf(static_cast<unsigned int>(count.minimum));
    const String maximum = String::valueOf(static_cast<unsigned int>(count.maximum));
    const String repeats[] = {"0-1", "1-", "0-", minimum, minimum + "-", minimum + "-" + maximum};
    text.append("<item repeat=\"" + repeats[count.count - IRuleCount::Optional] + "\">");
    appendXml(count.rule.get(), text);
    text.append("</item>");
}

void appendXml(const IRule* rule, StringBufferObj& text) {
    if (!rule) return;
    visitRule(*rule,
              RuleVisitor{
                  [&](const RuleToken& token) {
                      text.append("<token>" + token.text.toXml() + "</token>");
                  },
                  [&](const RuleName& name) { appendXml(name, text); },
                  [&](const RuleTag& tag) {
                      appendXml(tag.rule.get(), text);
                      text.append("<tag>" + tag.tag.toXml() + "</tag>");
                  },
                  [&](const RuleSequence& sequence) {
                      if (sequence.rules.empty()) text.append("<ruleref special=\"NULL\"/>");
                      for (const Ref<IRule>& child : sequence.rules) appendXml(child.get(), text);
                  },
                  [&](const RuleAlternatives& alternatives) {
                      if (alternatives.rules().empty()) {
                          return text.append("<ruleref special=\"VOID\"/>");
                      }
                      text.append("\n<one-of>\n");
                      for (int i = 0; i < alternatives.rules().size(); ++i) {
                          text.append("<item");
                          if (!alternatives.weights().empty()) {
                              text.append(" weigth=\"" +
                                          String::valueOf(alternatives.weights()[i]) + "\"");
                          }
                          text.append(">");
                          appendXml(alternatives.rules()[i].get(), text);
                          text.append("</item>\n");
                      }
                      text.append("</one-of>\n");
                  },
                  [&](const RuleCount& count) { appendXml(count, text); },
                  [&](const RuleParse& parse) {
                      text.append("<ruleparse");
                      if (parse.ruleName) {
                          text.append(" rulename=\"");
                          appendXml(parse.ruleName.get(), text);
                          text.append("\"");
                      }
                      text.append(">\n");
                      appendXml(parse.rule.get(), text);
                      text.append("</ruleparse>\n");
                  },
                  [](const IRule&) { QEL_THROW(IllegalArgumentException, "Illegal rule object."); },
              });
}

/// Reads a document and converts its text, since the parser supports only a few encodings.
void parseFile(IInputStream* in, XmlGrammarHandler* handler) {
    const Array<char> bytes = StreamTools::readData(in, 0);
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    const GrammarEncoding encoding = GrammarEncoding::of(bytes, utf8);
    Array<char> text;
    const char* begin = bytes.begin() + encoding.markSize;
    const char* end = bytes.end();
    if (encoding.charSet != utf8) {
        const Ref<IReader> reader = encoding.open(bytes);
        StringBuffer letters;
        for (int c; (c = reader->read()) >= 0;) letters->utfAppend_(static_cast<unsigned short>(c));
        text = String(letters).toCharSet(utf8.get());
        begin = text.data();
        end = begin + std::strlen(begin);
    }
    SAXParserFactory::construct()->parse(MemoryInputStream::construct(begin, end).get(), "UTF-8",
                                         handler, nullptr);
}

}  // namespace

Ref<RuleGrammarXml> RuleGrammarXml::construct(const String& name, IGrammarSet* set) {
    const Ref<CFGTokenVocab> tokens = requireLoadable(set)->getTokenVocab();
    const Ref<RuleGrammarXml> grammar(new RuleGrammarXml(name, tokens.get()));
    set->putGrammar(grammar.get(), true);
    return grammar;
}

Ref<RefObject> RuleGrammarXml::readAndConstruct(ObjectInputStream* in, CFGTokenVocab* tokens) {
    return new RuleGrammarXml(readRules(in, tokens).get());
}

Ref<RuleGrammarXml> RuleGrammarXml::loadXml(IInputStream* in, const String& baseURI,
                                            const String& encoding, bool loadReferences,
                                            IGrammarSet* set, bool topLevel) {
    requireLoadable(set);
    if (baseURI.isNull()) QEL_THROW(IllegalArgumentException, "The grammar URI must be specified");
    const Ref<URL> url(new URL(baseURI));
    const Ref<XmlGrammarHandler> handler = XmlGrammarHandler::construct(url.get(), set);
    if (encoding.isNull()) {
        parseFile(in, handler.get());
    } else {
        SAXParserFactory::construct()->parse(in, encoding, handler.get(), nullptr);
    }
    const Ref<RuleGrammarXml> grammar = handler->getRuleGrammar();
    grammar->sourceUrl = url;
    place(grammar.get(), loadReferences, set, topLevel);
    return grammar;
}

Ref<RuleGrammarXml> RuleGrammarXml::loadXml(const String& uri, bool loadReferences,
                                            IGrammarSet* set, bool topLevel) {
    requireLoadable(set);
    const Ref<URLConnection> connection = Ref<URL>(new URL(uri))->openConnection();
    const Ref<IInputStream> in = connection->getInputStream();
    return loadXml(in.get(), uri, connection->getContentEncoding(), loadReferences, set, topLevel);
}

Ref<RuleGrammarXml> RuleGrammarXml::loadObject(ObjectInputStream* in, bool loadReferences,
                                               IGrammarSet* set, bool topLevel) {
    Ref<RuleGrammarXml> grammar;
    readNonNull<RuleGrammarXml, CFGTokenVocab*>(in, grammar,
                                                requireLoadable(set)->getTokenVocab().get());
    place(grammar.get(), loadReferences, set, topLevel);
    return grammar;
}

Ref<IRuleGrammar> RuleGrammarXml::copy(CFGTokenVocab* tokens, bool keep) const {
    const Ref<RuleGrammarXml> result(new RuleGrammarXml(rules_->copy_(tokens, keep).get()));
    result->copyDocument(*this);
    return result;
}

String RuleGrammarXml::toString(const IRule* rule) {
    StringBuffer text(128);
    appendXml(rule, *text);
    return text;
}

String RuleGrammarXml::toString(const IRuleGrammar* grammar) {
    StringBuffer text(512);
    const auto attribute = [&](const char* name, const String& value) {
        if (*value.utf8()) text->append(name + value.toXml() + "\"");
    };
    text->append(kHead);
    attribute(" xml:lang=\"", grammar->getGrammarLang());
    attribute(" tag-format=\"", grammar->getTagFormat());
    text->append(" version=\"1.0\"");
    if (const auto* xml = dynamicCast<RuleGrammarXml>(grammar)) {
        attribute(" root=\"", xml->getRootRuleName());
    }
    text->append(">\n");
    for (const String& name : grammar->listRuleNames()) {
        text->append("<rule id=\"" + name.toXml());
        text->append(grammar->isRulePublic(name) ? "\" scope=\"public\">" : "\">");
        appendXml(grammar->getRule(name).get(), *text);
        text->append("</rule>\n");
    }
    text->append("</grammar>\n");
    return text;
}

}  // namespace QEL
