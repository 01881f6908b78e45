#include "grammar/XmlGrammarHandler.h"

#include <cstring>
#include <string_view>

#include "base/Tokenizer.h"

namespace QEL {

namespace {

constexpr const char* kLanguage = "http://www.w3.org/XML/1998/namespace lang";
constexpr int kMaxItemRepeat = 65535;

[[noreturn]] void refuse(const String& message) { QEL_THROW(GrammarException, message); }

Ref<IRule> specialRule(const String& name) { return new RuleName(String(), name); }

String attribute(const IndexMap<int, String, String>& attributes, const char* name) {
    const int i = attributes.getIndex(name);
    return i == attributes.none ? String() : attributes.valueAt(i);
}

/// Reads a repeat count. False for numbers that no rule can hold.
bool readCount(const String& text, int& value) {
    if (!*text.utf8() || !text.getInteger(value)) return false;
    const char* digits = text.utf8() + std::strspn(text.utf8(), "+-");
    digits += std::strspn(digits, "0");
    return std::strlen(digits) <= 5 && value <= kMaxItemRepeat;
}

}  // namespace

void XmlGrammarHandler::startDocument() {
    const Ref<CFGTokenVocab> tokens = checkedCast<GrammarSet>(set_.get())->getTokenVocab();
    grammar_ = new RuleGrammarXml(W3cGrammar::nameOf(*baseUrl_), tokens.get());
}

XmlGrammarHandler::XmlRuleType XmlGrammarHandler::typeOf(const String& localName) {
    static constexpr std::string_view kNames[] = {"grammar", "rule",   "ruleref", "token",
                                                  "item",    "tag",    "one-of",  "example",
                                                  "meta",    "lexicon"};
    for (std::size_t i = 0; i < std::size(kNames); ++i) {
        if (kNames[i] == localName.utf8()) return static_cast<XmlRuleType>(i);
    }
    refuse("Unkown tag '" + localName + "'");
}

void XmlGrammarHandler::startElement(const String&, const String& localName,
                                     const Attributes& attributes) {
    commitBuffer();
    const auto get = [&](const char* name) { return attribute(attributes, name); };
    Element element;
    element.type = typeOf(localName);
    element.firstItem = items_.size();
    switch (element.type) {
        case Grammar:
            startGrammar(attributes);
            break;
        case Rule:
            element.name = get("id");
            element.isPublic = get("scope") == "public";
            checkRule(element, get("scope"));
            break;
        case RuleRef:
            element.name = get("special");
            element.uri = get("uri");
            element.mediaType = get("type");
            if (!element.name.isNull() && !RuleName::isSpecial(element.name)) {
                refuse("Special rules must be either NULL, VOID or GARBAGE");
            }
            break;
        case Item:
            element.name = get("repeat");
            break;
        default:
            break;
    }
    if (elements_.size() == kMaxRuleDepth) refuse("Rule nested too deeply");
    elements_.pushBack(std::move(element));
}

void XmlGrammarHandler::startGrammar(const Attributes& attributes) {
    const String version = attribute(attributes, "version");
    if (version.isNull()) {
        refuse("Syntax error in XML grammar: missing version attribute in grammar element");
    }
    if (!(version == "1.0")) refuse("Only XML grammars version 1.0 are currently supported");
    const String language = attribute(attributes, kLanguage);
    if (!language.isNull()) grammar_->setGrammarLang(language);
    const String root = attribute(attributes, "root");
    if (root.isNull()) return;
    if (RuleName::isSpecial(root)) refuse("Illegal root rule: " + root);
    grammar_->setRootRuleName(root);
}

void XmlGrammarHandler::checkRule(const Element& rule, const String& scope) const {
    if (rule.name.isNull()) refuse("Missing rule id attribute");
    if (RuleName::isSpecial(rule.name)) refuse(rule.name + " is a reserved rule name");
    for (const char* c : {".", ":", "-"}) {
        if (std::strstr(rule.name.utf8(), c)) {
            refuse(String("Rule id attribute can't contains the character '") + c + "'");
        }
    }
    if (!scope.isNull() && !(scope == "private") && !(scope == "public")) {
        refuse("Rule scope attribute may only be either public or private");
    }
}

void XmlGrammarHandler::commitBuffer() {
    if (text_->getByteLength() == 0) return;
    const String text = String(text_).trim();
    text_->setLength(0);
    if (!*text.utf8() || elements_.empty()) return;
    Element& element = elements_.back();
    if (element.type == Token || element.type == Tag) {
        element.text = element.text + text;
    } else if (element.type == Rule || element.type == Item || element.type == OneOf) {
        addWords(text);
    }
}

/// A text in quotes is one token, with quotes inside as they are; several words are one group. A
/// phrase amid other words takes an element `token`.
void XmlGrammarHandler::addWords(const String& text) {
    if (text.startsWith("\"") && text.endsWith("\"")) {
        const std::size_t n = std::strlen(text.utf8());
        const String phrase = n < 2 ? String("") : String(text.utf8() + 1, n - 2).trim();
        if (!*phrase.utf8()) refuse("Empty rule token");
        return push(new RuleToken(phrase), 1);
    }
    const Array<String> words = Tokenizer::constructStringArray(text);
    if (words.size() == 1) return push(new RuleToken(words[0]), 1);
    push(new RuleSequence(words), 2);
}

void XmlGrammarHandler::push(const Ref<IRule>& rule, int height) {
    if (height > kMaxRuleDepth) refuse("Rule nested too deeply");
    items_.pushBack({rule, height});
}

void XmlGrammarHandler::pushTag(const String& tag, int firstItem) {
    BuiltRule before{specialRule("NULL"), 1};
    if (items_.size() > firstItem) {
        before = items_.takeBack();
    }
    push(new RuleTag(before.rule.get(), tag), before.height + 1);
}

void XmlGrammarHandler::endElement(const String&, const String& localName) {
    if (elements_.empty()) refuse("No information conserning tag '" + localName + "' on stack");
    commitBuffer();
    const Element element = elements_.takeBack();
    BuiltRule result{nullptr, 0};
    switch (element.type) {
        case Rule: {
            int height;
            if (items_.size() == element.firstItem + 1) {
                result = items_.back();
                items_.resize(element.firstItem);
            } else {
                Array<Ref<IRule>> rules = takeRules(items_, element.firstItem, height);
                result = {new RuleSequence(std::move(rules)), height + 1};
            }
            const bool isPublic = element.isPublic || grammar_->getRootRuleName() == element.name;
            grammar_->addRule(element.name, result.rule.get(), isPublic);
            break;
        }
        case RuleRef:
            items_.resize(element.firstItem);
            result = createRuleReference(element);
            break;
        case Token: {
            items_.resize(element.firstItem);
            const String text = element.text.trim();
            if (!*text.utf8()) refuse("Empty rule token");
            result = {new RuleToken(text), 1};
            break;
        }
        case Item:
            result = createItem(element);
            break;
        case OneOf: {
            int height;
            Array<Ref<IRule>> rules = takeRules(items_, element.firstItem, height);
            result = {new RuleAlternatives(std::move(rules)), height + 1};
            break;
        }
        case Tag: {
            items_.resize(element.firstItem);
            if (elements_.empty() || elements_.back().type == Grammar) return;
            return pushTag(element.text, elements_.back().firstItem);
        }
        default:
            items_.resize(element.firstItem);
            break;
    }
    if (!result.rule || elements_.empty()) return;
    push(result.rule, result.height);
    // The rule is in the grammar now, so its tree isn't needed any more.
    if (elements_.back().type == Grammar) items_.resize(elements_.back().firstItem);
}

BuiltRule XmlGrammarHandler::createItem(const Element& element) {
    BuiltRule body{specialRule("NULL"), 1};
    if (items_.size() > element.firstItem) {
        int height;
        Array<Ref<IRule>> rules = takeRules(items_, element.firstItem, height);
        body = {new RuleSequence(std::move(rules)), height + 1};
    }
    return element.name.isNull() ? body : repeat(body, element.name.trim());
}

BuiltRule XmlGrammarHandler::repeat(const BuiltRule& body, const String& count) const {
    const auto wrap = [&](int kind, int minimum = 0, int maximum = 0) -> BuiltRule {
        return {new RuleCount(body.rule.get(), kind, static_cast<unsigned short>(minimum),
                              static_cast<unsigned short>(maximum)),
                body.height + 1};
    };
    const auto refuseNumber = [&] {
        refuse("Item repeat attribute is not a number '" + count + "'");
    };
    const auto refuseNegative = [&] {
        refuse("Item repeat attribute can't be negative '" + count + "'");
    };
    int minimum;
    const char* dash = std::strchr(count.utf8(), '-');
    if (!dash) {
        if (!readCount(count, minimum)) refuseNumber();
        if (minimum < 0) refuseNegative();
        if (minimum == 0) return {specialRule("NULL"), 1};
        return wrap(IRuleCount::Times, minimum, minimum);
    }
    const String low = String(count.utf8(), static_cast<std::size_t>(dash - count.utf8())).trim();
    const String high = String(dash + 1).trim();
    if (!readCount(low, minimum)) refuseNumber();
    if (minimum < 0) refuseNegative();
    int maximum;
    if (!*high.utf8() || !high.getInteger(maximum)) {
        if (minimum < 2)
            return wrap(minimum == 0 ? IRuleCount::ZeroOrMore : IRuleCount::OnceOrMore);
        return wrap(IRuleCount::AtLeast, minimum);
    }
    if (!readCount(high, maximum)) refuseNumber();
    if (maximum < 0) refuseNegative();
    if (maximum < minimum) {
        refuse("Item maximum iteration number must be greater than its maximum iteration number");
    }
    if (minimum == 0 && maximum == 1) return wrap(IRuleCount::Optional);
    return wrap(IRuleCount::Between, minimum, maximum);
}

BuiltRule XmlGrammarHandler::createRuleReference(const Element& element) {
    if (!element.name.isNull()) return {specialRule(element.name), 1};
    if (element.uri.isNull() || element.uri == "#") refuse("Rule ref does not define an URI");
    if (element.uri.startsWith("#")) return {new RuleName(String(), element.uri.substring(1)), 1};
    const Ref<URL> base = W3cGrammar::documentOf(nullptr, grammar_->getGrammarName());
    const Ref<URL> url = W3cGrammar::documentOf(base.get(), element.uri);
    const String grammarName = W3cGrammar::nameOf(*url);
    const W3cGrammar::GrammarType type = W3cGrammar::typeOf(element.mediaType);
    if (type != W3cGrammar::TYPE_UNSPECIFIED) grammar_->setReferenceType(grammarName, type);
    return {new RuleName(grammarName, url->getFragment()), 1};
}

}  // namespace QEL
