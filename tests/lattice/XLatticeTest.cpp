/*
 * Tests the word graph XLattice: how it is built from a lattice or a hypothesis, its posteriors,
 * its pruning, questions about order, and its stored form. arcsOf turns the arcs of a graph into
 * short texts, which also pin down the order of the arcs and the numbers of the nodes.
 * computePosteriors writes logpost into the arcs and prune goes by these values, so the tests
 * compute them before they prune. posteriorsByPaths walks every path and supplies the numbers to
 * compare with.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "SampleLattice.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lattice/XLatticeIterator.h"

namespace QEL {
namespace {

using namespace sample;
using testing::ElementsAre;

// The logpost of an arc that lies on no complete path. It is positive, so exp() of it isn't a
// probability. As a power of two (2^22) it is exact in a float, and EXPECT_EQ can compare it.
constexpr double kUnreachable = 4194304.0;

// The defaults count the language cost once and without a penalty for words. The 0.5 is the
// penalty that noises and exits get, as the costs in isBuiltFromALattice show.
Ref<XLattice> graphOf(Lattice& lattice, float lmWeight = 1, float lmPenalty = 0) {
    return new XLattice(&lattice, 1, lmWeight, lmPenalty, 0.5f, 0, true);
}

/// Returns the beginning, end and word of each arc.
std::vector<std::string> arcsOf(const XLattice& graph) {
    std::vector<std::string> texts;
    for (const XLatticeArc& arc : graph.arcs) {
        texts.push_back(std::to_string(arc.leftX) + ">" +
                        (arc.rightX == LatticeIndexNULL ? "-" : std::to_string(arc.rightX)) + " " +
                        graph.getWord(arc).utf8());
    }
    return texts;
}

TEST(XLattice, isBuiltFromALattice) {
    const Ref<DictBase> dict = dictionary();
    // The first frame has two nodes, one path has no beginning, and the last frame has punctuation.
    const Ref<Lattice> words = lattice(dict.get(), {{0, kTwo, 50, 7, 100},
                                                    {1, kNoise, 50, -3, 1},
                                                    {22, kThree, 50},
                                                    {50, kOne, 90, 1, 20},
                                                    {90, kFour, 91, 0, 4, true}});
    // This cost has to turn up in the exit arc of the node, as (10 - 0.5) / 2 = 4.75.
    words->nodeAt(words->getFirstNode(9)).cost = ModelScore(10);
    const Ref<XLattice> graph(new XLattice(words.get(), 1, 2, 50, 0.5f, 1, true));
    EXPECT_THAT(arcsOf(*graph), ElementsAre("0>1 uh", "0>1 two", "1>2 one", "2>3 four",
                                            "3>4 (exit cost)", "2>4 (exit cost)"));
    EXPECT_EQ(graph->getFrameN(), 9);
    const auto costs = [&] {
        std::vector<float> result;
        for (const XLatticeArc& arc : graph->arcs) result.push_back(arc.cost);
        return result;
    };
    // Except for "one", each value is (language cost - penalty) / weight, with a weight of 2: "uh"
    // (1 - 0.5) / 2, "two" (100 - 50) / 2, "four" (4 - 1) / 2 with the penalty for punctuation,
    // and the second exit (0 - 0.5) / 2. For "one", (20 - 50) / 2 would be -15, but 0 is expected.
    EXPECT_THAT(costs(), ElementsAre(0.25f, 25, 0, 1.5f, 4.75f, -0.25f));
    // The noise was given a score of -3, which the arc must not take over.
    EXPECT_EQ(graph->arcs[0].score, 0);
    // Ten units of time make a frame. "four" lasts from 90 to 91, so it begins and ends in frame
    // 9, while "one" ends in frame 8, just before it.
    EXPECT_EQ(graph->arcs[3].getFromX(*graph), 9);
    EXPECT_EQ(graph->arcs[3].getToX(*graph), 9);
    EXPECT_EQ(graph->arcs[2].getToX(*graph), 8);

    // With a weight of 0, the language doesn't count. But if a sentence can't end in a state, this
    // still holds.
    words->nodeAt(words->getFirstNode(9)).cost = WORSTSCORE;
    // WORSTSCORE removes the exit arc "3>4" altogether, although the weight is 0.
    const Ref<XLattice> deaf = graphOf(*words, 0);
    EXPECT_THAT(arcsOf(*deaf),
                ElementsAre("0>1 uh", "0>1 two", "1>2 one", "2>3 four", "2>4 (exit cost)"));
    for (const XLatticeArc& arc : deaf->arcs) EXPECT_EQ(arc.cost, 0);
}

TEST(XLattice, isBuiltFromAHypothesis) {
    const Ref<DictBase> dict = dictionary();
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    hypo->put(kOne, false, 10, 24, ModelScore(30), ModelScore(40), 0, ModelScore(1), false);
    hypo->put(kNoise, true, 25, 29, ModelScore(5), ModelScore(0), 0, ModelScore(1), false);
    const Ref<XLattice> graph(new XLattice(hypo.get(), dict.get(), 1, 2, 50, 0.5f, 0));
    EXPECT_THAT(arcsOf(*graph), ElementsAre("0>1 one", "1>2 uh"));
    EXPECT_EQ(graph->nodes[1].frameX, 25);
    // This is (40 - 50) / 2: unlike "one" in the lattice above, a cost below the penalty stays
    // negative here.
    EXPECT_EQ(graph->arcs[0].cost, -5);
    // There is only one path, so its probability is 1 and the logarithm 0.
    EXPECT_EQ(graph->arcs[0].logpost, 0);
    graph->markAsFiller("one");
    EXPECT_TRUE(graph->arcs[0].isFiller);
    EXPECT_EQ(messageOf([&] {
                  XLattice(Ref<Hypo>(new Hypo(dict.get())).get(), dict.get(), 1, 1, 0, 0, 0);
              }),
              "HypoIterator::getFrom");
}

/// Computes the posteriors by listing all paths from the beginning to the end.
std::vector<double> posteriorsByPaths(const XLattice& graph, double scale) {
    // The posterior of an arc is the sum of exp(-cost / scale) over the paths through it, divided
    // by the sum over all paths. With a scale of 3, paths of cost 4 and 7 weigh 1 to exp(-1), so
    // the second gets 0.2689. The graph needs a complete path, or this divides 0 by 0, and it must
    // have no circle, or the recursion doesn't end.
    std::vector<double> sums(static_cast<std::size_t>(graph.getArcN()));
    double total = 0;
    std::vector<int> path;
    const std::function<void(int, double)> walk = [&](int node, double cost) {
        // The last node is the end. A path that stops at another node adds nothing.
        if (node == graph.getNodeN() - 1) {
            const double p = std::exp(-cost / scale);
            total += p;
            for (int a : path) sums[static_cast<std::size_t>(a)] += p;
            return;
        }
        for (int a : graph.nodes[node].outArcs) {
            const XLatticeArc& arc = graph.arcs[a];
            path.push_back(a);
            // The cost must be put together as computePosteriors does it, with language weight and
            // penalties, or the results can't agree.
            walk(arc.rightX, cost + static_cast<double>(arc.score + graph.lmWeight * arc.cost +
                                                        arc.getPenalty(graph.getPenalties())));
            path.pop_back();
        }
    };
    walk(0, 0);
    for (double& sum : sums) sum /= total;
    return sums;
}

TEST(XLattice, hasThePosteriorsOfAllPaths) {
    const Ref<DictBase> dict = dictionary();
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round) {
        const Ref<Lattice> words = randomLattice(random, dict.get(), 12, 7);
        const Ref<XLattice> graph = graphOf(*words, 0.5f, 2);
        // The scale of 15 has to be the same here, in posteriorsByPaths and in calcLikelihood.
        graph->computePosteriors(15);
        const std::vector<double> expected = posteriorsByPaths(*graph, 15);
        for (int a = 0; a < graph->getArcN(); ++a) {
            // An arc off all paths would hold kUnreachable, whose exp() is infinite, so this also
            // demands that each arc of a new graph lies on a path.
            ASSERT_NEAR(std::exp(static_cast<double>(graph->arcs[a].logpost)),
                        expected[static_cast<std::size_t>(a)], 1e-5);
        }
        EXPECT_NEAR(graph->calcLikelihood(15), graph->getLikelihood(), 1e-9);
    }
}

TEST(XLattice, knowsWhatCannotBeReached) {
    // With `true` the copy gets the arcs too; with `false` it would be empty.
    const Ref<XLattice> graph(new XLattice(
        graphOf(*lattice(dictionary().get(), {{0, kOne, 50, 2}, {0, kTwo, 50, 2}})).get(), true));
    graph->computePosteriors(1);
    EXPECT_NEAR(graph->arcs[0].logpost, -std::log(2.0), 1e-6);
    EXPECT_EQ(graph->posteriorScale, 1);
    XLatticeArc lost = graph->arcs[0];
    // An arc that leads nowhere may be added, unlike one whose node number is out of range.
    lost.rightX = LatticeIndexNULL;
    graph->addArc(lost);
    graph->computePosteriors(1);
    EXPECT_EQ(graph->arcs.back().logpost, kUnreachable);
    // However low the threshold, the lost arc goes. "one", "two" and the exit arc stay.
    EXPECT_EQ(graph->prune(1e-5f), 1);
    EXPECT_EQ(graph->getArcN(), 3);
}

TEST(XLattice, prunesWhatIsImprobable) {
    const Ref<DictBase> dict = dictionary();
    const Ref<Lattice> words = lattice(dict.get(), {{0, kOne, 30, 5},
                                                    {30, kTwo, 90, 5},
                                                    {0, kThree, 40, 90},
                                                    {40, kFour, 90, 9},
                                                    {0, kNoise, 90, 12}});
    const Ref<XLattice> graph = graphOf(*words);
    for (float threshold : {0.0f, 1.0f, -0.5f}) {
        EXPECT_EQ(messageOf([&] { graph->prune(threshold); }), "0 < threshold < 1");
    }
    graph->computePosteriors(1);
    // By their scores, the paths cost 5 + 5 = 10, 90 + 9 = 99 and 12. The second is 89 worse than
    // the best and has only about exp(-89), so "three" and "four" go, and with them the node at
    // frame 4. The nodes behind it move up by one number.
    EXPECT_EQ(graph->prune(0.01f), 2);
    EXPECT_THAT(arcsOf(*graph), ElementsAre("0>2 uh", "0>1 one", "1>2 two", "2>3 (exit cost)"));
    // The exit arc lies on all paths and has a posterior of 1, yet it goes as well, since nothing
    // leads to it any more.
    EXPECT_EQ(graph->prune(0.99f), 4);  // No path has such a high probability.
    EXPECT_EQ(graph->getNodeN(), 1);
    EXPECT_EQ(Ref<XLattice>(new XLattice(graph.get(), false))->prune(0.5f), 0);
}

TEST(XLattice, selectsPosteriorsByRank) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph(
        new XLattice(graphOf(*lattice(dict.get(), {{0, kOne, 50}})).get(), false));
    // The empty copy has no nodes, and addArc refuses arcs to nodes that don't exist.
    graph->nodes.resize(2);
    std::mt19937 random(2);
    std::vector<double> sorted;
    for (int i = 0; i < 400; ++i) {
        XLatticeArc arc;
        arc.leftX = 0;
        arc.rightX = 1;
        // Gives values from 0 down to -9.99.
        arc.logpost = -static_cast<float>(random() % 1000) / 100;
        sorted.push_back(static_cast<double>(arc.logpost));
        graph->addArc(arc);
    }
    // Arcs that aren't on a path have no posterior.
    XLatticeArc deadEnd;
    deadEnd.leftX = 0;
    deadEnd.rightX = 1;
    for (int i = 0; i < 40; ++i) graph->addArc(deadEnd);
    std::sort(sorted.rbegin(), sorted.rend());
    for (int n : {10, 100, 250, 395}) {
        const auto found = static_cast<double>(graph->posteriorOfNthArc(n, 0.001f, 1e-6f));
        // The result may be an estimate, down to exp(-0.3), or 0.74, times the exact value of rank
        // n, counted from 0. The 40 dead ends must not shift the ranks.
        EXPECT_GE(found, std::exp(sorted[static_cast<std::size_t>(n)] - 0.3)) << n;
        EXPECT_LE(found, 1) << n;
    }
    // The last argument is a lower limit: rank 395 of 400 lies near exp(-9.9), far below 0.1.
    EXPECT_EQ(graph->posteriorOfNthArc(395, 0.001f, 0.1f), 0.1f);
    for (int n : {-1, 399, 400, 100000}) {
        EXPECT_EQ(graph->posteriorOfNthArc(n, 0.01f, 0.25f), 0.25f) << n;
    }
}

TEST(XLattice, knowsWhatFollowsWhat) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf(
        *lattice(dict.get(), {{0, kOne, 30}, {0, kTwo, 40}, {30, kThree, 90}, {40, kFour, 90}}));
    // The nodes are the beginning, frames 3 and 4, frame 9 and the end.
    EXPECT_TRUE(graph->isConnected());
    EXPECT_TRUE(graph->isConnected(3, 3));
    EXPECT_FALSE(graph->isConnected(1, 2));
    EXPECT_FALSE(graph->isConnected(4, 2));
    EXPECT_EQ(messageOf([&] { graph->isConnected(0, 5); }), "Illegal node index");
    const std::vector<std::string> arcs = arcsOf(*graph);
    ASSERT_THAT(arcs,
                ElementsAre("0>2 two", "0>1 one", "1>3 three", "2>3 four", "3>4 (exit cost)"));
    EXPECT_TRUE(graph->isPrecedent(1, 2));
    EXPECT_FALSE(graph->isPrecedent(0, 2));
    EXPECT_TRUE(graph->isPrecedent(2, 2));
    EXPECT_EQ(messageOf([&] { graph->isPrecedent(0, LatticeIndexNULL); }), "Illegal arc index");
    EXPECT_EQ(messageOf([&] { graph->isPrecedent(5, 0); }), "Arc index out of range");
    // The refused arc must leave the graph as it was, which the comparison with `arcs` checks.
    XLatticeArc astray = graph->getArc(0);
    astray.rightX = graph->getNodeN();
    EXPECT_EQ(messageOf([&] { graph->addArc(astray); }), "Illegal node index");
    EXPECT_EQ(arcsOf(*graph), arcs);

    graph->computePosteriors(1);
    // One entry for each of the five arcs. Arc 2, "three", follows "one", which ends in "b"; arc
    // 0, "two", is followed by "four", which begins with "k". 0xFFFF means that there is no such
    // word.
    Array<unsigned short> before(5, 0), behind(5, 0);
    graph->findLeftRightCtxs(before, behind);
    const auto unit = [&](const char* name) { return dict->getInstMap()->getIndices(name)[0]; };
    EXPECT_EQ(before[2], unit("b"));
    EXPECT_EQ(behind[0], unit("k"));
    EXPECT_EQ(before[0], 0xFFFF);
    EXPECT_EQ(behind[2], 0xFFFF);

    // The same graph, but two inner nodes have exchanged their numbers.
    std::swap(graph->nodes[1], graph->nodes[2]);
    for (XLatticeArc& arc : graph->arcs) {
        for (int* end : {&arc.leftX, &arc.rightX}) {
            // 3 - 1 = 2 and 3 - 2 = 1, so this swaps the two numbers.
            if (*end == 1 || *end == 2) *end = 3 - *end;
        }
    }
    graph->sortNodes();
    EXPECT_EQ(arcsOf(*graph), arcs);
    // Arc 2 already leads from node 1 to node 3, so this one closes a circle. addArc accepts it,
    // and only sortNodes notices.
    XLatticeArc back;
    back.leftX = 3;
    back.rightX = 1;
    graph->addArc(back);
    EXPECT_EQ(messageOf([&] { graph->sortNodes(); }), "XLattice: arcs lead round in a circle");
}

TEST(XLattice, isStored) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph =
        graphOf(*lattice(dict.get(), {{0, kOne, 30, 4}, {30, kThree, 90}, {0, kOneLong, 90, 7}}));
    graph->computePosteriors(3);
    const auto bytesOf = [](const XLattice& x) {
        return written([&](ObjectOutputStream* out) { x.write(out); });
    };
    const std::string bytes = bytesOf(*graph);
    const Ref<XLattice> again = XLattice::readAndConstruct(streamOver(bytes).get(), dict.get());
    EXPECT_EQ(bytesOf(*again), bytes);
    EXPECT_EQ(again->toString(), graph->toString());
    EXPECT_EQ(Ref<XLattice>(new XLattice(graph.get(), false))->toString(),
              "<XLattice arcN=\"0\" nodeN=\"0\" >\n</XLattice>\n");
    // The paths cost 4 and 7 and the scale is 3, so this arc has exp(-1) / (1 + exp(-1)) =
    // 0.268941.
    EXPECT_EQ(XLatticeArcIterator(graph.get(), graph->nodes[0].outArcs).toString(),
              "<XLatticeArcIterator wordX=\"1\" word=\"one\" leftNodeX=\"0\" rightNodeX=\"2\" "
              "toFrameX=\"9\" score=\"7.000000\" cost=\"0.000000\" penalty=\"0.000000\" "
              "post=\"0.268941\" />\n");
    // Whatever can be read from damaged bytes must stand these calls, which follow the stored
    // numbers of nodes, arcs and words.
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<XLattice> read =
            XLattice::readAndConstruct(streamOver(damaged).get(), dictionary().get());
        read->toString();
        read->sortNodes();
        read->computePosteriors(1);
        read->prune(0.01f);
    });
}

}  // namespace
}  // namespace QEL
