/*
 * Checks the records of paths and the search for the cheapest path that two machines share. A path
 * holds parallel arrays with a cost, state, label and operation per step, and a final cost beside
 * them. Small machines are compared with exact sums or with a full list of their words. Larger
 * ones test limits that such a list cannot reach, above all cycles with negative costs, for which
 * there is no cheapest path unless repetition is limited.
 */
#include <numeric>

#include "Machines.h"
#include "fsm/FsmPath.h"

namespace QEL {
namespace {

ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

std::string wordsOf(const FsmPath& path) {
    std::string text;
    // Works for vocabularies in which a is number 0, b is 1 and so on. Steps without a word add
    // nothing.
    for (unsigned int label : path.labels) {
        if (label != VOCABINDEXNULL) text += static_cast<char>('a' + label);
    }
    return text;
}

TEST(FsmPath, growsAndPrints) {
    const Ref<Vocab> vocab = letters();
    FsmPath path(vocab.get());
    // Setting step 3 of an empty path makes the steps 0 to 2 as well, with no state.
    path.set(3, raw(1), 7, 1, FsmPath::Match);
    EXPECT_EQ(path.states,
              (Array<unsigned long long>{FSMSTATENULL, FSMSTATENULL, FSMSTATENULL, 7}));
    path.set(1, raw(1), 3, VOCABINDEXNULL, FsmPath::Insertion);
    path.set(4, raw(1), 9, 2, 9);
    // Steps never set, here 0 and 2, are not printed. In "c/99?" the first 9 is the state. The
    // second is the operation, which has no sign of its own and appears as a number with a
    // question mark.
    EXPECT_STREQ(path.toString(true).utf8(), "<NULL>/3+ b/7. c/99? ");
    EXPECT_STREQ(path.toString(false).utf8(), "<NULL>/+ b/. c/9? ");
}

TEST(FsmIslandPath, takesOverWhatWasCollectedBackwards) {
    const Ref<Vocab> vocab = letters();
    FsmIslandPath path(vocab.get(), vocab.get());
    EXPECT_STREQ(path.toString().utf8(),
                 "<FsmIslandPath n=\"0\" totalCost=\"0.000000\" start=\"0\" end=\"0\">\n"
                 "</FsmIslandPath>\n");
    // The last entries become the first step. The operations follow from the labels: 1 for equal
    // ones, 4 for the middle pair 2 and 5, which prints as S.
    path.setArraysReverse({raw(0), raw(0), raw(256)}, {10, 20, 30}, {1, 2, 3}, {1, 5, 3});
    EXPECT_EQ(path.operations, (Array<unsigned char>{1, 4, 1}));
    EXPECT_THAT(path.toString().utf8(),
                testing::HasSubstr("\">\n  <PathItem inpToken=\"d\" fsmToken=\"d\" op=\".\" "
                                   "toState=\"30\" cost=\"1.000000\" />\n"
                                   "  <PathItem inpToken=\"c\" fsmToken=\"f\" op=\"S\""));
    // The base class takes just one label, the input's, so the step has no word on the machine's
    // side.
    path.FsmPath::set(3, raw(0), 40, 0, FsmPath::Insertion);
    EXPECT_THAT(path.toString().utf8(),
                testing::HasSubstr("inpToken=\"a\" fsmToken=\"<NULL>\" op=\"+\""));
    // The arrays must have equal lengths; here the costs are empty.
    EXPECT_THROW(path.setArraysReverse({}, {1}, {1}, {1}), IllegalArgumentException);
}

TEST(BestPath, addsBothMachines) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(), {{0, "a", 256, 1}, {1, "b", 256, 2}}, {{2, 128}});
    const Ref<FsmGraph> rescoring = graphOf(vocab.get(), {{0, "a", 512, 1}, {1, "b", 0, 1}}, {{1}});
    const ModelScore one = raw(256);
    const Ref<FsmPath> path = graph->bestPath(rescoring.get(), one, one, one, one, raw(64));
    EXPECT_STREQ(path->toString(true).utf8(), "a/1. b/2. ");
    // A step adds both arc costs and the penalty of 64 per word: 256 + 512 + 64 = 832, then 256 +
    // 0 + 64 = 320. The final cost is kept apart.
    EXPECT_EQ(path->costs, (Array<ModelScore>{raw(832), raw(320)}));
    EXPECT_EQ(path->finalCost, raw(128));
    EXPECT_EQ(path->startState, 0u);

    // In the other vocabulary, words have other numbers, and one is missing at first.
    const Ref<VocabBase> other = VocabBase::construct(true);
    // Here z is 0, b is 1 and a is 2, so labels must be matched by word. The missing words c to y
    // lead to an exception although no arc uses them.
    for (const char* word : {"z", "b", "a"}) other->put(word);
    const Ref<FsmGraph> renumbered =
        graphOf(other.get(), {{0, "a", 512, 1}, {1, "b", 0, 1}}, {{1}});
    EXPECT_THROW(graph->bestPath(renumbered.get(), one, one, one, one, raw(64)), Exception);
    for (char c = 'c'; c <= 'y'; ++c) other->put(String(std::string(1, c).c_str()));
    EXPECT_EQ(graph->bestPath(renumbered.get(), one, one, one, one, raw(64))->costs, path->costs);

    // An empty machine has no initial state and is refused. Two machines without a common word are
    // valid, but their path has the worst final cost.
    for (const auto& [a, b] : {std::pair(graph, Ref<FsmGraph>(new FsmGraph(vocab.get(), nullptr))),
                               std::pair(Ref<FsmGraph>(new FsmGraph(vocab.get(), nullptr)), graph),
                               std::pair(graphOf(vocab.get(), {{0, "c", 0, 1}}, {{1}}), graph)}) {
        if (a->initial() != FSMSTATENULL && b->initial() != FSMSTATENULL) {
            EXPECT_EQ(a->bestPath(b.get(), one, one, one, one, raw(0))->finalCost, WORSTSCORE);
        } else {
            EXPECT_THROW(a->bestPath(b.get(), one, one, one, one, raw(0)), Exception);
        }
    }
}

TEST(BestPath, findsTheCheapestWordsOfTwoMachines) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(21);
    int foundN = 0;
    for (int round = 0; round < 500; ++round) {
        // The lists of words stop at 6 letters, so the comparison needs a machine a without longer
        // words. One of 7 states without cycles meets this, as its paths have at most 6 arcs.
        const Ref<FsmGraph> a = randomGraph(random, vocab.get(), {7, 14, 2, true});
        const Ref<FsmGraph> b = randomGraph(random, vocab.get(), {4, 12, 2});
        const Language aLanguage = languageOf(a.get(), 6), bLanguage = languageOf(b.get(), 6);
        const int penalty = round % 3 - 1;
        int best = WORSTSCORE.raw();
        for (const auto& [text, cost] : aLanguage) {
            const auto at = bLanguage.find(text);
            if (at == bLanguage.end()) continue;
            // The first two weights of the call below belong to b and are 2.0, the next two belong
            // to a and are 1.0. The penalty of -1, 0 or 1 counts once per letter.
            best = std::min(best, cost + 2 * at->second + penalty * static_cast<int>(text.size()));
        }
        const Ref<FsmPath> path =
            a->bestPath(b.get(), raw(512), raw(512), raw(256), raw(256), raw(penalty));
        ModelScore total = path->finalCost;
        for (ModelScore cost : path->costs) total += cost;
        // Without a common word, the final cost alone must equal the worst score.
        ASSERT_EQ(total.raw(), best) << round;
        if (best == WORSTSCORE.raw()) continue;
        ++foundN;
        ASSERT_TRUE(aLanguage.contains(wordsOf(*path)) && bLanguage.contains(wordsOf(*path)));
    }
    // Guards against random machines that hardly ever share a word, which would leave little
    // tested.
    EXPECT_GT(foundN, 100);
}

TEST(BestPath, endsWhereCyclesPay) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(22);
    const ModelScore one = raw(256);
    for (int round = 0; round < 300; ++round) {
        const Ref<FsmGraph> a = randomGraph(random, vocab.get(), {5, 12, 2});
        const Ref<FsmGraph> b = randomGraph(random, vocab.get(), {5, 12, 2});
        // Each word earns 100, so a cycle can make a path cheaper with every round. The two
        // machines have 5 * 5 = 25 pairs of states, and the limit of 26 rules out going round for
        // long.
        const Ref<FsmPath> path = a->bestPath(b.get(), one, one, one, one, raw(-100));
        ASSERT_LE(path->labels.size(), 26);
    }
    // Searching for the best path without repeated states in such a large machine would take years.
    const Ref<FsmGraph> a = randomGraph(random, vocab.get(), {150, 600, 5});
    const Ref<FsmGraph> b = randomGraph(random, vocab.get(), {50, 750, 5});
    // The search must still return a long path where each word earns 10.0, among 150 * 50 = 7500
    // pairs of states.
    EXPECT_GT(a->bestPath(b.get(), one, one, one, one, raw(-2560))->labels.size(), 100);
}

// A cycle with a negative cost must not change the costs of the path behind it.
TEST(BestPath, correctsCostsBehindCyclesThatPay) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(23);
    // Accepts any row of a and b at no cost, so the totals come from the other machine alone.
    const Ref<FsmGraph> any = graphOf(vocab.get(), {{0, "a", 0, 0}, {0, "b", 0, 0}}, {{0}});
    const ModelScore one = raw(256);
    for (int round = 0; round < 50; ++round) {
        const Ref<FsmGraph> graph = randomGraph(random, vocab.get(), {60, 300, 2, true});
        graph->setCost(59, raw(0));
        const auto totalOf = [&](const FsmPath& path) {
            return std::accumulate(path.costs.begin(), path.costs.end(), path.finalCost);
        };
        const Ref<FsmPath> plain = graph->bestPath(any.get(), one, one, one, one, raw(0));
        // Loops that earn 3 per round are added at the states 0, 7 and so on up to 56. The total
        // must equal the one without them: a gain from a loop must not remain in the costs of
        // later steps.
        for (unsigned s = 0; s < 60; s += 7) graph->put(s, 0, VOCABINDEXNULL, raw(-3), s);
        const Ref<FsmPath> path = graph->bestPath(any.get(), one, one, one, one, raw(0));
        ASSERT_EQ(totalOf(*path), totalOf(*plain)) << round;
    }
}

// A forbidden arc must not get a good cost when it is multiplied by the weight.
TEST(BestPath, keepsForbiddenArcsForbidden) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(), {{0, "a", WORSTSCORE.raw(), 1}, {0, "b", 1000, 1}}, {{1}});
    const Ref<FsmGraph> rescoring =
        graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "b", WORSTSCORE.raw() - 5000, 1}}, {{1}});
    const ModelScore one = raw(256);
    // The path with b costs 2 * 1000 - 5000 - 50 = -3050 relative to the worst score. It is barely
    // allowed and must win over the forbidden a.
    const Ref<FsmPath> path = graph->bestPath(rescoring.get(), one, one, raw(512), one, raw(-50));
    EXPECT_EQ(wordsOf(*path), "b");
}

}  // namespace
}  // namespace QEL
