#include <cstring>

#include "base/StringBuffer.h"
#include "grammar/GrammarSet.h"
#include "grammar/Rule.h"
#include "util/Properties.h"

namespace QEL {

namespace {

/// References multiply, so a short grammar can ask for an expression without end.
constexpr int kMaxRegexpLength = 1 << 24;

bool isNothing(const String& ruleName) { return ruleName == "VOID" || ruleName == "NULL"; }

}  // namespace

/// Looks at the trees of rules and follows their references. Remembers the rules that it has met,
/// since many references may lead to one.
class GrammarSet::Analysis {
public:
    struct Node {
        Ref<IRule> rule;
        Ref<IRuleGrammar> grammar;
    };

    explicit Analysis(GrammarSet& set) : set_(set), mark_(set) {}

    /// Checks the name, compiles the set and returns the rule's tree.
    Node begin(const IRuleName* name);
    bool epsilon(const Node& node);
    /// The tokens with which phrases of the rule begin, or end with `atEnd`.
    Array<String> edge(const Node& start, bool atEnd);
    String regexp(const Node& start, Properties* substitutions, Properties* groups);

private:
    enum Answer { Unknown, InProgress, No, Yes };
    struct Rule {
        Node node;
        Answer epsilon = Unknown;
    };

    unsigned int follow(const RuleName& name, IRuleGrammar* grammar);
    Answer test(const IRule* rule, IRuleGrammar* grammar);
    Answer testAll(const Array<Ref<IRule>>& rules, IRuleGrammar* grammar, Answer until);

    GrammarSet& set_;
    const CompilationMark mark_;
    IndexMap<unsigned int, String, Rule> rules_;
    unsigned int missing_ = 0;  ///< The rule without which the answer isn't known.
};

GrammarSet::Analysis::Node GrammarSet::Analysis::begin(const IRuleName* name) {
    const Ref<IRuleGrammar> grammar = set_.find(name->getGrammarName()).grammar;
    const String simpleName = name->getSimpleRuleName();
    const Ref<IRule> rule = grammar->getRule(simpleName);
    if (!rule) {
        QEL_THROW(NoSuchElementException, "GrammarSet doesn't contain rule: " + simpleName);
    }
    struct Enabler {
        IRuleGrammar* grammar;
        const String& name;
        const bool enable;
        Enabler(IRuleGrammar* grammar, const String& name)
            : grammar(grammar), name(name), enable(!grammar->isEnabled(name)) {
            if (enable) grammar->setEnabled(name, true);
        }
        ~Enabler() {
            if (enable) grammar->setEnabled(name, false);
        }
    } const enabler(grammar.get(), simpleName);
    const String error = set_.checkDefinition();
    if (!(error == "")) QEL_THROW(IllegalStateException, error);
    if (set_.isRecursive()) QEL_THROW(IllegalStateException, "GrammarSet is right recursive");
    return {rule, grammar};
}

unsigned int GrammarSet::Analysis::follow(const RuleName& name, IRuleGrammar* grammar) {
    const Ref<IRuleName> resolved = grammar->resolve(&name, &set_);
    const String fullName = resolved ? resolved->getRuleName() : String();
    const unsigned int known = rules_.getIndex(fullName);
    if (known != rules_.none) return known;
    const Ref<IRuleGrammar> target =
        resolved ? set_.getGrammar(resolved->getGrammarName()) : nullptr;
    const Ref<IRule> rule = target ? target->getRule(resolved->getSimpleRuleName()) : nullptr;
    if (!rule) QEL_THROW(IllegalStateException, "Unresolvable reference: " + name.getRuleName());
    return rules_.put(fullName, {{rule, target}});
}

GrammarSet::Analysis::Answer GrammarSet::Analysis::testAll(const Array<Ref<IRule>>& rules,
                                                           IRuleGrammar* grammar, Answer until) {
    for (const Ref<IRule>& rule : rules) {
        const Answer answer = test(rule.get(), grammar);
        if (answer == Unknown || answer == until) return answer;
    }
    return until == Yes ? No : Yes;
}

GrammarSet::Analysis::Answer GrammarSet::Analysis::test(const IRule* rule, IRuleGrammar* grammar) {
    if (!rule) return No;
    return visitRule(
        *rule, RuleVisitor{
                   [&](const RuleTag& tag) { return test(tag.rule.get(), grammar); },
                   [&](const RuleSequence& s) { return testAll(s.rules, grammar, No); },
                   [&](const RuleAlternatives& a) { return testAll(a.rules(), grammar, Yes); },
                   [&](const RuleName& name) {
                       if (isNothing(name.getRuleName())) return Yes;
                       missing_ = follow(name, grammar);
                       const Answer answer = rules_.valueAt(missing_).epsilon;
                       return answer == InProgress ? Unknown : answer;
                   },
                   [&](const RuleCount& count) {
                       const int kind = count.count;
                       if (kind == IRuleCount::Optional || kind == IRuleCount::ZeroOrMore ||
                           (kind != IRuleCount::OnceOrMore && count.minimum == 0)) {
                           return Yes;
                       }
                       return test(count.rule.get(), grammar);
                   },
                   [](const IRule&) { return No; },
               });
}

bool GrammarSet::Analysis::epsilon(const Node& node) {
    // Rules may refer to each other in long chains, so the open ones stand on a stack of their own.
    Array<unsigned int> open;
    for (;;) {
        const Node at = open.empty() ? node : rules_.valueAt(open.back()).node;
        const Answer answer = test(at.rule.get(), at.grammar.get());
        if (answer == Unknown) {
            Answer& missing = rules_.valueAt(missing_).epsilon;
            if (missing == InProgress) {
                QEL_THROW(IllegalStateException, "GrammarSet is right recursive");
            }
            missing = InProgress;
            open.pushBack(missing_);
        } else if (open.empty()) {
            return answer == Yes;
        } else {
            rules_.valueAt(open.takeBack()).epsilon = answer;
        }
    }
}

Array<String> GrammarSet::Analysis::edge(const Node& start, bool atEnd) {
    IndexSet<unsigned int, String> tokens;
    IndexSet<unsigned int, unsigned int> followed;
    Array<Node> stack{start};
    while (!stack.empty()) {
        const Node node = stack.takeBack();
        if (!node.rule) continue;
        const auto push = [&](const Ref<IRule>& rule) { stack.pushBack({rule, node.grammar}); };
        visitRule(*node.rule, RuleVisitor{
                                  [&](const RuleSequence& sequence) {
                                      const int n = sequence.rules.size();
                                      for (int i = 0; i < n; ++i) {
                                          const Ref<IRule>& rule =
                                              sequence.rules[atEnd ? n - 1 - i : i];
                                          push(rule);
                                          if (!epsilon({rule, node.grammar})) break;
                                      }
                                  },
                                  [&](const RuleTag& tag) { push(tag.rule); },
                                  [&](const RuleAlternatives& alternatives) {
                                      for (const Ref<IRule>& rule : alternatives.rules())
                                          push(rule);
                                  },
                                  [&](const RuleToken& token) { tokens.put(token.text); },
                                  [&](const RuleName& name) {
                                      if (isNothing(name.getRuleName())) return;
                                      const unsigned int rule = follow(name, node.grammar.get());
                                      if (followed.contains(rule)) return;
                                      followed.put(rule);
                                      stack.pushBack(rules_.valueAt(rule).node);
                                  },
                                  [&](const RuleCount& count) { push(count.rule); },
                                  [](const IRule&) {},
                              });
    }
    return tokens.getKeys();
}

String GrammarSet::Analysis::regexp(const Node& start, Properties* substitutions,
                                    Properties* groups) {
    enum Kind { Expand, CloseGroup, CloseOptional, CloseOnceOrMore, CloseZeroOrMore, Separator };
    static constexpr const char* kTexts[] = {"", ")", ")?)", ")+)", ")*)", "|"};
    struct StackItemRegex {
        Node node;
        Kind kind = Expand;
    };
    StringBuffer text(64);
    int groupCount = 0;
    Array<StackItemRegex> stack;
    stack.pushBack({start});
    const auto substituted = [&](const String& name) {
        if (!substitutions || !substitutions->hasString(name)) return false;
        text->append(substitutions->getString(name));
        return true;
    };
    while (!stack.empty()) {
        const StackItemRegex item = stack.takeBack();
        text->append(kTexts[item.kind]);
        if (text->getByteLength() > kMaxRegexpLength) {
            QEL_THROW(IllegalStateException, "Regular expression too long.");
        }
        if (item.kind != Expand || !item.node.rule) continue;
        const auto open = [&](Kind close = CloseGroup) {
            stack.pushBack({{}, close});
            text->append("(");
            ++groupCount;
        };
        const auto push = [&](const Ref<IRule>& rule) {
            stack.pushBack({{rule, item.node.grammar}});
        };
        visitRule(
            *item.node.rule,
            RuleVisitor{
                [&](const RuleSequence& sequence) {
                    open();
                    for (int i = sequence.rules.size(); i > 0; --i) push(sequence.rules[i - 1]);
                },
                [&](const RuleTag& tag) {
                    open();
                    push(tag.rule);
                },
                [&](const RuleAlternatives& alternatives) {
                    open();
                    for (int i = alternatives.rules().size(); i > 0; --i) {
                        push(alternatives.rules()[i - 1]);
                        if (i > 1) stack.pushBack({{}, Separator});
                    }
                },
                [&](const RuleToken& token) {
                    if (substituted(token.text)) return;
                    text->append("(");
                    for (const char* p = token.text.utf8(); *p; ++p) {
                        if (std::strchr("!$()*+,-.:<>?[]^{|}", *p)) text->append("\\");
                        text->append(p, 1);
                    }
                    text->append(" )");
                    ++groupCount;
                },
                [&](const RuleName& name) {
                    const String ruleName = name.getRuleName();
                    if (ruleName == "NULL") {
                        text->append("()");
                        ++groupCount;
                        return;
                    }
                    if (ruleName == "VOID") {
                        QEL_THROW(IllegalStateException,
                                  "VOID-rule not permitted when compiling regular expressions.");
                    }
                    const unsigned int rule = follow(name, item.node.grammar.get());
                    const String fullName = rules_.keyAt(rule);
                    if (!substituted(fullName)) {
                        open();
                        stack.pushBack({rules_.valueAt(rule).node});
                    }
                    if (groups && groups->isDefined(fullName)) {
                        groups->setProperty(fullName, groupCount);
                    }
                },
                [&](const RuleCount& count) {
                    Kind close;
                    if (count.count == IRuleCount::Optional) {
                        close = CloseOptional;
                    } else if (count.count == IRuleCount::ZeroOrMore) {
                        close = CloseZeroOrMore;
                    } else if (count.count == IRuleCount::OnceOrMore) {
                        close = CloseOnceOrMore;
                    } else {
                        QEL_THROW(IllegalStateException,
                                  "Illegal IRuleCount variant when compiling regular expressions.");
                    }
                    text->append("(");
                    ++groupCount;
                    open(close);
                    push(count.rule);
                },
                [](const IRule&) {},
            });
    }
    return text;
}

bool GrammarSet::epsilon(IRuleName* name) {
    if (isNothing(name->getRuleName())) return true;
    Analysis analysis(*this);
    return analysis.epsilon(analysis.begin(name));
}

Array<String> GrammarSet::first(IRuleName* name) {
    if (isNothing(name->getRuleName())) return {};
    Analysis analysis(*this);
    return analysis.edge(analysis.begin(name), false);
}

Array<String> GrammarSet::last(IRuleName* name) {
    if (isNothing(name->getRuleName())) return {};
    Analysis analysis(*this);
    return analysis.edge(analysis.begin(name), true);
}

String GrammarSet::regexp(IRuleName* name, Properties* substitutions, Properties* groups) {
    if (isNothing(name->getRuleName())) return "";
    Analysis analysis(*this);
    return analysis.regexp(analysis.begin(name), substitutions, groups);
}

void GrammarSet::enableOnly(const String& grammarName, const String& ruleName) const {
    const Ref<IRuleGrammar> grammar = find(grammarName).grammar;
    grammar->setEnabled(ruleName, true);
    // Looks at the grammars themselves, since a copied set has no entry rules before its first
    // compilation.
    grammars_.forEach([&](unsigned short g) {
        const GrammarSetElement& element = grammars_.valueAt(g);
        if (!element.topLevel) return;
        const RuleTable& rules = element.grammar->getRules();
        rules.forEach([&](unsigned int k) {
            if (!rules.valueAt(k)->enabled) return;
            if (element.grammar == grammar && rules.keyAt(k) == ruleName) return;
            element.grammar->setEnabled(String(rules.keyAt(k)), false);
        });
    });
}

String GrammarSet::toString() const {
    StringBuffer text(64);
    text->append("<GrammarSet/>\n");
    grammars_.forEach([&](unsigned short g) {
        const GrammarSetElement& element = grammars_.valueAt(g);
        text->append("<Member name=\"");
        text->append(element.grammar->getGrammarName());
        text->append(element.topLevel ? "\" isTopLevel=\"T\" />\n" : "\" isTopLevel=\"F\" />\n");
    });
    text->append("</GrammarSet>");
    return text;
}

}  // namespace QEL
