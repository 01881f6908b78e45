#include <bit>

#include "Expect.h"
#include "Trees.h"
#include "base/StreamBytes.h"
#include "grammar/CompactGrammar.h"
#include "grammar/RuleGrammar.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

struct Compact {
    explicit Compact(const Ref<IRule>& rule)
        : data(new RuleData(rule.get(), tokens.get(), strings.get())) {}

    String text() const {
        unsigned int consumed = 0;
        const Ref<IRule> rule = data->convertToRule(0, consumed, tokens.get(), strings.get());
        EXPECT_EQ(static_cast<int>(consumed) + 1, data->nodes.size());
        return RuleGrammar::toStringDebug(rule.get());
    }

    Ref<CFGTokenVocab> tokens{new CFGTokenVocab};
    Ref<CFGTagVocab> strings{new CFGTagVocab};
    Ref<RuleData> data;
};

Ref<RuleData> dataOf(const std::string& bytes, CFGTokenVocab* tokens, CFGTagVocab* strings) {
    const Ref<RefObject> rule =
        RuleData::readAndConstruct(streamOver(bytes).get(), tokens, strings);
    return checkedCast<RuleData>(rule.get());
}

/// The stored form of a rule with these words.
std::string stored(std::initializer_list<unsigned int> words) {
    std::string bytes = streamBytes(0, true, true, static_cast<int>(words.size()), 0);
    for (unsigned int word : words) bytes += streamBytes(word);
    return bytes;
}

}  // namespace

TEST(RuleData, laysNodesOutInOrder) {
    const Ref<IRule> rule = seq({token("hello"), alt({token("world"), token("there")}, {3, 1}),
                                 count(token("please"), IRuleCount::Optional)});
    const Compact c(rule);
    EXPECT_THAT(c.data->nodes,
                ElementsAre(0x40000003, 0x10000000, 0x60000000, 0x10000001, 0x70000007, 0x10000002,
                            0x70000007, 0x80000009, 0x10000003, 0));
    const Array<std::uint32_t>& table = c.data->alternativeTable;
    ASSERT_EQ(table.size(), 6);
    EXPECT_EQ(std::bit_cast<float>(table[1]), 4);
    EXPECT_NEAR(std::bit_cast<float>(table[2]), 0.1249387f, 1e-7);
    EXPECT_NEAR(std::bit_cast<float>(table[3]), 0.6020600f, 1e-7);
    EXPECT_EQ(table[4], 3u);
    EXPECT_EQ(table[5], 5u);
}

TEST(RuleData, givesTreesBack) {
    const Ref<IRule> ab = seq({token("a"), token("b")});
    const struct {
        Ref<IRule> rule;
        const char* text;
    } cases[] = {
        {seq({}), "RuleSequence()"},
        {alt({}), "RuleAlternatives()"},
        {alt({token("a")}), "RuleAlternatives([RuleToken(\"a\")])"},
        {alt({token("a"), token("b"), token("c")}, {0, 3, 1}),
         "RuleAlternatives([RuleToken(\"a\"), RuleToken(\"b\"), RuleToken(\"c\")], "
         "[0.000000, 3.000000, 1.000000])"},
        {tag(tag(name("g.r"), "g.r"), ""), "RuleTag(RuleTag(<g.r>, \"g.r\"), \"\")"},
        {seq({name("NULL"), name("VOID"), name("GARBAGE"), nullptr}),
         "RuleSequence([<NULL>, <VOID>, <GARBAGE>, <NULL>])"},
        {count(ab, 3),
         "RuleCount(RuleSequence([RuleToken(\"a\"), RuleToken(\"b\")]), "
         "ONCE_OR_MORE)"},
        {count(token("a"), 4), "RuleCount(RuleToken(\"a\"), ZERO_OR_MORE)"},
        {count(token("a"), 5, 3), "RuleCount(RuleToken(\"a\"), M_TIMES,3)"},
        {count(token("a"), 5, 0), "RuleCount(, M_TIMES,0)"},
        {count(token("a"), 6, 2), "RuleCount(RuleToken(\"a\"), AT_LEAST_M_TIMES,2)"},
        {count(token("a"), 6, 0), "RuleCount(RuleToken(\"a\"), ZERO_OR_MORE)"},
        {count(token("a"), 7, 1, 3), "RuleCount(RuleToken(\"a\"), BETWEEN_M_AND_N_TIMES,1, 3)"},
        {count(token("a"), 7, 0, 2), "RuleCount(RuleToken(\"a\"), BETWEEN_M_AND_N_TIMES,0, 2)"},
        {count(token("a"), 7, 2, 2), "RuleCount(RuleToken(\"a\"), M_TIMES,2)"},
        {count(token("a"), 7, 3, 2), "RuleCount(RuleToken(\"a\"), M_TIMES,3)"},
        {count(count(count(token("a"), 7, 1, 3), 6, 2), 5, 2),
         "RuleCount(RuleCount(RuleCount(RuleToken(\"a\"), BETWEEN_M_AND_N_TIMES,1, 3), "
         "AT_LEAST_M_TIMES,2), M_TIMES,2)"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Compact(c.rule).text(), c.text);

        const Compact original(c.rule);
        const std::string bytes = written([&](ObjectOutputStream* out) {
            original.data->write(out, original.tokens.get(), original.strings.get());
        });
        const Ref<CFGTokenVocab> tokens(new CFGTokenVocab);
        const Ref<CFGTagVocab> strings(new CFGTagVocab);
        tokens->texts.put("something else");
        const Ref<RuleData> data = dataOf(bytes, tokens.get(), strings.get());
        unsigned int consumed;
        EXPECT_EQ(RuleGrammar::toStringDebug(
                      data->convertToRule(0, consumed, tokens.get(), strings.get()).get()),
                  c.text);
    }
}

TEST(RuleData, turnsAnyWeightIntoACost) {
    const float tiny = 1e-40f;
    const float huge = 3e38f;
    const struct {
        float a, b;
        float costOfA;
    } cases[] = {
        {tiny, tiny, 0.30103f},
        {huge, huge, 0.30103f},
        {tiny, 1, 40},
        {0, 1, RuleData::kForbidden},
        {1, 0, 0},
    };
    for (const auto& c : cases) {
        const Compact rule(alt({token("a"), token("b")}, {c.a, c.b}));
        EXPECT_NEAR(std::bit_cast<float>(rule.data->alternativeTable[2]), c.costOfA, 1e-4);
        EXPECT_EQ(thrown([&] { rule.text(); }), "nothing");
    }
    EXPECT_EQ(scoreOfRuleCost(RuleData::kForbidden), WORSTSCORE);
    EXPECT_EQ(scoreOfRuleCost(std::bit_cast<float>(0x7FC00000)), WORSTSCORE);
    EXPECT_EQ(scoreOfRuleCost(-1).raw(), 0);
    EXPECT_EQ(scoreOfRuleCost(0.6020600f).raw(), 154);
}

TEST(RuleData, refusesWhatGrowsWithoutLimit) {
    Ref<IRule> rule = token("x");
    for (int i = 0; i < 2; ++i) rule = count(rule, 5, 5000);
    EXPECT_THAT(thrown([&] { Compact c(rule); }),
                testing::HasSubstr("Index overflow in Rule data"));
}

TEST(RuleData, keepsTheWildcardInOtherVocabularies) {
    const Compact c(seq({token("a"), name("GARBAGE")}));
    const Ref<CFGTokenVocab> other(new CFGTokenVocab);
    for (const char* text : {"x", "y", "%wildcard", "a"}) other->texts.put(text);
    EXPECT_THAT(c.data->copy(c.tokens.get(), other.get())->nodes,
                ElementsAre(0x40000002, 0x10000003, 0xE0000002, 0));
    Array<bool> used(4u, false);
    c.data->copy(c.tokens.get(), other.get())->markUsedTokens(used);
    EXPECT_THAT(used, ElementsAre(false, false, true, true));
    Array<bool> tooFew(1u, false);
    c.data->markUsedTokens(tooFew);
    EXPECT_THAT(tooFew, ElementsAre(true));
}

TEST(RuleData, passesOverTokensThatAClosedVocabularyLacks) {
    const Ref<CFGTokenVocab> tokens(new CFGTokenVocab);
    const Ref<CFGTagVocab> strings(new CFGTagVocab);
    tokens->acceptNew = false;
    const RuleData data(token("a").get(), tokens.get(), strings.get());
    EXPECT_THAT(data.nodes, ElementsAre(0xFFFFFFFF, 0));
    unsigned int consumed;
    EXPECT_EQ(thrown([&] { data.convertToRule(0, consumed, tokens.get(), strings.get()); }),
              "IllegalArgumentException: Corrupt RuleData structure");
}

TEST(RuleData, refusesDamagedStreams) {
    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"no words", stored({})},
        {"no end", stored({0xD0000000})},
        {"optional part to nowhere", stored({0x80000007, 0xD0000000, 0})},
        {"optional part that goes back", stored({0xD0000000, 0x80000000, 0})},
        {"loop whose end is none", stored({0xA0000002, 0xD0000000, 0})},
        {"end of a loop that goes on", stored({0xB0000001, 0})},
        {"end of a loop at the start", stored({0xD0000000, 0xB0000000, 0})},
        {"more alternatives than words",
         streamBytes(0, true, true, 2, 0, 0x50000000u, 5) + std::string(40, '\0')},
        {"alternative that starts elsewhere",
         streamBytes(0, true, true, 4, 2, 0x50000000u, 1, 2, 0xD0000000u, 0x70000003u, 0)},
    };
    const Ref<CFGTokenVocab> tokens(new CFGTokenVocab);
    const Ref<CFGTagVocab> strings(new CFGTagVocab);
    for (const auto& c : cases) {
        EXPECT_EQ(thrown([&] { dataOf(c.bytes, tokens.get(), strings.get()); }),
                  "IOException: Corrupt RuleData structure")
            << c.what;
    }

    const Compact original(
        seq({token("a"), alt({name("b"), count(tag(token("c"), "t"), 4)}, {1, 2}),
             count(token("d"), 7, 1, 3), count(token("d"), 6, 2)}));
    const std::string bytes = written([&](ObjectOutputStream* out) {
        original.data->write(out, original.tokens.get(), original.strings.get());
    });
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<RuleData> data = dataOf(damaged, tokens.get(), strings.get());
        RuleDataIterator walker(data.get(), 0);
        for (int i = 0; i < data->nodes.size(); ++i) {
            walker.restart(static_cast<RuleNodeIndex>(i));
            while (walker.nextArc())
                ASSERT_LT(walker.skipTrivial(walker.target), data->nodes.size());
        }
        unsigned int consumed;
        data->convertToRule(0, consumed, tokens.get(), strings.get());
    });
}

TEST(RuleDataIterator, listsTheArcsOfEachNode) {
    const Compact c(seq({tag(token("a"), "t"), alt({token("b"), token("c")}, {1, 0}),
                         count(token("d"), 4), name("r"), name("VOID"), count(token("e"), 2)}));
    RuleDataIterator walker(c.data.get(), 0);
    std::string arcs;
    for (int i = 0; i < c.data->nodes.size(); ++i) {
        walker.restart(static_cast<RuleNodeIndex>(i));
        arcs += std::to_string(i) + ":";
        unsigned int n = 0;
        for (; walker.nextArc(); ++n) {
            arcs += "tre"[walker.arcKind] + std::to_string(walker.target);
            if (walker.cost > 0) arcs += "!";
        }
        EXPECT_EQ(walker.getFanOut(), n);
        arcs += " ";
    }
    EXPECT_EQ(
        arcs,
        "0:e1 1:e2 2:t3 3:e4e6! 4:t5 5:e8 6:t7 7:e8 8:e10 9:t10 10:e11e9 11:r12 12: 13:e14e15 "
        "14:t15 15: ");
    EXPECT_EQ(walker.skipTrivial(0), 2u);
    EXPECT_EQ(walker.skipTrivial(8), 10u);
    walker.restart(3);
    EXPECT_EQ(walker.getAlternativeIndex(6), 1u);
    walker.restart(2);
    EXPECT_EQ(thrown([&] { walker.getAlternativeIndex(6); }),
              "Exception: Expected RuleAlternatives");
}

TEST(RuleDataIterator, walksListsOfAnyLength) {
    Array<Ref<IRule>> rules(70000u, token("a"));
    const Compact c(new RuleAlternatives(rules));
    RuleDataIterator walker(c.data.get(), 0);
    int n = 0;
    while (n < 80000 && walker.nextArc()) ++n;
    EXPECT_EQ(n, 70000);
}
