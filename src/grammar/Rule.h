#pragma once

#include <functional>

#include "base/ObjectInputStream.h"
#include "grammar/GrammarException.h"
#include "grammar/IRule.h"

namespace QEL {

/// Readers refuse trees that are nested deeper, which would exhaust the stack of a thread.
inline constexpr int kMaxRuleDepth = 500;

/// Operations on any kind of node.
class Rule : public IRule {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/Rule", IRule)

public:
    static Array<Ref<IRule>> getChildren(const IRule* rule);
    /// Not available: always throws.
    static String toMsSapiString(const IRule* rule, const String& ruleName,
                                 Array<String>& extraRules);
    /// Not available: always throws.
    static Ref<IRule> deOverSpecify(IRule* rule, const String& grammarName);

    Ref<IRule> copy_() const { return copy(); }
};

class RuleToken final : public IRuleToken {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleToken", IRuleToken)

public:
    explicit RuleToken(const String& text) : text(text) {}
    static Ref<RuleToken> construct(const String& text) { return new RuleToken(text); }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleToken>(); }

    Ref<IRule> copy() const override { return new RuleToken(text); }
    void write(ObjectOutputStream* out) const override;
    String getText() const override { return text; }
    void setText(const String& value) override { text = value; }

    /// The text as grammar text has it, in quotes where it needs them.
    static String escapeText(const String& text);

    String text;  ///< Without quotes and escapes.
};

class RuleName final : public IRuleName {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleName", IRuleName)

public:
    RuleName() = default;
    RuleName(const String& grammarName, const String& simpleRuleName)
        : simpleRuleName(simpleRuleName), grammarName(grammarName) {}
    /// Splits a name into its parts, as `setRuleName` does.
    explicit RuleName(const String& name) { setRuleName(name); }
    static Ref<RuleName> construct(const String& grammarName, const String& simpleRuleName) {
        return new RuleName(grammarName, simpleRuleName);
    }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleName>(); }

    Ref<IRule> copy() const override { return new RuleName(grammarName, simpleRuleName); }
    void write(ObjectOutputStream* out) const override;
    String getSimpleRuleName() const override { return simpleRuleName; }
    String getGrammarName() const override { return grammarName; }
    void setSimpleRuleName(const String& name) override { simpleRuleName = name; }
    void setGrammarName(const String& name) override { grammarName = name; }
    String getRuleName() const override;

    /// Takes "rule", "grammar.rule" or "package.grammar.rule", with or without "<" and ">".
    void setRuleName(const String& name);
    void setRuleName(const String& packageName, const String& simpleGrammarName,
                     const String& simpleRuleName);
    /// The part of the grammar name before its last dot, or null.
    String getPackageName() const;
    String getSimpleGrammarName() const { return getSimpleGrammarName(grammarName); }
    /// The rule name without the package.
    String getQualifiedRuleName() const {
        return getQualifiedRuleName(grammarName, simpleRuleName);
    }

    static String getSimpleGrammarName(const String& grammarName);
    static String getQualifiedRuleName(const String& grammarName, const String& simpleRuleName);
    static bool isRuleNamePart(unsigned short c);
    static bool isPackageNamePart(unsigned short c);
    /// Whether a grammar may write the name, or import it as "grammar.*".
    static bool isLegalRuleName(const String& name);
    /// Whether the name is "NULL", "VOID" or "GARBAGE", which no grammar defines.
    static bool isSpecial(const String& name) {
        return name == "NULL" || name == "VOID" || name == "GARBAGE";
    }

    String simpleRuleName;
    String grammarName;  ///< Null when the name is not qualified.
};

class RuleSequence final : public IRuleSequence {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleSequence", IRuleSequence)

public:
    RuleSequence() = default;
    explicit RuleSequence(Array<Ref<IRule>> rules) : rules(std::move(rules)) {}
    explicit RuleSequence(const Array<String>& tokens);
    static Ref<RuleSequence> construct(const Array<Ref<IRule>>& rules) {
        return new RuleSequence(rules);
    }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleSequence>(); }

    Ref<IRule> copy() const override;
    void write(ObjectOutputStream* out) const override;
    Array<Ref<IRule>> getRules() const override { return rules; }
    void setRules(const Array<Ref<IRule>>& value) override { rules = value; }

    void setRule(int index, IRule* rule);
    void insert(IRule* rule, int index);
    void append(IRule* rule);
    void append(const Array<Ref<IRule>>& more);

    Array<Ref<IRule>> rules;
};

class RuleAlternatives final : public IRuleAlternatives {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleAlternatives", IRuleAlternatives)

public:
    RuleAlternatives() = default;
    explicit RuleAlternatives(IRule* rule) { rules_.pushBack(rule); }
    explicit RuleAlternatives(Array<Ref<IRule>> rules) : rules_(std::move(rules)) {}
    RuleAlternatives(Array<Ref<IRule>> rules, const Array<float>& weights)
        : rules_(std::move(rules)) {
        setWeights(weights);
    }
    static Ref<RuleAlternatives> construct(const Array<Ref<IRule>>& rules) {
        return new RuleAlternatives(rules);
    }
    static Ref<RuleAlternatives> construct(const Array<Ref<IRule>>& rules,
                                           const Array<float>& weights) {
        return new RuleAlternatives(rules, weights);
    }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleAlternatives>(); }

    Ref<IRule> copy() const override;
    void write(ObjectOutputStream* out) const override;
    Array<Ref<IRule>> getRules() const override { return rules_; }
    Array<float> getWeights() const override { return weights_; }
    void setRules(const Array<Ref<IRule>>& rules) override;
    void setWeights(const Array<float>& weights) override;
    /// Adds an alternative. All weights are dropped.
    void append(IRule* rule);

    const Array<Ref<IRule>>& rules() const { return rules_; }
    const Array<float>& weights() const { return weights_; }

    // These learn weights, again and again: clear the counts, count each choice, update the
    // weights.
    void clearCounts();
    void accu(unsigned short index);
    /// Computes the weights anew. The present ones count as much as `mass` choices.
    void update(unsigned int mass);

    unsigned short alternativeIndex = 0;  ///< In a parse, the alternative that was taken.

private:
    Array<Ref<IRule>> rules_;
    Array<float> weights_;
    Array<unsigned int> counts_;
};

class RuleCount final : public IRuleCount {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleCount", IRuleCount)

public:
    RuleCount(IRule* rule, int count, unsigned short minimum = 0, unsigned short maximum = 0);
    static Ref<RuleCount> construct(IRule* rule, int count) { return new RuleCount(rule, count); }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleCount>(); }

    Ref<IRule> copy() const override;
    void write(ObjectOutputStream* out) const override;
    void setCount(int value) override;
    int getCount() const override { return count; }
    unsigned short getMinIterations() const override { return minimum; }
    void setMinIterations(unsigned short n) override { minimum = n; }
    unsigned short getMaxIterations() const override { return maximum; }
    void setMaxIterations(unsigned short n) override { maximum = n; }
    Ref<IRule> getRule() const override { return rule; }
    void setRule(IRule* value) override { rule = value; }

    Ref<IRule> rule;
    int count;  ///< One of `Kind`.
    unsigned short minimum;
    unsigned short maximum;
};

class RuleTag final : public IRuleTag {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleTag", IRuleTag)

public:
    RuleTag(IRule* rule, const String& tag) : rule(rule) { setTag(tag); }
    static Ref<RuleTag> construct(IRule* rule, const String& tag) { return new RuleTag(rule, tag); }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleTag>(); }

    Ref<IRule> copy() const override;
    void write(ObjectOutputStream* out) const override;
    Ref<IRule> getRule() const override { return rule; }
    String getTag() const override { return tag; }
    void setRule(IRule* value) override { rule = value; }
    /// Null becomes the empty text.
    void setTag(const String& value) override { tag = value.isNull() ? String("") : value; }

    /// The tag as it stands between braces.
    static String escapeTag(const String& tag);

    Ref<IRule> rule;
    String tag;
};

class RuleParse final : public IRuleParse {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/RuleParse", IRuleParse)

public:
    RuleParse(IRuleName* ruleName, IRule* rule) : ruleName(ruleName), rule(rule) {}
    static Ref<RuleParse> construct(IRuleName* ruleName, IRule* rule) {
        return new RuleParse(ruleName, rule);
    }
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RuleParse>(); }

    Ref<IRule> copy() const override;
    void write(ObjectOutputStream* out) const override;
    Ref<IRule> getRule() const override { return rule; }
    Ref<IRuleName> getRuleName() const override { return ruleName; }
    Array<String> getTags() const override;
    Array<String> getTokens() const override;
    void setRule(IRule* value) override { rule = value; }
    void setRuleName(IRuleName* name) override { ruleName = name; }

    Ref<IRuleName> ruleName;
    Ref<IRule> rule;
};

class RuleTokenFactory {
public:
    static Ref<IRuleToken> construct(const String& text) { return new RuleToken(text); }
};

class RuleNameFactory {
public:
    static Ref<IRuleName> construct(const String& grammarName, const String& simpleRuleName) {
        return new RuleName(grammarName, simpleRuleName);
    }
};

class RuleSequenceFactory {
public:
    static Ref<IRuleSequence> construct(const Array<Ref<IRule>>& rules) {
        return new RuleSequence(rules);
    }
};

class RuleAlternativesFactory {
public:
    static Ref<IRuleAlternatives> construct(const Array<Ref<IRule>>& rules) {
        return new RuleAlternatives(rules);
    }
    static Ref<IRuleAlternatives> construct(const Array<Ref<IRule>>& rules,
                                            const Array<float>& weights) {
        return new RuleAlternatives(rules, weights);
    }
};

class RuleCountFactory {
public:
    static Ref<IRuleCount> construct(IRule* rule, int count) { return new RuleCount(rule, count); }
};

class RuleTagFactory {
public:
    static Ref<IRuleTag> construct(IRule* rule, const String& tag) {
        return new RuleTag(rule, tag);
    }
};

/// A tree that a reader has built, and its height.
struct BuiltRule {
    Ref<IRule> rule;
    int height;
};

/// Takes the trees from `first` on out of `built`. `height` gets the greatest of their heights.
Array<Ref<IRule>> takeRules(Array<BuiltRule>& built, int first, int& height);

/// Which nodes `rewriteTokens` offers and which it refuses.
enum class ParseWalk {
    /// Offers each word. Also offers GARBAGE, which stands for a word, but leaves it in place.
    /// Leaves repeats and gaps alone.
    EveryWord,
    /// Offers only tokens. Refuses repeats and gaps.
    TokensOnly,
};

/// Walks a parse in the order of its words. Replaces each token by what `replace` returns for it.
/// Returns the parse, or what has taken its place.
Ref<IRule> rewriteTokens(const Ref<IRule>& parse, ParseWalk walk,
                         const std::function<Ref<IRule>(const Ref<IRule>&)>& replace);

/// Joins lambdas, one for each kind of node, for `visitRule`.
template <class... F>
struct RuleVisitor : F... {
    using F::operator()...;
};
template <class... F>
RuleVisitor(F...) -> RuleVisitor<F...>;

/// Calls f with the node as its own class. Kinds of nodes that f doesn't name go to its overload
/// for `const IRule&`.
template <class F>
decltype(auto) visitRule(const IRule& rule, F&& f) {
    const Class* c = rule.getClass();
    if (c == RuleToken::classInfo()) return f(static_cast<const RuleToken&>(rule));
    if (c == RuleName::classInfo()) return f(static_cast<const RuleName&>(rule));
    if (c == RuleTag::classInfo()) return f(static_cast<const RuleTag&>(rule));
    if (c == RuleSequence::classInfo()) return f(static_cast<const RuleSequence&>(rule));
    if (c == RuleAlternatives::classInfo()) return f(static_cast<const RuleAlternatives&>(rule));
    if (c == RuleCount::classInfo()) return f(static_cast<const RuleCount&>(rule));
    if (c == RuleParse::classInfo()) return f(static_cast<const RuleParse&>(rule));
    return f(rule);
}

}  // namespace QEL
