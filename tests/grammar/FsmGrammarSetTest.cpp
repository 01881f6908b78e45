#include "Expect.h"
#include "RandomRules.h"
#include "Trees.h"
#include "base/PlaceOf.h"
#include "base/StreamBytes.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/FsmGrammarSetCompact.h"
#include "grammar/RuleGrammar.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

/// A grammar "g" with these rules, of which the first one is enabled, and the machine that is made
/// of it.
struct Machine {
    explicit Machine(const NamedRules& rules, const char* words = "abcxyz") {
        const Ref<IRuleGrammar> grammar = RuleGrammar::construct("g", set.get());
        for (const auto& [name, rule] : rules) grammar->setRule(name.c_str(), rule.get(), true);
        grammar->setEnabled(rules[0].first.c_str(), true);
        set->commit();
        for (const char* w = words; *w; ++w) vocab->put(String(w, 1));
        fsm = new FsmGrammarSet(set.get(), vocab.get(), 0);
    }

    /// The lowest cost of the sentence, with the cost of ending there.
    ModelScore costOf(const Sentence& sentence) const { return costFrom(0, 0, sentence); }
    ModelScore costFrom(unsigned long long state, std::size_t at, const Sentence& sentence) const {
        if (at == sentence.size()) return fsm->cost(state);
        ModelScore best = WORSTSCORE;
        const Ref<FsmArcIterator> arcs = fsm->arcs(state)->copy();
        const unsigned int label = vocab->getIndex(sentence[at].c_str());
        for (bool more = arcs->seekLabel(label); more; more = arcs->nextArc(true)) {
            const ModelScore rest = costFrom(arcs->next, at + 1, sentence);
            if (rest < WORSTSCORE && arcs->cost < WORSTSCORE) best = min(best, arcs->cost + rest);
        }
        return best;
    }
    /// The states of the path that takes the first arc of each word.
    Array<unsigned long long> walk(const Array<String>& words) const {
        Array<unsigned long long> states{0};
        for (const String& word : words) {
            const Ref<FsmArcIterator> arcs = fsm->arcs(states.back());
            EXPECT_TRUE(arcs->seekLabel(vocab->getIndex(word)));
            states.pushBack(arcs->next);
        }
        return states;
    }
    String parse(const Array<String>& words) const {
        return RuleGrammar::toStringDebug(fsm->getRuleParse(walk(words), words).get());
    }

    Ref<GrammarSet> set{new GrammarSet};
    Ref<VocabBase> vocab = VocabBase::construct(true);
    Ref<FsmGrammarSet> fsm;
};

}  // namespace

TEST(FsmGrammarSetBase, keepsThePlacesOfItsOperations) {
    EXPECT_EQ(placeOf(&FsmGrammarSetBase::setUsableBits), placeOf(&Fsm::write) + 1);
    EXPECT_EQ(placeOf(&FsmGrammarSetBase::isRecursive), placeOf(&Fsm::write) + 5);
}

TEST(FsmGrammarSet, saysWhatTheRulesSay) {
    const std::vector<Sentence> sentences = allSentences(kLongest);
    for (unsigned seed = 1; seed <= 300; ++seed) {
        const NamedRules rules = Generator(seed).rules();
        const Language language = say(rules[0].second.get(), rules);
        const Machine m(rules);
        for (const Sentence& sentence : sentences) {
            const bool expected = language.count(sentence) != 0;
            Array<String> words;
            for (const std::string& word : sentence) words.pushBack(word.c_str());
            ASSERT_EQ(m.costOf(sentence) < WORSTSCORE, expected)
                << "seed " << seed << ": " << testing::PrintToString(sentence) << "\n"
                << RuleGrammar::toStringDebug(rules[0].second.get()).utf8();
            if (sentence.empty()) {
                if (expected) {
                    EXPECT_TRUE(m.fsm->getRuleParseForEmpty()->getTokens().empty());
                }
                continue;
            }
            const Array<Ref<IRuleParse>> parses = m.fsm->getRuleParses(words);
            ASSERT_EQ(!parses.empty(), expected) << "seed " << seed;
            for (const Ref<IRuleParse>& parse : parses) {
                ASSERT_EQ(parse->getTokens(), words) << "seed " << seed;
            }
        }
    }
}

TEST(FsmGrammarSet, joinsStatesThatOneWordLeadsTo) {
    // The states are 0 alternatives, 1 sequence, 2 a, 3 b, 4 end, 5 sequence, 6 a, 7 c, 8 end.
    const Machine m({{"r", alt({seq({token("a"), token("b")}), seq({token("a"), token("c")})})}});
    const Ref<FsmArcIterator> arcs = m.fsm->arcs(0);
    ASSERT_EQ(arcs->size(), 1);
    EXPECT_TRUE(m.fsm->isStateAmbiguous(arcs->next));
    EXPECT_EQ(m.fsm->toString(arcs->next), "stateBundle 0");
    EXPECT_EQ(m.fsm->arcs(arcs->next)->size(), 2);
    EXPECT_EQ(m.parse({"a", "c"}),
              "RuleParse(<g.r>, RuleAlternatives([RuleSequence([RuleToken(\"a\"), "
              "RuleToken(\"c\")])]))");

    // The loop and what follows it lead to the same states.
    const Machine loop({{"r", count(token("b"), 7, 2, 3)}, {"s", count(token("b"), 3)}});
    EXPECT_EQ(loop.fsm->getRuleParses({"b", "b"}).size(), 1);
}

TEST(FsmGrammarSet, addsWeightsUp) {
    const Ref<IRule> part =
        alt({count(token("b"), 2), alt({count(token("a"), 2), token("c")}, {1, 9})});
    Array<Ref<IRule>> manyParts(2000, part);
    manyParts.pushBack(token("x"));
    const Ref<IRule> xy = alt({seq({alt({token("x"), token("y")}, {0, 1})}), token("z")}, {0, 1});
    const struct {
        const char* what;
        NamedRules rules;
        Sentence sentence;
        int cost;
    } cases[] = {
        {"a share", {{"r", alt({token("a"), token("b")}, {3, 1})}}, {"b"}, 154},
        {"the cheaper of two", {{"r", alt({token("a"), token("a")}, {3, 1})}}, {"a"}, 31},
        {"forbidden once", {{"r", alt({token("x"), token("y")}, {0, 1})}}, {"x"}, 0x40000000},
        {"forbidden twice", {{"r", xy}}, {"x"}, 0x40000000},
        {"forbidden twice, without words",
         {{"r", alt({seq({name("b"), token("x")}), token("y")}, {0, 1})}, {"b", token("a")}},
         {},
         0x40000000},
        {"not hidden by a forbidden way",
         {{"r", seq({alt({name("NULL"), tag(name("NULL"), "t")}, {1, 0}), token("x")})}},
         {"x"},
         0},
        {"not hidden by a forbidden way, without words",
         {{"r", alt({name("NULL"), name("b")}, {1, 0})}, {"b", name("NULL")}},
         {},
         0},
        {"behind a rule that may be empty",
         {{"r", seq({name("b"), name("b")})}, {"b", alt({name("NULL"), token("a")}, {1, 1})}},
         {"a"},
         77 + 77},
        {"behind a part that may be empty in two ways",
         {{"r", seq({alt({count(token("a"), 2), count(token("b"), 2)}, {9, 1}), token("x")})}},
         {"x"},
         11},
        {"behind a part that may be empty in two ways, without words",
         {{"r",
           seq({alt({count(token("a"), 2), count(token("b"), 2)}, {9, 1}), count(token("x"), 2)})}},
         {},
         11},
        {"behind many parts that may be empty for nothing or at a cost",
         {{"r", new RuleSequence(manyParts)}},
         {"x"},
         0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Machine(c.rules).costOf(c.sentence).raw(), c.cost) << c.what;
    }
}

TEST(FsmGrammarSet, joinsManyTargetsOfAWordWithTheirWeights) {
    // The rules are (a a b | a a c | ... | a a b)+ and (a a (b | c | ... | b))+.
    const char* const words = "abcdefghijklmnopqrst";
    Array<Ref<IRule>> phrases;
    Array<Ref<IRule>> ends;
    Array<float> weights;
    const auto add = [&](const Ref<IRule>& end, int weight) {
        phrases.pushBack(seq({token("a"), token("a"), end}));
        ends.pushBack(end);
        weights.pushBack(static_cast<float>(weight));
    };
    add(tag(token("b"), "dear"), 1);
    for (int i = 2; words[i]; ++i) add(token(std::string(1, words[i]).c_str()), i % 4 + 1);
    add(tag(token("b"), "cheap"), 3);
    add(count(token("c"), 2), 1);
    const Machine m({{"r", count(new RuleAlternatives(phrases, weights), 3)}}, words);
    const Machine apart(
        {{"r", count(seq({token("a"), token("a"), new RuleAlternatives(ends, weights)}), 3)}},
        words);
    EXPECT_EQ(m.fsm->arcs(0)->size(), 1);
    for (const Sentence& sentence : std::vector<Sentence>{{"a", "a"},
                                                          {"a", "a", "b"},
                                                          {"a", "a", "c"},
                                                          {"a", "a", "t", "a", "a", "d"},
                                                          {"a", "a", "a", "a", "b"}}) {
        EXPECT_EQ(m.costOf(sentence), apart.costOf(sentence)) << testing::PrintToString(sentence);
    }
    const auto tagsOf = [&](const Array<String>& said) {
        return texts(m.fsm->getRuleParse(m.walk(said), said)->getTags());
    };
    EXPECT_THAT(tagsOf({"a", "a", "b"}), ElementsAre("cheap"));
    EXPECT_THAT(tagsOf({"a", "a", "a", "a", "b"}), ElementsAre("cheap"));
    EXPECT_THAT(tagsOf({"a", "a"}), ElementsAre());
}

TEST(FsmGrammarSet, takesTheTagsOfTheCheapestPhrase) {
    const auto phrase = [](std::initializer_list<float> weights, const char* text) {
        return tag(seq({token("a"), alt({token("b"), name("NULL"), token("c")}, weights)}), text);
    };
    const Machine m({{"r", alt({phrase({1, 1, 8}, "first"), phrase({4, 4, 2}, "second")})}});
    const auto tagsOf = [&](const Array<String>& said) {
        return texts(m.fsm->getRuleParse(m.walk(said), said)->getTags());
    };
    EXPECT_THAT(tagsOf({"a", "b"}), ElementsAre("second"));
    EXPECT_THAT(tagsOf({"a"}), ElementsAre("second"));
    EXPECT_THAT(tagsOf({"a", "c"}), ElementsAre("first"));
}

TEST(FsmGrammarSet, takesTheFirstOfEqualPhrases) {
    for (unsigned seed = 1; seed <= 300; ++seed) {
        const NamedRules rules = Generator(seed, false).rules();
        const Machine m(rules);
        for (const Sentence& sentence : say(rules[0].second.get(), rules)) {
            if (sentence.empty()) continue;
            Array<String> words;
            for (const std::string& word : sentence) words.pushBack(word.c_str());
            const String parse = m.parse(words);
            EXPECT_EQ(parse, RuleGrammar::toStringDebug(m.fsm->getRuleParses(words)[0].get()))
                << "seed " << seed;
            // Ask again, since the arcs of all states on the way are cached now.
            EXPECT_EQ(m.parse(words), parse) << "seed " << seed;
        }
    }

    // The rule is (a <s>) {first} | (a b c*) {second}, at first alone, then with others that begin
    // in the same way.
    Array<Ref<IRule>> phrases{tag(seq({token("a"), name("s")}), "first"),
                              tag(seq({token("a"), token("b"), count(token("c"), 4)}), "second")};
    const Array<String> words{"a", "b", "c"};
    for (int n : {0, 20}) {
        for (int i = 0; i < n; ++i) phrases.pushBack(seq({token("a"), token("x"), token("y")}));
        const Array<float> weights(phrases.size(), 1);
        const Machine m({{"r", new RuleAlternatives(phrases, weights)},
                         {"s", seq({token("b"), count(token("c"), 4)})}});
        EXPECT_THAT(texts(m.fsm->getRuleParse(m.walk(words), words)->getTags()),
                    ElementsAre("first"));
    }
}

TEST(FsmGrammarSet, givesNoTagsOfRoundsWithoutAWord) {
    const Ref<IRule> item =
        tag(seq({count(token("a"), 2), count(token("b"), 2), count(token("c"), 2)}), "item");
    const Ref<IRule> polite = tag(count(token("z"), 2), "polite");
    const Ref<IRule> rest = seq({token("x"), token("y")});
    const struct {
        const char* what;
        Ref<IRule> rule;
        Ref<IRule> part;
        const char* words;
        Sentence tags;
    } cases[] = {
        {"one round", count(name("s"), 3), item, "abc", {"item"}},
        {"two rounds", count(name("s"), 3), item, "acb", {"item", "item"}},
        {"one round behind a limited repeat",
         seq({name("s"), token("x")}),
         count(item, 7, 1, 3),
         "abcx",
         {"item"}},
        {"none", seq({count(name("s"), 4), count(rest, 2)}), polite, "xy", {}},
        {"one", seq({count(name("s"), 4), count(rest, 2)}), polite, "zxy", {"polite"}},
        {"none behind another phrase",
         count(alt({tag(count(token("a"), 4), "many"), tag(token("a"), "one")}), 4),
         rest,
         "a",
         {"many"}},
    };
    for (const auto& c : cases) {
        const Machine m({{"r", c.rule}, {"s", c.part}});
        Array<String> words;
        for (const char* w = c.words; *w; ++w) words.pushBack(String(w, 1));
        EXPECT_EQ(texts(m.fsm->getRuleParse(m.walk(words), words)->getTags()), c.tags) << c.what;
    }

    for (unsigned seed = 1; seed <= 300; ++seed) {
        const NamedRules rules = Generator(seed, false).rules();
        const Machine m(rules);
        NamedRules stored;
        for (const auto& [name, rule] : rules) {
            stored.emplace_back(name, m.set->getGrammar("g")->getRule(name.c_str()));
        }
        for (const Sentence& sentence : say(rules[0].second.get(), rules)) {
            if (sentence.empty()) continue;
            Array<String> words;
            for (const std::string& word : sentence) words.pushBack(word.c_str());
            const Ref<IRuleParse> parse = m.fsm->getRuleParse(m.walk(words), words);
            EXPECT_FALSE(hasIdleRound(stored[0].second.get(), parse->getRule().get(), stored))
                << "seed " << seed << ": " << RuleGrammar::toStringDebug(parse.get()).utf8();
        }
    }
}

TEST(FsmGrammarSet, followsRecursiveRules) {
    const Machine m({{"r", alt({seq({token("a"), name("r"), token("b")}), token("c")})}});
    EXPECT_TRUE(m.fsm->isRecursive());
    EXPECT_LT(m.costOf({"a", "a", "c", "b", "b"}), WORSTSCORE);
    EXPECT_EQ(m.costOf({"a", "a", "c", "b"}), WORSTSCORE);
    EXPECT_EQ(m.parse({"a", "c", "b"}),
              "RuleParse(<g.r>, RuleAlternatives([RuleSequence([RuleToken(\"a\"), RuleParse(<g.r>, "
              "RuleAlternatives([RuleToken(\"c\")])), RuleToken(\"b\")])]))");
    EXPECT_EQ(thrown([&] { m.fsm->getStats(); }), "GrammarException: Grammar recursive.");
    EXPECT_EQ(thrown([&] { m.fsm->toString(); }), "GrammarException: Grammar recursive.");
    EXPECT_EQ(thrown([&] { m.fsm->arcs(1000000); }),
              "Exception: FsmGrammarSet::expandArc Illegal heap state.");
    EXPECT_EQ(thrown([&] { m.fsm->cost(1000000); }),
              "Exception: FsmGrammarSet::cost: Illegal heap state.");

    const Machine narrow({{"r", alt({seq({token("a"), name("r"), token("b")}), token("c")})}});
    narrow.fsm->setUsableBits(8);
    EXPECT_EQ(thrown([&] { narrow.costOf(Sentence(30, "a")); }), "IndexOutOfBoundsException: ");
    for (int bits : {7, 65}) {
        EXPECT_EQ(thrown([&] { narrow.fsm->setUsableBits(bits); }), "IllegalArgumentException: ");
    }
}

TEST(FsmGrammarSet, followsRulesThatCallThemselvesInSeveralWays) {
    // The rule is <r> = a | a <r> b | a <r>, so that each word could double the number of paths.
    // The second time, there are weights, too.
    for (int n : {1, 20}) {
        Array<Ref<IRule>> phrases{token("a"), seq({token("a"), name("r"), token("b")})};
        for (int i = 0; i < n; ++i) phrases.pushBack(seq({token("a"), name("r")}));
        const Array<float> weights(n > 1 ? phrases.size() : 0, 1);
        const Machine m({{"r", new RuleAlternatives(phrases, weights)}});
        Array<String> words(40, "a");
        for (int i = 0; i < 39; ++i) words.pushBack("b");
        const Array<unsigned long long> states = m.walk(words);
        EXPECT_EQ(m.fsm->getRuleParse(states, words)->getTokens(), words);
        EXPECT_FALSE(m.fsm->arcs(states.back())->seekLabel(m.vocab->getIndex("b")));
    }
}

TEST(FsmGrammarSet, rebuildsParsesWithTagsAndReferences) {
    const Machine m(
        {{"r", seq({count(token("x"), 2), tag(name("place"), "to"), count(token("y"), 4)})},
         {"place", alt({tag(token("a"), "A"), seq({token("b"), name("place")})})}});
    EXPECT_EQ(m.parse({"b", "a"}),
              "RuleParse(<g.r>, RuleSequence([RuleSequence(), RuleTag(RuleParse(<g.place>, "
              "RuleAlternatives([RuleSequence([RuleToken(\"b\"), RuleParse(<g.place>, "
              "RuleAlternatives([RuleTag(RuleToken(\"a\"), \"A\")]))])])), \"to\"), "
              "RuleSequence()]))");
    EXPECT_EQ(thrown([&] { m.fsm->getRuleParse(Array<unsigned long long>{0}, {"a"}); }),
              "IllegalArgumentException: len(states) should equal len(tokens)+1");
    EXPECT_EQ(thrown([&] {
                  m.fsm->getRuleParse(Array<unsigned long long>{0, 1}, {"none"});
              }),
              "NoSuchElementException: Undefined word:none");
    EXPECT_EQ(thrown([&] { m.fsm->getRuleParseForEmpty(); }),
              "GrammarException: no valid empty parse in grammar");

    // The state where the rule alone begins.
    const unsigned long long start = m.fsm->initialRuleStateX("g.r");
    EXPECT_EQ(start, 1u);
    EXPECT_EQ(m.fsm->initialRuleStateX("g.none"), 0u);
    Array<unsigned long long> states = m.walk({"a"});
    states[0] = start;
    EXPECT_EQ(texts(m.fsm->getRuleParse(states, {"a"})->getTags()), (Sentence{"A", "to"}));
    states[0] = 3;
    EXPECT_THAT(thrown([&] { m.fsm->getRuleParse(states, {"a"}); }),
                testing::StartsWith("IllegalArgumentException"));

    // The words of a grammar are known even if none of its rules is enabled.
    m.set->getGrammar("g")->setEnabled("r", false);
    m.set->commit();
    const Ref<FsmGrammarSet> mute(new FsmGrammarSet(m.set.get(), m.vocab.get(), 0));
    EXPECT_EQ(thrown([&] {
                  mute->getRuleParse(Array<unsigned long long>{0, 5}, {"a"});
              }),
              "IllegalArgumentException: Illegal state sequence");
}

TEST(FsmGrammarSet, findsParsesAmongManyEmptyWays) {
    // The rule is ([a] | [b]) n times and then x y, or the same and then x z.
    const auto half = [](const char* last) {
        Array<Ref<IRule>> parts;
        for (int i = 0; i < 60; ++i)
            parts.pushBack(alt({count(token("a"), 2), count(token("b"), 2)}));
        parts.pushBack(token("x"));
        parts.pushBack(token(last));
        return Ref<IRule>(new RuleSequence(parts));
    };
    const Machine m({{"r", alt({half("y"), half("z")})}});
    EXPECT_EQ(texts(dynamicCast<RuleParse>(m.fsm->getRuleParse(m.walk({"x", "y"}), {"x", "y"}))
                        ->getTokens()),
              (Sentence{"x", "y"}));

    // The rule is (a | a a)* x | (a | a a)* y.
    const auto loop = [](const char* last) {
        return seq({count(alt({token("a"), seq({token("a"), token("a")})}), 4), token(last)});
    };
    const Machine loops({{"r", alt({loop("x"), loop("y")})}});
    Array<String> words(60u, "a");
    words.pushBack("y");
    EXPECT_EQ(loops.fsm->getRuleParse(loops.walk(words), words)->getTokens(), words);

    // If the time grew with the square of the length, this would take minutes.
    const Ref<IRule> row = count(tag(name("NULL"), "t"), IRuleCount::Times, 65535, 65535);
    const Machine rows({{"r", seq({row, row, token("x")})}});
    EXPECT_EQ(rows.fsm->getRuleParses({"x"})[0]->getTags().size(), 2 * 65535);
}

TEST(FsmGrammarSet, followsLongRepeatsOfOptionalWords) {
    // Each word may belong to any round of the loop, and any later round may follow. Trying one
    // after the other would take half a minute.
    const Ref<IRule> round = seq({count(token("a"), 2), count(token("b"), 2)});
    const Machine m({{"r", count(tag(round, "t"), IRuleCount::Between, 0, 1000)}});
    Array<String> words;
    for (int i = 0; i < 50; ++i) {
        words.pushBack("a");
        words.pushBack("b");
    }
    EXPECT_EQ(m.fsm->getRuleParse(m.walk(words), words)->getTags().size(), 50);
}

TEST(FsmGrammarSet, endsOnRulesThatMultiplyWithoutWords) {
    NamedRules rules;
    for (int i = 0; i < 40; ++i) {
        const std::string next = "r" + std::to_string(i + 1);
        rules.emplace_back("r" + std::to_string(i), seq({name(next.c_str()), name(next.c_str())}));
    }
    const Array<Ref<IRule>> optionalWords(10u, count(token("a"), 2));
    rules.emplace_back("r40", RuleSequence::construct(optionalWords));
    const Machine m(rules);
    EXPECT_EQ(thrown([&] { m.fsm->arcs(0); }), "Exception: State space overflow");
    EXPECT_EQ(thrown([&] { m.fsm->cost(0); }), "Exception: State space overflow");

    // A word leads to thousands of places at once, and each of them to thousands of others.
    NamedRules optional;
    for (int i = 0; i < 12; ++i) {
        const Ref<IRule> next = name(("r" + std::to_string(i + 1)).c_str());
        optional.emplace_back("r" + std::to_string(i), seq({count(next, 2), next}));
    }
    optional.emplace_back("r12", count(token("a"), 2));
    const Machine wide(optional);
    EXPECT_EQ(wide.costOf({"a", "a", "a"}).raw(), 0);

    // The phrases begin in the same way, may end there, and lead back to all of them.
    const Array<Ref<IRule>> phrases(1500u, seq({token("a"), count(token("b"), 2)}));
    const Machine repeated({{"r", count(new RuleAlternatives(phrases), 3)}});
    const Array<String> words{"a", "a", "b", "a"};
    EXPECT_EQ(repeated.fsm->getRuleParse(repeated.walk(words), words)->getTokens(), words);
    EXPECT_EQ(repeated.costOf({"a", "a"}).raw(), 0);
}

TEST(FsmGrammarSet, followsLongChainsOfRules) {
    NamedRules rules;
    for (int i = 0; i < 30000; ++i) {
        rules.emplace_back("r" + std::to_string(i), name(("r" + std::to_string(i + 1)).c_str()));
    }
    rules.emplace_back("r30000", count(token("a"), 2));
    const Machine m(rules);
    EXPECT_EQ(m.costOf({"a"}).raw(), 0);
    EXPECT_EQ(m.costOf({}).raw(), 0);
    EXPECT_THAT(thrown([&] { m.parse({"a"}); }), testing::HasSubstr("Nested too deeply"));
}

TEST(FsmGrammarSet, leavesWordsOutThatTheVocabularyLacks) {
    const Machine m({{"r", alt({token("a"), token("x")})}}, "a");
    EXPECT_THAT(m.fsm->getVocXMap(), ElementsAre(0, VOCABINDEXNULL));
    EXPECT_EQ(m.fsm->arcs(0)->size(), 1);
    EXPECT_THAT(texts(m.fsm->getTopLevelRuleNames()), ElementsAre("g.r"));
    EXPECT_THAT(FsmGrammarSetCompact(m.fsm.get()).toString().utf8(), testing::HasSubstr("<Fsm>"));
    EXPECT_EQ(m.fsm->getStats(), "nStates = 2\nnArcs   = 1\nmaxFan  = 1\navFan   = 0.500000\n");
}

TEST(FsmGrammarSet, outlivesLaterCompilations) {
    const Machine m({{"r", seq({token("a"), token("b")})}});
    m.fsm->arcs(0);
    m.set->getGrammar("g")->setRule("r", token("c").get(), true);
    m.set->commit();
    EXPECT_EQ(m.costOf({"a", "b"}).raw(), 0);

    // The words of the new grammar get the numbers that those of the removed one had.
    m.set->removeGrammar("g");
    m.set->commit();
    const Ref<IRuleGrammar> other = RuleGrammar::construct("other", m.set.get());
    other->setRule("r", seq({token("b"), token("x")}).get(), true);
    other->setEnabled(true);
    m.set->commit();
    EXPECT_EQ(m.parse({"a", "b"}),
              "RuleParse(<g.r>, RuleSequence([RuleToken(\"a\"), RuleToken(\"b\")]))");
}

TEST(FsmGrammarSetCompact, numbersStatesAsTheyAreMet) {
    const Machine m(
        {{"r", seq({alt({token("a"), token("b")}), name("s"), token("c")})}, {"s", token("b")}});
    FsmGrammarSetCompact compact(m.fsm.get());
    EXPECT_EQ(thrown([&] { compact.cost(0); }), "IndexOutOfBoundsException: ");
    compact.setUsableBits(22);
    EXPECT_EQ(compact.initial(), 0u);
    EXPECT_EQ(compact.initialRuleStateX("g.r"), 1u);

    // Another iterator is at work in the same arcs. It must not be disturbed.
    const Ref<FsmArcIterator> wrapped = m.fsm->arcs(0);
    wrapped->nextArc(false);
    const Ref<FsmArcIterator> arcs = compact.arcs(0);
    EXPECT_TRUE(wrapped->valid);
    EXPECT_EQ(arcs->next, 2u);
    EXPECT_TRUE(arcs->nextArc(false));
    EXPECT_EQ(arcs->next, 2u);
    EXPECT_EQ(compact.arcs(2)->next, 3u);
    EXPECT_EQ(compact.arcs(3)->next, 4u);
    EXPECT_EQ(compact.cost(3), WORSTSCORE);
    EXPECT_EQ(compact.cost(4).raw(), 0);
    EXPECT_EQ(RuleGrammar::toStringDebug(
                  compact.getRuleParse(Array<int>{0, 2, 3, 4}, {"a", "b", "c"}).get()),
              m.parse({"a", "b", "c"}));
}

TEST(FsmGrammarSet, restoresItselfFromItsSet) {
    FsmGrammarSet::registerClassForDeserialization();
    GrammarSet::registerClassForDeserialization();
    CFGTokenVocab::registerClassForDeserialization();
    RuleGrammar::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    VocabBase::registerClassForDeserialization();
    const Machine m({{"r", seq({token("a"), token("b")})}});
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(m.fsm); });
    Ref<FsmGrammarSet> copy;
    read<FsmGrammarSet, Vocab*, Vocab*>(streamOver(bytes).get(), copy, nullptr, nullptr);
    EXPECT_EQ(RuleGrammar::toStringDebug(copy->getRuleParses({"a", "b"})[0].get()),
              m.parse({"a", "b"}));

    FsmGrammarSetCompact::registerClassForDeserialization();
    const Ref<FsmGrammarSetCompact> compact(new FsmGrammarSetCompact(m.fsm.get()));
    const std::string compactBytes =
        written([&](ObjectOutputStream* out) { out->writeReference(compact); });
    Ref<FsmGrammarSetBase> compactCopy;
    read<FsmGrammarSetBase, Vocab*, Vocab*>(streamOver(compactBytes).get(), compactCopy, nullptr,
                                            nullptr);
    EXPECT_EQ(compactCopy->arcs(compactCopy->initial())->next, 1u);
}
