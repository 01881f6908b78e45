/*
 * Implements the nodes of rule trees: copying, saving, naming and walking them. Saving writes a
 * version and then the fields, and the matching read takes them in the same order, so both have to
 * change together. Parse results consist of the same nodes; getTags and getTokens gather their
 * texts, and rewriteTokens changes them in place. Alternatives can adapt their weights to use:
 * clearCounts starts the counting, accu counts, and update blends the counts into the weights.
 */
#include "grammar/Rule.h"

#include <cstdint>
#include <cstring>

#include "base/Log.h"
#include "base/ObjectOutputStream.h"
#include "base/StringBuffer.h"
#include "base/SyntaxTable.h"
#include "base/UtfPackage.h"

namespace QEL {

namespace {

// Shared by all kinds of nodes here, so a new number for one of them makes the saved form of the
// others unreadable, too.
constexpr int kRuleVersion = 1;

void readVersion(ObjectInputStream* in) {
    if (in->readInt() != kRuleVersion) QEL_THROW(IOException, nullptr);
}

// A missing child stays missing in the copy.
Ref<IRule> copyOf(const Ref<IRule>& rule) { return rule ? rule->copy() : nullptr; }

Array<Ref<IRule>> copyOf(const Array<Ref<IRule>>& rules) {
    Array<Ref<IRule>> copies;
    copies.ensureCapacity(static_cast<std::size_t>(rules.size()));
    for (const Ref<IRule>& rule : rules) copies.pushBack(copyOf(rule));
    return copies;
}

/// Walks the nodes that a parse may hold, in the order of the words.
template <class OnToken, class OnTag>
void walkParse(const IRule* rule, const char* refusal, const OnToken& onToken, const OnTag& onTag) {
    // Both a missing node and a kind without a visitor of its own, such as a RuleCount, end up
    // here.
    const auto refuse = [&] { QEL_THROW(IllegalArgumentException, refusal); };
    if (!rule) return refuse();
    const auto walk = [&](const Ref<IRule>& r) { walkParse(r.get(), refusal, onToken, onTag); };
    visitRule(*rule, RuleVisitor{
                         [&](const RuleToken& token) { onToken(token.text); },
                         [&](const RuleParse& parse) { walk(parse.rule); },
                         [&](const RuleTag& tag) {
                             // The content comes first, so nested tags are reported from the
                             // inside out. For "x {a} {b}", where b wraps what a wraps, this gives
                             // a, then b, as in the text.
                             walk(tag.rule);
                             onTag(tag.tag);
                         },
                         [&](const RuleSequence& sequence) {
                             for (const Ref<IRule>& r : sequence.rules) walk(r);
                         },
                         [&](const RuleAlternatives& alternatives) {
                             // Walks all alternatives, whatever alternativeIndex says.
                             for (const Ref<IRule>& r : alternatives.rules()) walk(r);
                         },
                         [](const RuleName&) {},
                         [&](const IRule&) { refuse(); },
                     });
}

/// A text without the "<" and ">" around it.
String withoutBrackets(const String& name) {
    const char* text = name.utf8();
    const std::size_t n = std::strlen(text);
    // Both brackets must be there: "<a" stays as it is, while "<>" becomes empty.
    if (n < 2 || text[0] != '<' || text[n - 1] != '>') return name;
    return String(text + 1, n - 2);
}

}  // namespace

// The list is new, but the nodes in it are those of the tree. A tag, count or parse without a rule
// gives a list with one null in it; leaves and null give an empty list.
Array<Ref<IRule>> Rule::getChildren(const IRule* rule) {
    using Rules = Array<Ref<IRule>>;
    if (!rule) return {};
    return visitRule(*rule, RuleVisitor{
                                [](const RuleTag& tag) { return Rules{tag.rule}; },
                                [](const RuleSequence& sequence) { return sequence.rules; },
                                [](const RuleAlternatives& a) { return a.getRules(); },
                                [](const RuleCount& count) { return Rules{count.rule}; },
                                [](const RuleParse& parse) { return Rules{parse.rule}; },
                                [](const IRule&) { return Rules{}; },
                            });
}

// Moves the rules out of `built` and cuts it back to `first`, so items below that stay. `height`
// becomes the greatest height among them: 1, 3 and 2 give 3, to which the caller adds one for the
// new parent. Without items it is 0.
Array<Ref<IRule>> takeRules(Array<BuiltRule>& built, int first, int& height) {
    Array<Ref<IRule>> rules;
    rules.ensureCapacity(static_cast<std::size_t>(built.size() - first));
    height = 0;
    for (int i = first; i < built.size(); ++i) {
        rules.pushBack(std::move(built[i].rule));
        height = std::max(height, built[i].height);
    }
    built.resize(first);
    return rules;
}

// Changes the tree in place, but a token is replaced by returning another node. The caller
// therefore has to store the result, as `rewrite` does for each child; at the root it may be a new
// node as well.
Ref<IRule> rewriteTokens(const Ref<IRule>& parse, ParseWalk walk,
                         const std::function<Ref<IRule>(const Ref<IRule>&)>& replace) {
    const bool isStrict = walk == ParseWalk::TokensOnly;
    const auto rewrite = [&](Ref<IRule>& rule) { rule = rewriteTokens(rule, walk, replace); };
    if (dynamicCast<RuleToken>(parse)) return replace(parse);
    if (auto* inner = dynamicCast<RuleParse>(parse)) {
        rewrite(inner->rule);
    } else if (auto* tag = dynamicCast<RuleTag>(parse)) {
        rewrite(tag->rule);
    } else if (auto* sequence = dynamicCast<RuleSequence>(parse)) {
        for (Ref<IRule>& rule : sequence->rules) rewrite(rule);
    } else if (auto* alternatives = dynamicCast<RuleAlternatives>(parse)) {
        Array<Ref<IRule>> rules = alternatives->getRules();
        // Outside the strict walk, a parse must have settled on exactly one alternative.
        if (!isStrict && rules.size() != 1) QEL_THROW(IllegalArgumentException, "illegal parse");
        for (Ref<IRule>& rule : rules) rewrite(rule);
        // The number of rules is the same as before, so setRules keeps the weights.
        alternatives->setRules(rules);
    } else if (const auto* name = dynamicCast<RuleName>(parse)) {
        // The callback only gets to see this name; what it returns is dropped and the name stays
        // in the tree. Other names are passed over.
        if (!isStrict && name->getRuleName() == "GARBAGE") replace(parse);
    } else if (isStrict) {
        QEL_THROW(IllegalArgumentException, "Illegal Rule in RuleParse (no RuleCount!)");
    }
    return parse;
}

String Rule::toMsSapiString(const IRule*, const String&, Array<String>&) {
    QEL_THROW(Exception, "toMsSapiString xxx ");
}

Ref<IRule> Rule::deOverSpecify(IRule*, const String&) {
    QEL_THROW(Exception, "Rule::deOverSpecify is not available.");
}

// version, text
void RuleToken::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    out->write(text);
}

Ref<RefObject> RuleToken::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    return new RuleToken(in->readString());
}

// Gives a token as it has to be written in a grammar. Plain words stay bare, `a b` becomes `"a
// b"`, and `x"y` becomes `"x\"y"`. JsgfReader takes the quotes and backslashes off again.
String RuleToken::escapeText(const String& text) {
    const char* p = text.utf8();
    // An empty token would vanish without quotes.
    bool quoted = *p == 0;
    StringBuffer out(32);
    while (*p) {
        int n;
        const unsigned short c = UtfPackage::utf2unicode(p, n);
        // These two get a backslash and force the quotes. In the test below, zero is kept away
        // from strchr, which would find the end of its list and report a match.
        const bool escaped = c == '"' || c == '\\';
        // A ';' would end the rule.
        quoted = quoted || escaped || (c > 0 && c < 128 && std::strchr("()*+/;<=>[]{|}", c)) ||
                 SyntaxTable::isUnicodeWhitespace(c);
        if (escaped) out->append("\\", 1);
        out->append(p, n);
        p += n;
    }
    return quoted ? String("\"") + out + "\"" : text;
}

// version, simple rule name, grammar name
void RuleName::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    out->write(simpleRuleName);
    out->write(grammarName);
}

Ref<RefObject> RuleName::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    const String simpleRuleName = in->readString();
    const String grammarName = in->readString();
    return new RuleName(grammarName, simpleRuleName);
}

// Keeps the package, unlike getQualifiedRuleName: grammar a.b and rule c give "a.b.c".
String RuleName::getRuleName() const {
    return grammarName.isNull() ? simpleRuleName : grammarName + "." + simpleRuleName;
}

// Splits at the last dot: "<a.b.c>" gives the grammar a.b and the rule c, and "a.b.*" gives the
// rule "*". Without a dot the grammar name becomes null, which marks a name without a grammar.
void RuleName::setRuleName(const String& name) {
    const String text = withoutBrackets(name);
    const char* bytes = text.utf8();
    if (!*bytes) QEL_THROW(IllegalArgumentException, "Rule name cannot be empty");
    const char* dot = std::strrchr(bytes, '.');
    if (dot) {
        grammarName = String(bytes, static_cast<std::size_t>(dot - bytes));
        simpleRuleName = String(dot + 1);
    } else {
        grammarName = String();
        simpleRuleName = text;
    }
}

// Takes the parts as given: dots in `name` do not split it, and an empty one is not refused.
// Without package and grammar, the grammar name is null.
void RuleName::setRuleName(const String& packageName, const String& simpleGrammarName,
                           const String& name) {
    if (simpleGrammarName.isNull() && !packageName.isNull()) {
        QEL_THROW(IllegalArgumentException, "null simpleGrammarName with non-null packageName");
    }
    simpleRuleName = withoutBrackets(name);
    grammarName = packageName.isNull() ? simpleGrammarName : packageName + "." + simpleGrammarName;
}

// For the grammar a.b this is "a"; for one without a dot it is null.
String RuleName::getPackageName() const {
    const char* dot = std::strrchr(grammarName.utf8(), '.');
    if (!dot) return {};
    return String(grammarName.utf8(), static_cast<std::size_t>(dot - grammarName.utf8()));
}

String RuleName::getSimpleGrammarName(const String& grammarName) {
    const char* dot = std::strrchr(grammarName.utf8(), '.');
    return dot ? String(dot + 1) : grammarName;
}

// Drops the package: grammar a.b and rule c give "b.c". Without a grammar the simple name stands
// alone.
String RuleName::getQualifiedRuleName(const String& grammarName, const String& simpleRuleName) {
    const String simpleGrammarName = getSimpleGrammarName(grammarName);
    if (simpleGrammarName.isNull()) return simpleRuleName;
    return simpleGrammarName + "." + simpleRuleName;
}

bool RuleName::isRuleNamePart(unsigned short c) {
    return !SyntaxTable::isUnicodeWhitespace(c) && c != '*' && c != '"' && c != '{' && c != '}';
}

// Control characters that are no blanks and everything beyond ASCII pass. The range test also
// keeps zero away from strchr, which would match it with the end of the list.
bool RuleName::isPackageNamePart(unsigned short c) {
    if (SyntaxTable::isUnicodeWhitespace(c)) return false;
    return c < 33 || c > 126 || !std::strchr("!\"#%&()+,-/:;=@[\\]^|~", c);
}

// The part behind the last dot follows the rules for rule names, all before it those for packages.
// In "a.b.*" the ending is cut off, and a.b is checked as a package. A "*" without a grammar is
// refused, and so is ".*".
bool RuleName::isLegalRuleName(const String& name) {
    const String text = withoutBrackets(name);
    const char* p = text.utf8();
    const char* end = p + std::strlen(p);
    const char* rule = std::strrchr(p, '.');
    if (rule && std::strcmp(rule, ".*") == 0) {
        end = rule;
    } else if (rule) {
        ++rule;
    } else {
        rule = p;
    }
    // Comes before the loop, because the loop would not notice a dot at the very end.
    if (p == end || end[-1] == '.') return false;
    // Starting as if behind a dot refuses a leading dot in the same way as a doubled one: ".a" and
    // "a..b" both fail.
    for (bool afterDot = true; p < end;) {
        int n;
        const unsigned short c = UtfPackage::utf2unicode(p, n);
        if (c == '.' && afterDot) return false;
        if (!(p >= rule ? isRuleNamePart(c) : isPackageNamePart(c))) return false;
        afterDot = c == '.';
        p += n;
    }
    return true;
}

RuleSequence::RuleSequence(const Array<String>& tokens) {
    rules.ensureCapacity(static_cast<std::size_t>(tokens.size()));
    for (const String& token : tokens) rules.pushBack(new RuleToken(token));
}

Ref<IRule> RuleSequence::copy() const { return new RuleSequence(copyOf(rules)); }

// version, rules
void RuleSequence::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    QEL::write(out, rules);
}

Ref<RefObject> RuleSequence::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    const Ref<RuleSequence> sequence(new RuleSequence);
    read(in, sequence->rules);
    return sequence;
}

void RuleSequence::setRule(int index, IRule* rule) {
    if (index < 0 || index >= rules.size()) QEL_THROW(IndexOutOfBoundsException, nullptr);
    rules[index] = rule;
}

// An index equal to the size adds the rule at the end. Null is accepted here and in setRule, but
// not in append.
void RuleSequence::insert(IRule* rule, int index) {
    if (index < 0 || index > rules.size()) QEL_THROW(IndexOutOfBoundsException, nullptr);
    rules.insert(rules.begin() + index, Ref<IRule>(rule));
}

void RuleSequence::append(IRule* rule) {
    if (!rule) QEL_THROW(NullPointerException, "RuleSequence::append() Rule is null.");
    rules.pushBack(rule);
}

void RuleSequence::append(const Array<Ref<IRule>>& more) {
    // A copy, since `more` may be this sequence's own list.
    const Array<Ref<IRule>> added(more);
    for (const Ref<IRule>& rule : added) rules.pushBack(rule);
}

// The copy has the weights and the index of the alternative taken, but no counts. It counts only
// after its own clearCounts.
Ref<IRule> RuleAlternatives::copy() const {
    const Ref<RuleAlternatives> alternatives(new RuleAlternatives(copyOf(rules_), weights_));
    alternatives->alternativeIndex = alternativeIndex;
    return alternatives;
}

// version, rules, weights, index of the alternative taken, counts
void RuleAlternatives::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    QEL::write(out, rules_);
    QEL::write(out, weights_);
    out->write(alternativeIndex);
    QEL::write(out, counts_);
}

Ref<RefObject> RuleAlternatives::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    const Ref<RuleAlternatives> alternatives(new RuleAlternatives);
    RuleAlternatives& a = *alternatives;
    read(in, a.rules_);
    read(in, a.weights_);
    // The cast brings back the upper half of the range: a -1 that was read is 65535.
    a.alternativeIndex = static_cast<unsigned short>(in->readShort());
    read(in, a.counts_);
    // The fields were filled without setWeights, so their sizes are checked here. update uses one
    // index for weights and counts and relies on that.
    if (!a.weights_.empty() && a.weights_.size() != a.rules_.size()) {
        QEL_THROW(IOException, "RuleAlternatives: weights do not fit the alternatives");
    }
    if (!a.counts_.empty() && a.counts_.size() != a.weights_.size()) {
        QEL_THROW(IOException, "RuleAlternatives: counts do not fit the weights");
    }
    return alternatives;
}

// Weights survive only if the number of rules stays the same; otherwise weights and counts are
// dropped together.
void RuleAlternatives::setRules(const Array<Ref<IRule>>& rules) {
    rules_ = rules;
    if (rules_.size() != weights_.size()) setWeights({});
}

// Checks everything before it stores anything, so refused weights leave the old ones in place. An
// empty list takes weights and counts away. The values are kept as given, not scaled: 1 and 3 stay
// 1 and 3.
void RuleAlternatives::setWeights(const Array<float>& weights) {
    if (weights.empty()) {
        weights_.removeAllElements();
        counts_.removeAllElements();
        return;
    }
    if (weights.size() != rules_.size()) {
        QEL_THROW(IllegalArgumentException, "Length mismatch weights/rules");
    }
    double sum = 0;
    for (float weight : weights) {
        if (weight < 0) QEL_THROW(IllegalArgumentException, "Weights have to be >= 0");
        sum += static_cast<double>(weight);
    }
    // Written this way round, the test also refuses a sum that is not a number. Single zeros are
    // fine: 0 and 2 pass.
    if (!(sum > 0)) QEL_THROW(IllegalArgumentException, "All weights zero.");
    weights_ = weights;
}

void RuleAlternatives::append(IRule* rule) {
    rules_.pushBack(rule);
    // The new rule has no weight, and weights must exist for all rules or for none.
    setWeights({});
}

// Turns the counting on. Without weights there is nothing to estimate, so the counts stay empty
// and accu and update do nothing.
void RuleAlternatives::clearCounts() {
    if (!weights_.empty()) counts_ = Array<unsigned int>(unsigned(weights_.size()), 0);
}

void RuleAlternatives::accu(unsigned short index) {
    if (counts_.empty()) return;
    if (index >= counts_.size()) QEL_THROW(IllegalArgumentException, "Illegal index");
    ++counts_[index];
}

// Mixes the share of each alternative in the counts with its share in the old weights; `mass`
// tells how many counts the old ones are worth. With weights 1 and 3, counts 6 and 2 and a mass of
// 8, lambda is 8 / 16 = 0.5. The first becomes 0.5 * 6/8 + 0.5 * 1/4 = 0.5, and the second 0.5 as
// well. The counts remain, so clearCounts has to come before the next round.
void RuleAlternatives::update(unsigned int mass) {
    constexpr double kLeastWeight = 1e-5;
    if (counts_.empty()) return;
    if (mass == 0) QEL_THROW(IllegalArgumentException, "argument mass needs to be > 0");
    std::uint32_t counted = 0;
    for (unsigned int count : counts_) counted += count;
    double weightSum = 0;
    for (float weight : weights_) weightSum += static_cast<double>(weight);
    if (!(weightSum > 1e-10)) {
        Log::getInfo()->write(
            "!!! WARNING: existing weights sum up to zero, can not re-estimate\n");
        return;
    }
    const auto n = static_cast<std::int32_t>(counted);
    // Without counts the weights stay as they are, and the division below never meets a zero.
    if (n < 1) return;
    const double lambda = n / (double(mass) + n);
    for (int i = 0; i < weights_.size(); ++i) {
        const double weight =
            lambda * counts_[i] / n + (1 - lambda) * static_cast<double>(weights_[i]) / weightSum;
        // The lower limit keeps an alternative that was not used from falling to zero, and lifts a
        // weight that was zero.
        weights_[i] = static_cast<float>(weight >= kLeastWeight ? weight : kLeastWeight);
    }
}

RuleCount::RuleCount(IRule* rule, int count, unsigned short minimum, unsigned short maximum)
    : rule(rule), count(count), minimum(minimum), maximum(maximum) {
    // The kinds are consecutive numbers from Optional to Between, so a range test covers them.
    // Minimum and maximum are taken as given.
    if (count < Optional || count > Between) {
        QEL_THROW(IllegalArgumentException, "Illegal count constant");
    }
}

Ref<IRule> RuleCount::copy() const {
    return new RuleCount(copyOf(rule).get(), count, minimum, maximum);
}

void RuleCount::setCount(int value) {
    // Ignores an unknown kind without a message, while the constructor throws.
    if (value >= Optional && value <= Between) count = value;
}

// version, rule, kind, minimum, maximum
void RuleCount::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    out->writeReference(rule);
    out->write(count);
    out->write(minimum);
    out->write(maximum);
}

Ref<RefObject> RuleCount::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    Ref<IRule> rule;
    read(in, rule);
    const int count = in->readInt();
    // Tested before the constructor sees it, so that bad data gives an IOException and not an
    // IllegalArgumentException.
    if (count < Optional || count > Between) QEL_THROW(IOException, "RuleCount: unknown kind");
    const auto minimum = static_cast<unsigned short>(in->readShort());
    const auto maximum = static_cast<unsigned short>(in->readShort());
    return new RuleCount(rule.get(), count, minimum, maximum);
}

Ref<IRule> RuleTag::copy() const { return new RuleTag(copyOf(rule).get(), tag); }

// version, rule, tag
void RuleTag::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    out->writeReference(rule);
    out->write(tag);
}

Ref<RefObject> RuleTag::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    const Ref<RuleTag> tag(new RuleTag(nullptr, String()));
    read(in, tag->rule);
    tag->tag = in->readString();
    return tag;
}

// Makes a tag fit to stand between "{" and "}": `a}b` becomes `a\}b`. Going byte by byte is
// enough, since in UTF-8 no byte of a longer character equals an ASCII one.
String RuleTag::escapeTag(const String& tag) {
    StringBuffer out(32);
    for (const char* p = tag.utf8(); *p; ++p) {
        if (*p == '}' || *p == '\\') out->append("\\", 1);
        out->append(p, 1);
    }
    return out;
}

Ref<IRule> RuleParse::copy() const {
    const Ref<IRule> name = ruleName ? ruleName->copy() : nullptr;
    return new RuleParse(checkedCast<IRuleName>(name.get()), copyOf(rule).get());
}

// version, rule name, rule
void RuleParse::write(ObjectOutputStream* out) const {
    out->write(kRuleVersion);
    out->writeReference(ruleName);
    out->writeReference(rule);
}

Ref<RefObject> RuleParse::readAndConstruct(ObjectInputStream* in) {
    readVersion(in);
    const Ref<RuleParse> parse(new RuleParse(nullptr, nullptr));
    read(in, parse->ruleName);
    read(in, parse->rule);
    return parse;
}

// Lists the tags of the whole parse, inner ones before those around them. A missing rule or a
// RuleCount within it throws.
Array<String> RuleParse::getTags() const {
    Array<String> tags;
    walkParse(
        rule.get(), "Illegal Rule in RuleParse", [](const String&) {},
        [&](const String& tag) { tags.pushBack(tag); });
    return tags;
}

// Lists the words in the order of the parse. Rule names in it add nothing, and tags are passed
// over.
Array<String> RuleParse::getTokens() const {
    Array<String> tokens;
    walkParse(
        rule.get(), "Illegal Rule in RuleParse (no RuleCount!)",
        [&](const String& text) { tokens.pushBack(text); }, [](const String&) {});
    return tokens;
}

}  // namespace QEL
