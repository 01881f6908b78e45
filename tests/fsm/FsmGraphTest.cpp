/*
 * Checks a machine stored as states with sorted arcs: building, searching, combining, storing and
 * sorting it. Small graphs have their arcs compared exactly. Random graphs are judged by their
 * language, a map from each accepted word to its lowest cost, which must agree with the same
 * operation done on the maps. Costs are raw integers, with 256 for 1.0, and 4294967295 as a label
 * means that the arc has no word on that side.
 */
#include "Machines.h"
#include "base/StreamBytes.h"
#include "fsm/FsmGraph.h"

namespace QEL {
namespace {

using testing::ElementsAre;

ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

/// Returns each arc of a state as "label/output/cost>target".
std::vector<std::string> arcsOf(const Fsm* fsm, unsigned long long state) {
    std::vector<std::string> result;
    forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
        result.push_back(std::to_string(arc.inpLabel) + "/" + std::to_string(arc.outLabel) + "/" +
                         std::to_string(arc.cost.raw()) + ">" + std::to_string(arc.next));
    });
    return result;
}

// Arcs are ordered by input label, output label and target. The search for a label relies on this
// order.
TEST(FsmGraph, keepsArcsSorted) {
    FsmGraph graph(nullptr, nullptr);
    EXPECT_EQ(graph.initial(), FSMSTATENULL);
    EXPECT_FALSE(graph.arcs(5)->begin());
    graph.put(5, 7, 1, raw(0), 2);
    graph.put(5, 3, 0, raw(0), 4);
    graph.put(5, 7, 0, raw(0), 9);
    graph.put(5, 7, 1, raw(0), 1);
    graph.put(5, 7, 0, raw(8), 9);  // Stands before the other arc with the same labels and target.
    // The first state put becomes the initial one. State 2 is so far just a target and has the
    // worst score, as it is not final.
    EXPECT_EQ(graph.initial(), 5u);
    EXPECT_EQ(graph.cost(2), WORSTSCORE);
    EXPECT_THAT(arcsOf(&graph, 5),
                ElementsAre("3/0/0>4", "7/0/8>9", "7/0/0>9", "7/1/0>1", "7/1/0>2"));

    const Ref<FsmArcIterator> arc = graph.arcs(5);
    EXPECT_TRUE(arc->seekLabel(7));
    EXPECT_EQ(arc->cost, raw(8));
    // Adding states moves the lists of arcs, but iterators stay valid.
    for (unsigned s = 10; s < 100; ++s) graph.putState(s);
    // With true, nextArc stays within the label. From the arc with cost 8, three more arcs with
    // label 7 follow, the last of them leading to state 2.
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(arc->nextArc(true));
    EXPECT_EQ(arc->next, 2u);
    EXPECT_FALSE(arc->nextArc(true));
    EXPECT_FALSE(arc->seekLabel(5));

    // The arguments are source, target and label. No arc with label 3 leads to 9, while both arcs
    // with label 7 to 9 go at once.
    EXPECT_FALSE(graph.removeArcs(5, 9, 3));
    EXPECT_TRUE(graph.removeArcs(5, 9, 7));
    EXPECT_THAT(arcsOf(&graph, 5), ElementsAre("3/0/0>4", "7/1/0>1", "7/1/0>2"));

    graph.removeAllElements();
    // Giving a state that does not exist the worst score changes nothing, so no state is made. A
    // real cost makes state 4, which also becomes the initial one.
    graph.setCost(9, WORSTSCORE);
    EXPECT_EQ(graph.getStateN(), 0u);
    graph.setCost(4, raw(0));
    EXPECT_EQ(graph.initial(), 4u);
}

TEST(FsmGraph, findsEveryLabel) {
    for (unsigned n = 0; n < 20; ++n) {
        FsmGraph graph(nullptr, nullptr);
        // The labels are 1, 1, 3, 3, 5, 5 and so on, with the index as target. An odd size leaves
        // the last label with a single arc.
        for (unsigned i = 0; i < n; ++i) graph.put(0, 2 * (i / 2) + 1, 0, raw(0), i);
        for (unsigned label = 0; label < 22; ++label) {
            const Ref<FsmArcIterator> arc = graph.arcs(0);
            const bool exists = label % 2 == 1 && label - 1 < n;
            ASSERT_EQ(arc->seekLabel(label), exists) << n << " arcs, label " << label;
            if (exists) {
                // The search must stop at the first arc of a pair. Label 3 belongs to the arcs 2
                // and 3, so the target must be 2.
                ASSERT_EQ(arc->next, label - 1);
            }
        }
    }
}

TEST(FsmGraph, takesWordsOfItsVocabularies) {
    const Ref<Vocab> input = letters(5), output = letters(1);
    FsmGraph graph(input.get(), output.get());
    graph.put(0, "b", raw(1), 1);
    graph.put(0, "d", "a", raw(1), 1);
    // The failing calls use state 7, which must not come into being. The count of 1 below proves
    // it, since the target 1 has no entry of its own either.
    EXPECT_THROW(graph.put(7, "x", raw(1), 1), NoSuchElementException);
    EXPECT_THROW(graph.put(7, "a", "x", raw(1), 1), IndexOutOfBoundsException);
    // Unlike put, putOutput adds an unknown word to a vocabulary that may grow. Here x becomes
    // number 1, behind a.
    graph.putOutput(0, "x", raw(1), 1);
    output->setExtendable(false);
    EXPECT_THROW(graph.putOutput(7, "y", raw(1), 1), NoSuchElementException);
    EXPECT_THAT(arcsOf(&graph, 0), ElementsAre("1/4294967295/1>1", "3/0/1>1", "4294967295/1/1>1"));
    EXPECT_EQ(graph.getStateN(), 1u);
    // The array starts too long and full of true, so the call must both fit it to the five input
    // words and clear old values. The labels in use are 1 and 3.
    Array<bool> used(10u, true);
    graph.getUsedWords(used);
    EXPECT_EQ(used, (Array<bool>{false, true, false, true, false}));
    FsmGraph bare(nullptr, nullptr);
    EXPECT_THROW(bare.put(0, "a", raw(0), 1), Exception);
    EXPECT_THROW(bare.put(0, "a", "a", raw(0), 1), Exception);
    EXPECT_THROW(bare.putOutput(0, "a", raw(0), 1), Exception);
}

TEST(FsmGraph, copiesWhatCanBeReached) {
    const Ref<Vocab> vocab = letters();
    // State 7 comes first and is the initial one. No path from it leads to 3, so the copy drops
    // that state.
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(), {{7, "a", 1, 9}, {9, "b", 2, 7}, {3, "a", 0, 7}}, {{9, 4}});
    const Ref<FsmGraph> copy = FsmGraph::copy(graph.get());
    EXPECT_EQ(copy->getStateN(), 2u);
    // States keep their numbers in the copy: 9 is found at the second position and not added as a
    // third.
    EXPECT_EQ(copy->putState(9), 1u);
    EXPECT_EQ(languageOf(copy.get(), 5), languageOf(graph.get(), 5));
    EXPECT_EQ(FsmGraph::copy(Ref<FsmGraph>(new FsmGraph(nullptr, nullptr)).get())->getStateN(), 0u);
}

TEST(FsmGraph, joinsWithoutDetours) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> a = graphOf(vocab.get(), {{0, "a", 0, 1}}, {{1}});
    const Ref<FsmGraph> b = graphOf(vocab.get(), {{0, "b", 0, 1}}, {{1}});
    a->join(b.get());
    // The states 0 and 1 of b become 2 and 3. The initial state gets a copy of the arc with b that
    // leads straight to the final state 1, so that no arc without a word is needed.
    EXPECT_THAT(arcsOf(a.get(), 0), ElementsAre("0/4294967295/0>1", "1/4294967295/0>1"));
    EXPECT_THAT(arcsOf(a.get(), 2), ElementsAre("1/4294967295/0>3"));

    const Ref<FsmGraph> c = graphOf(vocab.get(), {{0, "a", 2, 1}}, {{1, 5}});
    c->kleene();
    // The loop replaces a way back to the start: the final cost 5 and the arc cost 2 add up to 7.
    EXPECT_THAT(arcsOf(c.get(), 1), ElementsAre("0/4294967295/7>1"));
    EXPECT_THROW(c->join(Ref<FsmGraph>(new FsmGraph(nullptr, nullptr)).get()),
                 IllegalArgumentException);
}

/// The cheapest way to form each word from a word of a and one of b.
Language product(const Language& a, const Language& b, int length) {
    Language result;
    for (const auto& [x, xCost] : a) {
        for (const auto& [y, yCost] : b) {
            // Languages are listed up to a fixed length, so longer products would have no
            // counterpart in the graph's list.
            if (static_cast<int>(x.size() + y.size()) > length) continue;
            const auto [at, isNew] = result.emplace(x + y, xCost + yCost);
            // Different splits can form the same text, as "a" + "bb" and "ab" + "b" do, so the
            // lowest cost is kept.
            if (!isNew) at->second = std::min(at->second, xCost + yCost);
        }
    }
    return result;
}

Language sum(Language a, const Language& b) {
    for (const auto& [text, cost] : b) {
        const auto [at, isNew] = a.emplace(text, cost);
        if (!isNew) at->second = std::min(at->second, cost);
    }
    return a;
}

TEST(FsmGraph, combinesLanguages) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(3);
    for (int round = 0; round < 400; ++round) {
        const RandomShape shape{1 + round % 5, round % 9, 2};
        const Ref<FsmGraph> a = randomGraph(random, vocab.get(), shape);
        const Ref<FsmGraph> b = randomGraph(random, vocab.get(), shape);
        // The initial state need not be 0, so combining must ask for it.
        if (round % 3 == 0) b->setInitial(static_cast<unsigned>(round % shape.stateN));
        const int n = 4;
        const Language aLanguage = languageOf(a.get(), n), bLanguage = languageOf(b.get(), n);

        const Ref<FsmGraph> joined(new FsmGraph(*a));
        joined->join(b.get());
        ASSERT_EQ(languageOf(joined.get(), n), sum(aLanguage, bLanguage)) << round;
        // Joining or appending a graph to itself changes the operand while it is being read. A
        // join with itself must leave the language as it is.
        joined->join(joined.get());
        ASSERT_EQ(languageOf(joined.get(), n), sum(aLanguage, bLanguage)) << round;

        const Ref<FsmGraph> appended(new FsmGraph(*a));
        appended->append(b.get());
        ASSERT_EQ(languageOf(appended.get(), n), product(aLanguage, bLanguage, n)) << round;
        const Ref<FsmGraph> twice(new FsmGraph(*a));
        twice->append(twice.get());
        ASSERT_EQ(languageOf(twice.get(), n), product(aLanguage, aLanguage, n)) << round;

        const Ref<FsmGraph> block(new FsmGraph(vocab.get(), nullptr));
        // The state numbers move up by 100, and the initial state has to be set separately.
        block->copy(a.get(), 100);
        if (a->finalStates().empty()) continue;
        block->setInitial(100);
        ASSERT_EQ(languageOf(block.get(), n), aLanguage) << round;
    }
}

// In a determinised rule, some numbers only occur as targets. The next rule must begin behind them.
TEST(FsmGraph, copiesStatesBehindGaps) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> first =
        graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "b", 0, 3}, {3, "c", 0, 5}}, {{5}});
    // The bound is one more than the highest number, 5, not the count of states. If the next rule
    // began at 3, its e would leave the state that b leads to, and "be" would be accepted.
    EXPECT_EQ(first->getStateBound(), 6u);
    const Ref<FsmGraph> all(new FsmGraph(vocab.get(), nullptr));
    all->copy(first.get(), 0);
    all->copy(graphOf(vocab.get(), {{0, "e", 0, 1}}, {{1}}).get(), first->getStateBound());
    EXPECT_EQ(languageOf(all.get(), 4), (Language{{"bc", 0}}));
}

TEST(FsmGraph, combinesStatesWithTheHighestNumbers) {
    // Grammars use such numbers for some of their states.
    constexpr unsigned long long kMark = 1ULL << 63;
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> a(new FsmGraph(vocab.get(), nullptr));
    a->put(0, "a", ModelScore(0), 1);
    a->put(1, "b", ModelScore(0), kMark);
    a->setCost(kMark, ModelScore(0));
    const Ref<FsmGraph> b(new FsmGraph(vocab.get(), nullptr));
    b->put(0, "c", ModelScore(0), kMark);
    b->setCost(kMark, ModelScore(1));
    // Moving b up by the bound of a does not work here: 2^63 + 1 added to 2^63 wraps around to 1,
    // a state that a already uses.
    const Ref<FsmGraph> joined(new FsmGraph(*a));
    joined->join(b.get());
    EXPECT_EQ(languageOf(joined.get(), 4), (Language{{"ab", 0}, {"c", 256}}));
    a->append(b.get());
    EXPECT_EQ(languageOf(a.get(), 4), (Language{{"abc", 256}}));
}

TEST(FsmGraph, storesWords) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    vocab->put("w");
    FsmGraph graph(vocab.get(), nullptr);
    graph.put(0, "w", raw(128), 1);
    graph.setCost(1, raw(512));
    const std::string bytes = written([&](ObjectOutputStream* out) { graph.write(out); });
    EXPECT_EQ(bytes, fromHex("00000001 00000006 0000000000000000 00000002"
                             "0000000000000000 5F0AC723 00000001 4F000177 46 3F000000"
                             "0000000000000001 0000000000000001 40000000 00000000"));
    const std::string old = fromHex(
        "00000001 00000005 00000000 00000002 00000000 5F0AC723 00000001 4F000177 46 3F000000"
        "00000001 00000001 40000000 00000000");
    const auto read = [](const std::string& bytes, Vocab* vocab) {
        return Ref<FsmGraph>(checkedCast<FsmGraph>(
            FsmGraph::readAndConstruct(streamOver(bytes).get(), vocab, nullptr).get()));
    };
    // Both layouts must give the same graph. Words are stored as text, so w, which was number 0,
    // is added behind v as number 1.
    for (const std::string& stored : {bytes, old}) {
        const Ref<VocabBase> other = VocabBase::construct(true);
        other->put("v");
        const Ref<FsmGraph> copy = read(stored, other.get());
        EXPECT_EQ(other->getIndex("w"), 1u);
        EXPECT_STREQ(copy->toString().utf8(),
                     "<FsmGraph initial=\"0\">\n<FsmGraphState id=\"0\">\n"
                     "<FsmArc inpLabel=\"w\" cost=\"0.500000\" next=\"1\"/>\n</FsmGraphState>\n"
                     "<FsmGraphState id=\"1\" cost=\"2.000000\">\n</FsmGraphState>\n</FsmGraph>");
    }
    EXPECT_THROW(read(bytes, nullptr), Exception);
    // Printing also walks through the states and arcs of a damaged graph that was read without an
    // error.
    forEachDamage(bytes, [&](const std::string& damaged) {
        read(damaged, VocabBase::construct(true).get())->toString();
    });

    // Without arcs there are no words to look up, so no vocabulary is needed.
    const Ref<FsmGraph> empty = read(
        written([&](ObjectOutputStream* out) { FsmGraph(nullptr, nullptr).write(out); }), nullptr);
    EXPECT_EQ(empty->initial(), FSMSTATENULL);
    EXPECT_EQ(empty->getStateBound(), 0u);
    EXPECT_STREQ(empty->toString().utf8(), "<FsmGraph initial=\"-1\">\n</FsmGraph>");
}

TEST(FsmGraph, keepsItsArcsWhenItReadsMore) {
    const Ref<Vocab> vocab = letters();
    FsmGraph graph(vocab.get(), nullptr);
    // Of two arcs that differ just in cost, the later one stands first, so 256 comes before 128.
    // Reading must not turn this order around by inserting the arcs anew.
    for (int cost : {128, 256}) graph.put(0, "a", raw(cost), 1);
    const std::vector<std::string> arcs = arcsOf(&graph, 0);
    FsmGraph more(vocab.get(), nullptr);
    more.put(2, "a", raw(0), 1);
    const std::string bytes = written([&](ObjectOutputStream* out) { more.write(out); });
    graph.read(streamOver(bytes).get(), vocab.get(), nullptr);
    EXPECT_EQ(arcsOf(&graph, 0), arcs);
}

TEST(FsmGraph, findsWhatCameBeforeAStreamBrokeOff) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> stored = graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "b", 0, 1}}, {{1}});
    std::string bytes = written([&](ObjectOutputStream* out) { stored->write(out); });
    // Without the last byte, reading fails after both arcs have been taken in.
    bytes.pop_back();
    const Ref<Vocab> other = VocabBase::construct(true);
    // As b is already number 0, a becomes 1, and the arcs arrive in the order 1, 0. They must be
    // sorted even when reading ends with an exception, or the search by label would miss one.
    other->put("b");
    FsmGraph graph(other.get(), nullptr);
    EXPECT_THROW(graph.read(streamOver(bytes).get(), other.get(), nullptr), Exception);
    for (const char* word : {"a", "b"}) {
        EXPECT_TRUE(graph.arcs(0)->seekLabel(other->getIndex(word))) << word;
    }
}

TEST(FsmGraph, writesNothingOfWhatItCannotStore) {
    const Ref<Vocab> vocab = letters();
    // The arc without a word comes after one that could be stored, so the whole graph has to be
    // checked before the first byte is written.
    const Ref<FsmGraph> epsilon = graphOf(vocab.get(), {{0, "a", 0, 1}, {1, nullptr, 0, 2}}, {});
    FsmGraph output(vocab.get(), nullptr);
    output.put(0, 1, 1, raw(0), 1);
    FsmGraph input(nullptr, nullptr);
    input.put(0, 1, 1, raw(0), 1);
    for (const FsmGraph* graph : {epsilon.get(), &output, &input}) {
        const std::string bytes =
            written([&](ObjectOutputStream* out) { EXPECT_THROW(graph->write(out), Exception); });
        EXPECT_EQ(bytes, "");
    }
}

TEST(FsmGraph, sortsTopologically) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph = graphOf(
        vocab.get(),
        {{10, "b", 0, 20}, {10, "c", 0, 30}, {20, "a", 0, 40}, {30, "a", 0, 40}, {5, "a", 0, 5}},
        {{40, 3}});
    FsmGraph sorted(vocab.get(), nullptr);
    // State 10 becomes 0, 30 becomes 1, 20 becomes 2 and 40 becomes 3, so each arc leads to a
    // higher number. The loop at 5 does no harm, as it cannot be reached from 10.
    sorted.topologicSort(graph.get());
    EXPECT_THAT(arcsOf(&sorted, 0), ElementsAre("1/4294967295/0>2", "2/4294967295/0>1"));
    EXPECT_EQ(sorted.cost(3), raw(3));
    EXPECT_EQ(languageOf(&sorted, 5), languageOf(graph.get(), 5));

    FsmGraph untouched(vocab.get(), nullptr);
    // Now 20 and 40 form a cycle that can be reached. The target must still be empty after the
    // exception, as it is used again below.
    graph->put(40, 1, 1, raw(0), 20);
    EXPECT_THROW(untouched.topologicSort(graph.get()), IllegalArgumentException);
    EXPECT_EQ(untouched.getStateN(), 0u);

    const Ref<FsmGraph> chain(new FsmGraph(vocab.get(), nullptr));
    // Following such a chain with one nested call per state could exhaust the stack. The last
    // target, 300000, has no entry and is not counted.
    for (unsigned s = 0; s < 300000; ++s) chain->put(s, 0, 0, raw(0), s + 1);
    untouched.topologicSort(chain.get());
    EXPECT_EQ(untouched.getStateN(), 300000u);
}

}  // namespace
}  // namespace QEL
