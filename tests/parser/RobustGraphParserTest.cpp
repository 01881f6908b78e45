/*
 * Runs a parser that fits a word sequence, a machine or a graph to the enabled rules of a grammar,
 * where inserting, deleting or replacing a word costs a penalty. The fixture loads a JSGF grammar
 * into a new set, and the first parse activates the parser and locks that set. An active parser
 * refuses a new insertion penalty, so tests load or deactivate first and set penalties afterwards.
 * Most results are compared as JSGF text, with edits shown as tags if annotation is on.
 */
#include "fsm/Fsm2GraphIterator.h"
#include "grammar/Expect.h"
#include "grammar/RandomRules.h"
#include "grammar/RuleGrammarJsgf.h"
#include "parser/RobustGraphParser.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

constexpr ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

/// A machine that accepts one of two words.
class Choice : public Fsm {
public:
    // Both arcs lead from state 0 to state 1, the only final state, so the machine accepts exactly
    // one word.
    Choice(const char* a, int costOfA, const char* b, int costOfB)
        : arcs_{{vocab_->put(a), raw(costOfA), 1}, {vocab_->put(b), raw(costOfB), 1}} {}

    unsigned long long initial() const override { return 0; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        const Ref<FsmArrayArcIterator> iterator(new FsmArrayArcIterator);
        if (state == 0) iterator->arcs = arcs_;
        iterator->begin();
        return iterator;
    }
    ModelScore cost(unsigned long long state) const override {
        return state == 1 ? raw(0) : WORSTSCORE;
    }
    Ref<Vocab> getInputVocab() const override { return vocab_; }
    void write(ObjectOutputStream*) const override {}

private:
    // Must be declared before arcs_, whose initializer already puts words into this vocabulary.
    Ref<VocabBase> vocab_ = VocabBase::construct(true);
    Array<FsmCfgArc> arcs_;
};

class RobustGraphParserTest : public testing::Test {
protected:
    void load(const std::string& rules) {
        set = new GrammarSet;
        RuleGrammarJsgf::loadJsgf(StringReader::construct(("grammar g;" + rules).c_str()).get(),
                                  false, set.get())
            ->setEnabled(true);
        // The parser has to let go of the old set before it gets the new one. Annotation stays on
        // across a load, which the table of edits below relies on.
        parser->setActive(false);
        parser->setGrammarSet(set.get());
    }
    std::string parse(const char* text) { return textOf(parser->parse(String(text))); }
    static std::string textOf(const Ref<IRuleParse>& parse) {
        return parse ? RuleGrammarJsgf::toString(parse.get()).utf8() : "null";
    }

    Ref<GrammarSet> set;
    Ref<RobustGraphParser> parser = RobustGraphParser::construct();
};

}  // namespace

TEST_F(RobustGraphParserTest, guardsItsSettings) {
    EXPECT_EQ(thrown([&] { parser->setActive(true); }),
              "IllegalArgumentException: Can't activate parser if no grammar set is present");
    EXPECT_EQ(thrown([&] { parser->setUseAnchorPruning(true); }),
              "IllegalArgumentException: Can't set anchor pruning without activating parser");
    load("public <r> = yes {y} | no {n};");
    EXPECT_EQ(parse(" yes \t"), "(<g.r> = (yes) {y})");
    EXPECT_EQ(parse("maybe"), "null");
    EXPECT_TRUE(parser->isActive());
    EXPECT_TRUE(set->isLocked());
    EXPECT_EQ(thrown([&] { parser->setInsertionPenalty("yes", raw(1)); }),
              "IllegalArgumentException: Can't set insertion penalty while parser is active");
    EXPECT_EQ(thrown([&] { parser->reset(); }),
              "IllegalArgumentException: Can't reset parser while it's active");
    EXPECT_EQ(thrown([&] { parser->parse(String()); }), "Exception: String is null");
    parser->setActive(false);
    EXPECT_FALSE(set->isLocked());

    set->getGrammar("g")->setRule("r", RuleGrammarJsgf::ruleForJsgf("<none>").get(), true);
    EXPECT_NE(thrown([&] { parser->setActive(true); }), "nothing");
    EXPECT_FALSE(parser->isActive());
    EXPECT_FALSE(set->isLocked());
}

TEST_F(RobustGraphParserTest, editsWordsWhereTheyAreCheapest) {
    struct Case {
        const char* what;
        int insertion, deletion, substitution;
        const char* text;
        const char* parse;
    };
    // A penalty of WORSTSCORE forbids the edit; one less, as in the last case, still allows it.
    constexpr int kNever = WORSTSCORE.raw();
    // Skipped words are attached to the word that follows them, or to an added <NULL> at the end.
    // Where anna and bob would cost the same, the expected parse takes anna, the first
    // alternative.
    const Case cases[] = {
        {"nothing to do", 1, 1, 1, "call anna now", "(<g.r> = call ( anna ) now)"},
        {"inserted", 9, kNever, kNever, "call now", "(<g.r> = call ( (anna) {<inserted/>} ) now)"},
        {"substituted", kNever, kNever, 9, "call bill now",
         "(<g.r> = call ( (anna) {<substituted> bill </substituted>} ) now)"},
        {"skipped before a word", kNever, 9, kNever, "call my dear bob now",
         "(<g.r> = call ( (bob) {<deleted> my dear </deleted>} ) now)"},
        {"skipped at the end", kNever, 9, kNever, "call bob now please",
         "(<g.r> = call ( bob ) now (<NULL>) {<deleted> please </deleted>})"},
        {"forbidden", kNever, kNever, kNever, "call now", "null"},
        {"just allowed", kNever - 1, kNever, kNever, "call now",
         "(<g.r> = call ( (anna) {<inserted/>} ) now)"},
    };
    parser->setAnnotateParse(true);
    for (const Case& c : cases) {
        load("public <r> = call (anna | bob) now;");
        parser->setInsertionPenalty(raw(c.insertion));
        parser->setDeletionPenalty(raw(c.deletion));
        parser->setSubstitutionPenalty(raw(c.substitution));
        EXPECT_EQ(parse(c.text), c.parse) << c.what;
    }
    // Only the annotation changes here, so the penalty of the last case still applies and anna is
    // inserted as before, now without a tag.
    parser->setAnnotateParse(false);
    EXPECT_EQ(parse("call now"), "(<g.r> = call ( anna ) now)");
}

TEST_F(RobustGraphParserTest, countsTheCostOfSingleWords) {
    load("public <r> = call (anna | bob) now;");
    parser->setInsertionPenalty("bob", raw(50));
    // Once this general penalty is set, the 50 given for bob no longer makes bob the cheaper word:
    // anna is taken, until its insertion is forbidden below.
    parser->setInsertionPenalty(raw(100));
    EXPECT_EQ(parse("call now"), "(<g.r> = call ( anna ) now)");
    parser->setActive(false);
    parser->setInsertionPenalty("anna", WORSTSCORE);
    EXPECT_EQ(parse("call now"), "(<g.r> = call ( bob ) now)");
    parser->setActive(false);
    parser->reset();
    // The first argument is the word of the grammar and the second the word heard. With the two
    // swapped further down, bill can't stand for bob and nothing fits.
    parser->setSubstitutionPenalty("bob", "bill", raw(9));
    EXPECT_EQ(parse("call bill now"), "(<g.r> = call ( bob ) now)");
    parser->setActive(false);
    parser->reset();
    parser->setSubstitutionPenalty("bill", "bob", raw(9));
    EXPECT_EQ(parse("call bill now"), "null");
}

TEST_F(RobustGraphParserTest, letsTheWildcardStandForAnyWord) {
    load("public <r> = call \"%wildcard%\" now;");
    // The parse shows the heard word in place of the wildcard, while %henry% isn't accepted as
    // such a word.
    EXPECT_EQ(parse("call henry now"), "(<g.r> = call henry now)");
    EXPECT_EQ(parse("call %henry% now"), "null");
    parser->setActive(false);
    parser->setInsertionPenalty(raw(9));
    // An inserted wildcard has no heard word to show, so its own name appears.
    EXPECT_EQ(parse("call now"), "(<g.r> = call %wildcard% now)");

    parser->setActive(false);
    parser->reset();
    parser->setAnnotateParse(true);
    load("public <r> = call <GARBAGE> now;");
    EXPECT_EQ(parse("call henry now"), "(<g.r> = call <GARBAGE> now)");
    parser->setActive(false);
    parser->setDeletionPenalty(raw(9));
    // Only "please" is tagged as deleted, so <GARBAGE> has taken %wildcard as its word.
    EXPECT_EQ(parse("please call %wildcard now"),
              "(<g.r> = (call) {<deleted> please </deleted>} <GARBAGE> now)");
}

TEST_F(RobustGraphParserTest, forgetsForbiddenWays) {
    // The weight 0 forbids the second alternative, although it fits the text word for word.
    load("public <r> = /1/ yes | /0/ no thanks;");
    EXPECT_EQ(parse("no thanks"), "null");

    const Ref<Choice> words(new Choice("yes", 3, "no", 100));
    EXPECT_EQ(textOf(parser->parse(words.get())), "(<g.r> = yes)");
    const Ref<Fsm2GraphIterator> graph(new Fsm2GraphIterator(words.get()));
    EXPECT_EQ(textOf(parser->parse(graph.get())), "(<g.r> = yes)");
    // Ten parses are asked for, but only the arc with "yes" leads through the rule.
    EXPECT_EQ(parser->parse(graph.get(), 10).size(), 1);
}

TEST_F(RobustGraphParserTest, findsTheCheapestEdits) {
    constexpr int kInsertion = 7;
    constexpr int kSkip = 5;
    constexpr int kSubstitution = 9;
    // Computes the edit distance in a single row: costs[k] is the price of turning the words of
    // `said` so far into the first k heard words. For said "a b" and heard "a", the row goes from
    // 0 5 to 7 0 and then to 14 7, so one insertion of 7 remains.
    const auto distance = [](const Sentence& said, const Sentence& heard) {
        std::vector<int> costs(heard.size() + 1);
        for (std::size_t k = 0; k <= heard.size(); ++k) costs[k] = static_cast<int>(k) * kSkip;
        for (const std::string& word : said) {
            // Keeps the old value to the left of the current cell, which a match or substitution
            // extends, before the row is overwritten.
            int diagonal = costs[0];
            costs[0] += kInsertion;
            for (std::size_t k = 1; k <= heard.size(); ++k) {
                const int match = diagonal + (word == heard[k - 1] ? 0 : kSubstitution);
                diagonal = costs[k];
                costs[k] = std::min({match, costs[k] + kInsertion, costs[k - 1] + kSkip});
            }
        }
        return costs.back();
    };
    for (unsigned seed = 1; seed <= 100; ++seed) {
        const NamedRules rules = Generator(seed, false).rules();
        const Language language = say(rules[0].second.get(), rules);
        if (language.empty()) continue;
        // Starts from a grammar without rules, because the generated ones are objects and not
        // text. They must be set before the first parse locks the set.
        load("");
        const Ref<IRuleGrammar> grammar = set->getGrammar("g");
        for (const auto& [name, rule] : rules) grammar->setRule(name.c_str(), rule.get(), true);
        grammar->setEnabled("r0", true);
        parser->setInsertionPenalty(raw(kInsertion));
        parser->setDeletionPenalty(raw(kSkip));
        parser->setSubstitutionPenalty(raw(kSubstitution));
        for (const Sentence& heard : allSentences(2)) {
            int best = WORSTSCORE.raw();
            for (const Sentence& said : language) best = std::min(best, distance(said, heard));
            Array<String> words;
            for (const std::string& word : heard) words.pushBack(word.c_str());
            const Ref<IRuleParse> parse = parser->parse(words);
            // A parse must not become empty by skipping more than one word.
            if (!parse) {
                EXPECT_TRUE(language.count({}) && heard.size() == 2) << "seed " << seed;
                continue;
            }
            const Sentence said = texts(parse->getTokens());
            EXPECT_TRUE(said.size() > kLongest || language.count(said)) << "seed " << seed;
            // A sentence in `language` can't be cheaper than `best`, so for it this demands
            // equality. A sentence longer than kLongest may turn out cheaper.
            EXPECT_LE(distance(said, heard), best)
                << "seed " << seed << " " << testing::PrintToString(heard) << " as "
                << testing::PrintToString(said);
        }
    }
}

TEST_F(RobustGraphParserTest, endsOnRecursiveGrammars) {
    // The rule allows x to be inserted without end before z, so the search has to stop by itself
    // on a word that fits nowhere.
    load("public <r> = x <r> y | z;");
    parser->setInsertionPenalty(raw(1));
    EXPECT_EQ(parse("unknown"), "null");
    EXPECT_EQ(parse("x z"), "(<g.r> = x (<g.r> = z) y)");

    load("public <r> = a* b;");
    // Each further round through a* would lower the cost by another 5, so an unbounded search
    // would go on forever. Exactly one a is expected back.
    parser->setInsertionPenalty(raw(-5));
    EXPECT_EQ(parse("b"), "(<g.r> = ( a ) b)");
}

TEST_F(RobustGraphParserTest, alignsLongTextsWithTheirTranscript) {
    // The fixed seed and the plain modulo below give the same words on each platform.
    std::mt19937 random(5);
    std::string rules = "public <r> =";
    Array<String> words;
    for (int i = 0; i < 1500; ++i) {
        const std::string word = "w" + std::to_string(random() % 50);
        rules += " " + word;
        // Leaves out 150 of the 1500 words, which the parser has to insert again to reach the full
        // number of tokens.
        if (i % 10 != 0) words.pushBack(word.c_str());
    }
    load(rules + ";");
    parser->setInsertionPenalty(raw(256));
    parser->setDeletionPenalty(raw(256));
    const Ref<IRuleParse> parse = parser->parse(words);
    ASSERT_TRUE(parse);
    EXPECT_EQ(parse->getTokens().size(), 1500);
}

TEST_F(RobustGraphParserTest, refusesAMissingGraph) {
    load("public <r> = a;");
    // The cast picks the overload that takes a graph.
    EXPECT_THROW(parser->parse(static_cast<const IGraphIterator*>(nullptr)), Exception);
}

TEST_F(RobustGraphParserTest, skipsLongStretchesOnASmallStack) {
    load("public <r> = a b;");
    parser->setDeletionPenalty(raw(1));
    Array<String> words{"a"};
    // A step that recursed once per skipped word would need 100000 nested calls here.
    for (int i = 0; i < 100000; ++i) words.pushBack("x");
    words.pushBack("b");
    EXPECT_EQ(textOf(parser->parse(words)), "(<g.r> = a b)");
}

TEST_F(RobustGraphParserTest, choosesTheCheaperOfTwoReadings) {
    // The higher weight means the lower cost, so the reading with tag 2 wins.
    load("public <r> = /1/ a b {1} | /9/ a b {2};");
    EXPECT_EQ(parse("a b"), "(<g.r> = a (b) {2})");
    // Each pair of words is found first in the more expensive way.
    std::string rules = "public <r> =";
    std::string text;
    // Two readings for each of 40 pairs make 2^40 ways through the rule, so the cheaper reading
    // has to replace the other one pair by pair.
    for (int i = 0; i < 40; ++i) {
        rules += " (/9/ a b {2} | /1/ a b {1})";
        text += "a b ";
    }
    load(rules + ";");
    const Array<String> tags = parser->parse(String(text.c_str()))->getTags();
    EXPECT_EQ(texts(tags), std::vector<std::string>(40, "2"));
}

TEST_F(RobustGraphParserTest, dropsWhatLagsBehindLongMatches) {
    load("public <r> = (a | b | c | x y)*;");
    parser->setInsertionPenalty(raw(300));
    parser->setDeletionPenalty(raw(300));
    // Anchor pruning is refused on an inactive parser, so activation can't be left to the first
    // parse here.
    parser->setActive(true);
    parser->setUseAnchorPruning(true);
    parser->setAnchorPruningParameters(3, 1);
    const String text = "a b c a b c q a b c a b c";
    // The text has 13 words. Only q fits nothing and is skipped, which leaves 12, and pruning must
    // not lose that parse.
    EXPECT_EQ(parser->parse(text)->getTokens().size(), 12);
}

TEST(RobustFsmParser, cutsTextIntoWords) {
    // A run of spaces separates once, but \r\n leaves an empty word between its two characters.
    // The comma doesn't separate, the two-byte letter stays whole, and the blank at the end adds
    // no word.
    EXPECT_THAT(texts(RobustFsmParser::tokenize("a  b\r\nc,d\t\xC3\xA4 ")),
                ElementsAre("a", "b", "", "c,d", "\xC3\xA4"));
}
