/*
 * Checks the nodes of rule trees without any grammar parser: weights and counts of alternatives,
 * the lists taken from a parse, copies, escaping, rule names and the binary stream form. Trees are
 * put together with the functions of Trees.h and mostly compared through their debug text.
 * Expected failures are compared as the text that thrown returns, where "nothing" stands for a
 * call without an exception. The stream tests register the node classes before they read anything
 * back.
 */
#include "Expect.h"
#include "Trees.h"
#include "base/StreamBytes.h"
#include "grammar/Rule.h"
#include "grammar/RuleGrammar.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

// Reading a reference creates a node from the class named in the stream, so the classes must be
// registered first. Both stream tests call this themselves, so that either can run alone.
void registerNodes() {
    RuleToken::registerClassForDeserialization();
    RuleName::registerClassForDeserialization();
    RuleSequence::registerClassForDeserialization();
    RuleAlternatives::registerClassForDeserialization();
    RuleCount::registerClassForDeserialization();
    RuleTag::registerClassForDeserialization();
    RuleParse::registerClassForDeserialization();
}

// The bytes must hold one reference as writeReference stores it, not the bare body of a node that
// the readAndConstruct functions take.
Ref<IRule> reread(const std::string& bytes) {
    Ref<IRule> rule;
    read(streamOver(bytes).get(), rule);
    return rule;
}

}  // namespace

// A refused array leaves the former weights untouched, so the list is still empty after three
// refusals. Later the number of rules decides whether accepted weights survive a change.
TEST(Rule, keepsWeightsOnlyWhileTheyFit) {
    const Ref<RuleAlternatives> rule(
        new RuleAlternatives(Array<Ref<IRule>>{token("a"), token("b")}));
    const auto setting = [&](Array<float> weights) {
        return thrown([&] { rule->setWeights(weights); });
    };
    // One weight for two rules is too short and also negative; the length is checked first.
    EXPECT_EQ(setting({-1}), "IllegalArgumentException: Length mismatch weights/rules");
    EXPECT_EQ(setting({2, -1}), "IllegalArgumentException: Weights have to be >= 0");
    EXPECT_EQ(setting({0, 0}), "IllegalArgumentException: All weights zero.");
    EXPECT_TRUE(rule->getWeights().empty());
    EXPECT_EQ(setting({1, 3}), "nothing");
    // Two rules replace two rules, so the weights still fit and stay.
    rule->setRules({token("c"), token("d")});
    EXPECT_THAT(rule->getWeights(), ElementsAre(1, 3));
    // A third rule has no weight, so the whole list is dropped instead of being filled up.
    rule->append(token("e").get());
    EXPECT_TRUE(rule->getWeights().empty());
}

TEST(Rule, learnsWeightsFromCounts) {
    // The old weights are scaled to the sum mass, the counts are added, and the result is scaled
    // to the sum 1. First row: 2, 1, 1 become 1, 0.5, 0.5 with mass 2; with the counts 0, 6, 0
    // that is 1, 6.5, 0.5 of 8, so 0.125, 0.8125, 0.0625. Without any count the weights stay as
    // they were, not even scaled. A share of 0 is raised to 1e-5, so that the alternative can
    // still be chosen.
    const struct {
        std::vector<float> weights;
        std::vector<int> counts;
        unsigned int mass;
        std::vector<float> learnt;
    } cases[] = {
        {{2, 1, 1}, {0, 6, 0}, 2, {0.125f, 0.8125f, 0.0625f}},
        {{1, 3}, {3, 1}, 4, {0.5f, 0.5f}},
        {{1, 3}, {0, 0}, 4, {1, 3}},
        {{0, 1}, {0, 1}, 1, {1e-5f, 1}},
    };
    for (const auto& c : cases) {
        Array<Ref<IRule>> rules;
        Array<float> weights;
        for (float weight : c.weights) {
            rules.pushBack(token("x"));
            weights.pushBack(weight);
        }
        RuleAlternatives rule(rules, weights);
        rule.accu(99);  // There is nothing to count yet.
        rule.clearCounts();
        // After clearCounts there are counters, so the index that was ignored above is now
        // checked.
        EXPECT_EQ(thrown([&] { rule.accu(99); }), "IllegalArgumentException: Illegal index");
        for (std::size_t i = 0; i < c.counts.size(); ++i) {
            for (int k = 0; k < c.counts[i]; ++k) rule.accu(static_cast<unsigned short>(i));
        }
        // The refused call must not use up the counts, because the update below still needs them.
        EXPECT_EQ(thrown([&] { rule.update(0); }),
                  "IllegalArgumentException: argument mass needs to be > 0");
        rule.update(c.mass);
        EXPECT_THAT(rule.getWeights(), testing::ElementsAreArray(c.learnt));
    }
}

// The parse lists a tag after the tags inside it, so "inner" comes first, while RuleGrammarTools
// lists the enclosing tag first. Tokens of a nested parse are included, and <NULL> adds none.
TEST(Rule, listsTheTokensAndTagsOfAParse) {
    const Ref<IRule> rule =
        parse(seq({token("call"), tag(seq({tag(token("anna"), "inner"), name("NULL")}), "outer"),
                   alt({parse(token("now"), "g.when")})}));
    // p does not own anything: rule, and later withRepeat, keep the trees alive that it points
    // into.
    const auto* p = dynamicCast<RuleParse>(rule);
    EXPECT_THAT(texts(p->getTokens()), ElementsAre("call", "anna", "now"));
    EXPECT_THAT(texts(p->getTags()), ElementsAre("inner", "outer"));
    EXPECT_THAT(texts(RuleGrammarTools::getTags(rule.get())), ElementsAre("outer", "inner"));

    // A parse holds what was said, repeats written out, so both lists refuse a RuleCount.
    const Ref<IRule> withRepeat = parse(count(token("a"), 3));
    p = dynamicCast<RuleParse>(withRepeat);
    EXPECT_EQ(thrown([&] { p->getTags(); }), "IllegalArgumentException: Illegal Rule in RuleParse");
    EXPECT_EQ(thrown([&] { p->getTokens(); }),
              "IllegalArgumentException: Illegal Rule in RuleParse (no RuleCount!)");
}

// The count has no rule inside, so copying and printing must also cope with a null child; it
// prints as nothing before the comma.
TEST(Rule, copiesWholeTrees) {
    const Ref<IRule> rule = parse(seq({alt({token("a"), name("g.b")}, {1, 2}),
                                       count(nullptr, 7, 2, 5), tag(token("c"), "t")}),
                                  "g.r");
    const Ref<IRule> copy = rule->copy();
    EXPECT_EQ(RuleGrammar::toStringDebug(copy.get()), RuleGrammar::toStringDebug(rule.get()));
    EXPECT_EQ(RuleGrammar::toStringDebug(copy.get()),
              "RuleParse(<g.r>, RuleSequence([RuleAlternatives([RuleToken(\"a\"), <g.b>], "
              "[1.000000, 2.000000]), RuleCount(, BETWEEN_M_AND_N_TIMES,2, 5), "
              "RuleTag(RuleToken(\"c\"), \"t\")]))");
    // The copy must own its name node: a change there may not show in the original.
    dynamicCast<RuleParse>(copy)->ruleName->setSimpleRuleName("other");
    EXPECT_EQ(dynamicCast<RuleParse>(rule)->ruleName->getRuleName(), "g.r");
}

// Quotes are added for an empty text and for one with a blank, a quote or a character such as * or
// ; in it. The ideographic space, E3 80 80 in UTF-8, counts as a blank too.
TEST(Rule, escapesTexts) {
    const struct {
        const char* text;
        const char* escaped;
    } cases[] = {
        {"", "\"\""},
        {"a", "a"},
        {"new york", "\"new york\""},
        {"a*", "\"a*\""},
        {"a;b", "\"a;b\""},
        {"say \"hi\"", "\"say \\\"hi\\\"\""},
        {"a\xE3\x80\x80", "\"a\xE3\x80\x80\""},
        {"a\xC0\x80", "a\xC0\x80"},
    };
    for (const auto& c : cases) EXPECT_EQ(RuleToken::escapeText(c.text), c.escaped);
    // In tags a backslash goes before } and before another backslash, but { stays as it is.
    EXPECT_EQ(RuleTag::escapeTag("a}\\{"), "a\\}\\\\{");
}

// Angle brackets around a name are taken off, then the last dot splits it: "com.acme.digits" and
// "number". The package is what stands before the last dot of the grammar name.
TEST(RuleName, splitsAndJoinsNames) {
    const Ref<RuleName> n(new RuleName("<com.acme.digits.number>"));
    EXPECT_EQ(n->grammarName, "com.acme.digits");
    EXPECT_EQ(n->simpleRuleName, "number");
    EXPECT_EQ(n->getRuleName(), "com.acme.digits.number");
    EXPECT_EQ(n->getQualifiedRuleName(), "digits.number");
    EXPECT_EQ(n->getPackageName(), "com.acme");

    // Without a dot the grammar name is null. It differs from the empty grammar name that ".a"
    // gives below.
    n->setRuleName("number");
    EXPECT_TRUE(n->grammarName.isNull());
    EXPECT_EQ(n->getQualifiedRuleName(), "number");
    EXPECT_TRUE(n->getPackageName().isNull());
    EXPECT_TRUE(n->getSimpleGrammarName().isNull());
    n->setRuleName(".a");
    EXPECT_EQ(n->grammarName, "");
    EXPECT_EQ(thrown([&] { n->setRuleName("<>"); }),
              "IllegalArgumentException: Rule name cannot be empty");

    n->setRuleName("com.acme", "digits", "<number>");
    EXPECT_EQ(n->getRuleName(), "com.acme.digits.number");
    n->setRuleName(String(), String(), "number");
    EXPECT_TRUE(n->grammarName.isNull());
    // Both leading parts may be null together, but a package needs a grammar name after it.
    EXPECT_EQ(thrown([&] { n->setRuleName("a", String(), "b"); }),
              "IllegalArgumentException: null simpleGrammarName with non-null packageName");
}

// A star is legal as the whole last part after a grammar name, so "com.acme.*" passes while "*",
// ".*" and "a.b*" do not. A hyphen may stand in the last part but not in the grammar name.
TEST(RuleName, knowsLegalNames) {
    for (const char* legal : {"digits.number", "<number>", "com.acme.*", "a.b-c", "\xC3\xBC.b"}) {
        EXPECT_TRUE(RuleName::isLegalRuleName(legal)) << legal;
    }
    for (const char* illegal : {"", "<>", ".number", "number.", "a..b", "*", ".*", "a b", "a-b.c",
                                "a.b*", "\xE3\x80\x80"}) {
        EXPECT_FALSE(RuleName::isLegalRuleName(illegal)) << illegal;
    }
    EXPECT_FALSE(RuleName::isLegalRuleName(String()));
}

// The tree has a node used twice, alternatives with and without weights, a tag without a rule and
// a parse without a name, so that null references and shared ones are stored as well.
TEST(RuleStreams, restoreEveryNode) {
    registerNodes();
    const Ref<IRule> shared = token("a");
    const Ref<IRule> rule =
        parse(seq({shared, shared, alt({name("g.b"), name("c")}, {1, 3}), alt({token("d")}),
                   count(token("e"), 5, 2, 9), tag(nullptr, "t")}));
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(rule); });
    const Ref<IRule> copy = reread(bytes);
    EXPECT_EQ(RuleGrammar::toStringDebug(copy.get()), RuleGrammar::toStringDebug(rule.get()));
    const auto* p = dynamicCast<RuleParse>(copy);
    EXPECT_FALSE(p->ruleName);
    const auto* s = dynamicCast<RuleSequence>(p->rule);
    // Both places must lead to one node again, not to two equal ones.
    EXPECT_EQ(s->rules[0], s->rules[1]);
    EXPECT_EQ(dynamicCast<RuleCount>(s->rules[4])->maximum, 9);
    // What damaged bytes give is not looked at here, since some changes still leave a readable
    // tree.
    forEachDamage(bytes, [](const std::string& damaged) { reread(damaged); });
}

// The bodies are written by hand, because the node classes refuse such values and a writer could
// not produce them.
TEST(RuleStreams, refuseWhatWritersWouldTripOver) {
    registerNodes();
    const auto readBody = [](auto readAndConstruct, const std::string& bytes) {
        return thrown([&] { readAndConstruct(streamOver(bytes).get()); });
    };
    const std::string noRules = streamBytes(1, 0);
    EXPECT_EQ(readBody(RuleToken::readAndConstruct, streamBytes(2, String("a"))), "IOException: ");
    EXPECT_EQ(readBody(RuleCount::readAndConstruct, streamBytes(1, 'N', 8, short(0), short(0))),
              "IOException: RuleCount: unknown kind");
    // One weight is stored for an empty list of alternatives.
    EXPECT_EQ(
        readBody(RuleAlternatives::readAndConstruct, noRules + streamBytes(1, 1.0f, short(0), 0)),
        "IOException: RuleAlternatives: weights do not fit the alternatives");
    // No weights are stored, but one count is.
    EXPECT_EQ(
        readBody(RuleAlternatives::readAndConstruct, noRules + streamBytes(0, short(0), 1, 5)),
        "IOException: RuleAlternatives: counts do not fit the weights");
    // Counts below 0 are read as 0.
    EXPECT_EQ(readBody(RuleAlternatives::readAndConstruct, noRules + streamBytes(-1, short(0), -7)),
              "nothing");
}
