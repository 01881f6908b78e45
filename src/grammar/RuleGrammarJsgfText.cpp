#include <cstring>

#include "base/StringBuffer.h"
#include "base/Tokenizer.h"
#include "grammar/RuleGrammarJsgf.h"

namespace QEL {

namespace {

void appendJsgf(const IRule* rule, StringBufferObj& text);

void appendJsgf(const Ref<IRule>& rule, StringBufferObj& text) { appendJsgf(rule.get(), text); }

void appendCopies(const char* open, const Ref<IRule>& rule, const char* close, int n,
                  StringBufferObj& text) {
    for (int i = 0; i < n; ++i) {
        text.append(open);
        appendJsgf(rule, text);
        text.append(close);
    }
}

void appendWeight(const RuleAlternatives& rule, int i, StringBufferObj& text) {
    if (rule.weights().empty()) return;
    text.append("/");
    text.append(String::valueOf(rule.weights()[i]));
    text.append("/ ");
}

void appendAlternative(const RuleAlternatives& rule, int i, StringBufferObj& text) {
    appendWeight(rule, i, text);
    const bool isNested = dynamicCast<RuleAlternatives>(rule.rules()[i]) != nullptr;
    appendCopies(isNested ? "( " : "", rule.rules()[i], isNested ? " )" : "", 1, text);
}

/// JSGF has no counted repeats: they are written out.
void appendJsgf(const RuleCount& count, StringBufferObj& text) {
    const int minimum = count.minimum;
    const int maximum =
        count.count == IRuleCount::Between ? std::max<int>(minimum, count.maximum) : minimum;
    if (count.count == IRuleCount::Optional) return appendCopies("[", count.rule, "]", 1, text);
    if (count.count == IRuleCount::Times || count.count == IRuleCount::Between) {
        if (maximum == 0) return text.append("<NULL>");
        if (minimum == 0) return appendCopies("[", count.rule, "]", maximum, text);
    }
    const bool isPlain = dynamicCast<RuleToken>(count.rule) || dynamicCast<RuleName>(count.rule);
    appendCopies(isPlain ? "" : "(", count.rule, isPlain ? "" : ")", 1, text);
    switch (count.count) {
        case IRuleCount::ZeroOrMore:
            text.append("*");
            break;
        case IRuleCount::OnceOrMore:
            text.append("+");
            break;
        case IRuleCount::AtLeast:
            text.append("*");
            appendCopies("(", count.rule, ")", minimum, text);
            break;
        default:
            appendCopies("(", count.rule, ")", minimum - 1, text);
            appendCopies("[", count.rule, "]", maximum - minimum, text);
    }
}

void appendJsgf(const IRule* rule, StringBufferObj& text) {
    if (!rule) return;
    visitRule(*rule,
              RuleVisitor{
                  [&](const RuleToken& token) { text.append(RuleToken::escapeText(token.text)); },
                  [&](const RuleName& name) {
                      text.append("<");
                      text.append(name.getRuleName());
                      text.append(">");
                  },
                  [&](const RuleTag& tag) {
                      appendCopies("(", tag.rule, ")", 1, text);
                      text.append(" {");
                      text.append(RuleTag::escapeTag(tag.tag));
                      text.append("}");
                  },
                  [&](const RuleSequence& sequence) {
                      if (sequence.rules.empty()) text.append("<NULL>");
                      for (int i = 0; i < sequence.rules.size(); ++i) {
                          const Ref<IRule>& child = sequence.rules[i];
                          const bool isNested = dynamicCast<RuleSequence>(child) ||
                                                dynamicCast<RuleAlternatives>(child);
                          if (i) text.append(" ");
                          appendCopies(isNested ? "( " : "", child, isNested ? " )" : "", 1, text);
                      }
                  },
                  [&](const RuleAlternatives& alternatives) {
                      if (alternatives.rules().empty()) text.append("<VOID>");
                      for (int i = 0; i < alternatives.rules().size(); ++i) {
                          if (i) text.append(" | ");
                          appendAlternative(alternatives, i, text);
                      }
                  },
                  [&](const RuleCount& count) { appendJsgf(count, text); },
                  [&](const RuleParse& parse) {
                      text.append("(");
                      if (parse.ruleName) {
                          appendJsgf(parse.ruleName.get(), text);
                      } else {
                          text.append("<\?\?\?>");
                      }
                      text.append(" = ");
                      appendJsgf(parse.rule, text);
                      text.append(")");
                  },
                  [](const IRule&) { QEL_THROW(IllegalArgumentException, "Illegal rule object."); },
              });
}

/// Appends each line that is not empty, with something before and after it.
void appendLines(const String& doc, const char* prefix, StringBufferObj& text) {
    for (const char* p = doc.utf8(); *p;) {
        const std::size_t n = std::strcspn(p, "\n");
        if (n) {
            text.append(prefix);
            text.append(p, static_cast<int>(n));
            text.append("\n");
        }
        p += n + (p[n] == '\n');
    }
}

void appendRuleHead(const String& name, bool isPublic, StringBufferObj& text) {
    if (isPublic) text.append("public ");
    text.append("<");
    text.append(name);
    text.append("> = ");
}

}  // namespace

String RuleGrammarJsgf::toString(const IRule* rule) {
    if (!rule) return {};
    StringBuffer text(128);
    appendJsgf(rule, *text);
    return text;
}

String RuleGrammarJsgf::toString(const IRuleGrammar* grammar) {
    StringBuffer text(256);
    text->append("grammar ");
    text->append(grammar->getGrammarName());
    text->append(";\n");
    for (const String& name : grammar->listRuleNames()) {
        appendRuleHead(name, grammar->isRulePublic(name), *text);
        appendJsgf(grammar->getRule(name), *text);
        text->append(";\n");
    }
    return text;
}

String RuleGrammarJsgf::toString() const { return toText(false); }

String RuleGrammarJsgf::toFormatedString() const { return toText(true); }

String RuleGrammarJsgf::toText(bool oneAlternativeALine) const {
    StringBuffer text(256);
    const auto appendDoc = [&](const StringMap& docs, const String& name) {
        const unsigned int i = docs.getIndex(name);
        if (i != StringMap::none) text->append(toDocString(docs.valueAt(i)));
    };
    if (!docComment_.isNull()) text->append(toDocString(docComment_));
    text->append("grammar ");
    text->append(rules_->name);
    text->append(";\n");
    imports_.forEach([&](unsigned int i) {
        appendDoc(importDocComments_, imports_.keyAt(i));
        text->append("import <");
        text->append(imports_.keyAt(i));
        text->append(">\n");
    });
    if (imports_.getSize()) text->append("\n");
    rules_->rules.forEach([&](unsigned int k) {
        const String& name = rules_->rules.keyAt(k);
        appendDoc(ruleDocComments_, name);
        appendRuleHead(name, rules_->rules.valueAt(k)->isPublic, *text);
        const Ref<IRule> rule = rules_->getRule(name);
        const auto* alternatives = dynamicCast<RuleAlternatives>(rule);
        if (oneAlternativeALine && alternatives && !alternatives->rules().empty()) {
            for (int i = 0; i < alternatives->rules().size(); ++i) {
                text->append(i ? "\n            | " : "\n              ");
                appendAlternative(*alternatives, i, *text);
            }
        } else {
            appendJsgf(rule, *text);
        }
        text->append(";\n");
    });
    return text;
}

String RuleGrammarJsgf::toDocString(const String& doc) const {
    StringBuffer text(128);
    text->append("/**\n");
    appendLines(doc, " * ", *text);
    text->append(" */\n");
    return text;
}

String RuleGrammarJsgf::toMsSapiDocString(const String& doc) {
    StringBuffer text(128);
    text->append("\n");
    appendLines(doc, "// ", *text);
    text->append("\n");
    return text;
}

String RuleGrammarJsgf::toMsSapiString(int) const {
    Array<String> extraRules;
    for (const String& name : listRuleNames()) {
        Rule::toMsSapiString(rules_->getRule(name).get(), name, extraRules);
    }
    QEL_THROW(NotImplementedException, "Import resolution in toMsSapiString not implemented");
}

String RuleGrammarJsgf::simplifyRuleName(const String& name) const {
    const Ref<RuleName> parsed(new RuleName(name));
    const String& grammarName = parsed->grammarName;
    const bool isLocal =
        grammarName.isNull() || grammarName == rules_->name || grammarName == simpleName_;
    return isLocal ? parsed->simpleRuleName : name;
}

}  // namespace QEL
