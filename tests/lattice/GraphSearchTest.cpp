/*
 * Tests searches over word lattices: the best path under a finite state machine, merging and
 * relabelling, the weighted graph built from a lattice, and matching a network of words against a
 * text. Small lattices come from arcs whose places are ten times the frame plus the state, and
 * textOf and arcsOf turn results into short strings to compare. The fixture gives each test fresh
 * words and a fresh machine, which the test may change or replace, so the steps within one test
 * build on each other. Scores and costs are penalties, where lower is better.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "SampleLattice.h"
#include "base/IWriter.h"
#include "base/MessageOf.h"
#include "fsm/Machines.h"
#include "lattice/CnfNet.h"
#include "lattice/LatticeIterator.h"

namespace QEL {
namespace {

using namespace sample;
using testing::ElementsAre;

// Writes each item as word:from-to. The last frame is included, so a word from the node at frame 0
// to the node at frame 3 reads 0-2.
std::string textOf(const Hypo& hypo) {
    std::string text;
    for (int i = 0; i < hypo.items.size(); ++i) {
        const HypoItem& item = hypo.items[i];
        text += std::string(hypo.getWord(static_cast<unsigned short>(i)).utf8()) + ":" +
                std::to_string(item.from) + "-" + std::to_string(item.to) + " ";
    }
    return text;
}

// Writes each arc as left>right and its word, in the order of graph.arcs. An arc that has lost its
// right node shows a dash there.
std::vector<std::string> arcsOf(const XLattice& graph) {
    std::vector<std::string> texts;
    for (const XLatticeArc& arc : graph.arcs) {
        texts.push_back(std::to_string(arc.leftX) + ">" +
                        (arc.rightX == LatticeIndexNULL ? "-" : std::to_string(arc.rightX)) + " " +
                        graph.getWord(arc).utf8());
    }
    return texts;
}

Ref<XLattice> graphOf(const std::vector<Arc>& arcs, Dict* dict) {
    return new XLattice(lattice(dict, arcs).get(), 1, 1, 0, 0, 0, true);
}

/// The lattice has "one" or a noise, then "two" and "three". The machine accepts "one two" and
/// "two".
class LatticeSearchTest : public testing::Test {
protected:
    // Must stay before words and fsm, whose initializers use it, because members are set up in the
    // order of their declaration.
    Ref<DictBase> dict = dictionary();
    // The cost of 77 is one that the searches must replace by the cost from the machine.
    Ref<Lattice> words = lattice(dict.get(), {{0, kOne, 30, 10, 77},
                                              {0, kNoise, 30, 8, 77},
                                              {30, kTwo, 90, 5, 77},
                                              {30, kThree, 90, 1, 77}});
    // Costs are raw numbers here, with 256 for 1. So "two" costs 2 after "one" but 2560 / 256 = 10
    // at the start, and ending in state 2 costs 1.
    Ref<FsmGraph> fsm =
        QEL::graphOf(dict->getVocab().get(),
                     {{0, "one", 256, 1}, {1, "two", 512, 2}, {0, "two", 2560, 2}}, {{2, 256}});
};

TEST_F(LatticeSearchTest, findsTheBestSentenceOfAMachine) {
    // The weight scales the costs of the machine, 3 is added for a word and fillerPenalty for a
    // noise, which leaves the state of the machine as it is. With FSMSTATENULL the search begins
    // in the initial state of the machine.
    const auto best = [&](float lmWeight, float fillerPenalty) {
        return words->bestPath(fsm.get(), ModelScore(1), ModelScore(lmWeight), ModelScore(3),
                               ModelScore(fillerPenalty), ModelScore(0), FSMSTATENULL);
    };
    const Ref<Hypo> hypo = best(2, 1);
    // "one two" has the scores 10 + 5, the costs 2 * 1 + 3 and 2 * 2 + 3, and 2 for the end, 29 in
    // all. "uh two" needs 8 + 5 + 1 + (2 * 10 + 3) + 2 = 39. "three" has a better score than
    // "two", but the machine has no arc for it.
    EXPECT_EQ(textOf(*hypo), "one:0-2 two:3-8 ");
    EXPECT_EQ(hypo->items[0].cost, ModelScore(2 + 3));
    EXPECT_EQ(hypo->items[1].toState, 2u);
    EXPECT_EQ(hypo->finalCost, ModelScore(2));
    EXPECT_TRUE(hypo->endsInLastFrame);
    // With weight 0.1 the dear start with "two" hardly counts: 13 + 1 + 4 + 0.1 = 18.1 against 15
    // + 3.1 + 3.2 + 0.1 = 21.4.
    EXPECT_EQ(textOf(*best(0.1f, 1)), "uh:0-2 two:3-8 ");
    // If a sentence can't end in a state, this holds for all weights.
    fsm->setCost(2, WORSTSCORE);
    // State 2 was the only one in which a sentence could end. A search without a result throws
    // nothing, but gives a hypothesis with no items and the worst final cost.
    EXPECT_EQ(best(0.1f, 1)->items.size(), 0);
    EXPECT_EQ(best(0.1f, 1)->finalCost, WORSTSCORE);

    const auto message = [&](const Ref<Lattice>& lattice, Fsm* machine) {
        return messageOf([&] {
            lattice->bestPath(machine, ModelScore(1), ModelScore(1), ModelScore(0), ModelScore(0),
                              ModelScore(0), FSMSTATENULL);
        });
    };
    EXPECT_EQ(message(new Lattice(dict.get()), fsm.get()), "Lattice is empty");
    EXPECT_EQ(message(lattice(dict.get(), {{20, kOne, 30}}), fsm.get()),
              "Lattice has no start nodes at frame 0.");
    const Ref<FsmGraph> none(new FsmGraph(dict->getVocab().get(), nullptr));
    EXPECT_EQ(message(words, none.get()), "FSM has no initial state.");
}

TEST_F(LatticeSearchTest, takesPunctuationOnTheWay) {
    // The mark leads from state 0 to state 1 within frame 3 and takes no time, so its item ends
    // one frame before it begins and reads 3-2.
    words = lattice(dict.get(), {{0, kOne, 30, 1}, {30, kFour, 31, 0, 0, true}, {31, kTwo, 90, 1}});
    fsm = QEL::graphOf(dict->getVocab().get(),
                       {{0, "one", 0, 1}, {1, "four", 256, 3}, {3, "two", 0, 2}}, {{2, 0}});
    const Ref<Hypo> hypo = words->bestPath(fsm.get(), ModelScore(1), ModelScore(1), ModelScore(3),
                                           ModelScore(0), ModelScore(7), FSMSTATENULL);
    EXPECT_EQ(textOf(*hypo), "one:0-2 four:3-2 two:3-8 ");
    // A mark pays the last penalty in place of the one for words: 1 + 7, not 1 + 3.
    EXPECT_EQ(hypo->items[1].cost, ModelScore(8));
}

TEST_F(LatticeSearchTest, findsRowsOfWords) {
    const auto has = [&](const Array<String>& row) { return words->findWordSequence(row); };
    // A row may begin anywhere in the lattice, as "three" does.
    EXPECT_TRUE(has({}) && has({"one"}) && has({"three"}) && has({"one", "two"}));
    // "two" and "three" lie side by side between the same nodes, so neither follows the other. A
    // noise can't be looked for, only passed over, as in the lattice below.
    EXPECT_FALSE(has({"two", "one"}) || has({"two", "three"}) || has({"one", "huh"}) ||
                 has({"uh"}));
    words = lattice(dict.get(), {{0, kOne, 30}, {30, kNoise, 50}, {50, kTwo, 90}});
    EXPECT_TRUE(has({"one", "two"}));
}

TEST_F(LatticeSearchTest, isMergedAndRelabelled) {
    const Ref<Lattice> other =
        lattice(dict.get(), {{0, kOne, 30, 4}, {0, kTwo, 41, 1}, {41, kOne, 90}});
    other->nodeAt(other->getFirstNode(9)).cost = ModelScore(5);
    EXPECT_TRUE(words->merge(other.get()));
    // "one" from frame 0 to frame 3 is in both lattices and keeps a single arc. With "uh" and the
    // new "two" this makes three.
    EXPECT_EQ(words->nodesAt(0)->arcs()->getSize(), 3);
    EXPECT_EQ(words->nodesAt(9)->getNode().cost, ModelScore(5));
    EXPECT_EQ(words->nodesAt(4)->getNode().state, 1u);
    // This lattice ends at frame 3 instead of 9, and merge refuses it by its result.
    EXPECT_FALSE(words->merge(lattice(dict.get(), {{0, kOne, 30}}).get()));

    // The new node stands beside the one from the other lattice, with state 7 instead of 1, and
    // has an arc for the same word to the same end.
    words->putArc(words->putNode(4, 7, 0xFFFF, 3, LatticeIndexNULL), kOne, false, ModelScore(9),
                  ModelScore(1), words->getFirstNode(9), false);
    words->mergeCrossWordContexts();
    // Nodes with different states stay apart while only the contexts are merged. The next call
    // joins them.
    EXPECT_EQ(words->nodesAt(4)->getSize(), 2);
    words->mergeFsmStates();
    EXPECT_EQ(words->nodesAt(4)->getSize(), 1);
    // Two arcs for "one" now meet in one node, and the better score 0 stays, not 9. The cost 5 of
    // the end node is cleared as well.
    EXPECT_EQ(words->nodesAt(4)->arcs()->getArc().score, ModelScore(0));
    EXPECT_EQ(words->nodesAt(9)->getNode().cost, ModelScore(0));

    words->changeFsmStates(fsm.get(), ModelScore(1), ModelScore(2), ModelScore(3), ModelScore(4));
    EXPECT_EQ(words->nodesAt(4)->getNode().state, 2u);  // Behind "two".
    // From the initial state "two" costs 2560 / 256 = 10, which is weighted with 2 before the
    // penalty of 3 is added.
    EXPECT_EQ(words->nodesAt(4)->getNode().cost, ModelScore(2 * 10 + 3));

    // Punctuation marks follow each other in a frame, and one of them is there twice. Only one of
    // each is left.
    const auto marked = [&](const std::vector<Arc>& arcs) {
        const Ref<Lattice> result = lattice(dict.get(), arcs);
        // mergeFsmStates joined the nodes in frame 4 above although their states differed. The
        // token index of the mark that leads to a node keeps it apart from nodes behind another
        // mark.
        for (const Arc& arc : arcs) {
            if (arc.isPunctuation) {
                result->nodeAt(node(*result, arc.to)).autoPunctTokenIndex = arc.word;
            }
        }
        result->mergeFsmStates();
        return result;
    };
    words = marked({{0, kOne, 30},
                    {30, kFour, 31, 0, 0, true},
                    {31, kThree, 32, 0, 0, true},
                    {32, kFour, 33, 0, 0, true},
                    {33, kTwo, 90}});
    // Places 30 to 33 were four nodes. The two behind "four" became one, which leaves a node
    // without a mark, one for "four" and one for "three".
    EXPECT_EQ(words->nodesAt(3)->getSize(), 3);
    const auto arcN = [&] {
        const Ref<XLattice> graph(new XLattice(words.get(), 1, 1, 0, 0, 0, true));
        graph->computePosteriors(1);
        return graph->getArcN();
    };
    // These are "one", the two marks, "two" and the arc for the exit cost.
    EXPECT_EQ(arcN(), 5);
    // Another lattice has the marks in reverse order.
    words->merge(marked({{0, kOne, 30},
                         {30, kThree, 31, 0, 0, true},
                         {31, kFour, 32, 0, 0, true},
                         {32, kTwo, 90}})
                     .get());
    // Both orders together could lead round in a circle within the frame. The graph grows by a
    // single arc, although the other lattice has both marks.
    EXPECT_EQ(arcN(), 6);

    // If the machine forbids a word, its old cost must not stay.
    words = lattice(dict.get(), {{0, kOne, 90, 10, 77}});
    fsm = QEL::graphOf(dict->getVocab().get(), {{0, "one", WORSTSCORE.raw(), 1}}, {{1, 0}});
    words->changeFsmStates(fsm.get(), ModelScore(1), ModelScore(1), ModelScore(0), ModelScore(0));
    EXPECT_EQ(words->nodesAt(0)->arcs()->getArc().cost, WORSTSCORE);
}

TEST_F(LatticeSearchTest, isRescored) {
    // Runs the machine over the lattice with a beam of 1000. The limit bounds the machine states
    // kept for one node of the lattice, and 0 sets no bound.
    const auto rescored = [&](int stateLimit, float lmWeight = 1) -> Ref<XLattice> {
        return new XLattice(words.get(), fsm.get(), 1, lmWeight, 0, 0.5f, 0, 1000, stateLimit, true,
                            fsm->initial());
    };
    const Ref<XLattice> graph = rescored(0);
    // The lattice has one node at frame 3, but the machine is in state 0 behind "uh" and in state
    // 1 behind "one". The graph therefore has nodes 1 and 2 there, each with its own arc for
    // "two".
    EXPECT_THAT(arcsOf(*graph),
                ElementsAre("0>1 uh", "0>2 one", "1>3 two", "2>3 two", "3>4 (exit cost)"));
    EXPECT_EQ(graph->arcs[1].cost, 1);
    EXPECT_EQ(graph->arcs[2].cost, 10);
    EXPECT_EQ(graph->arcs[4].cost, 0.5f);
    graph->computePosteriors(1);
    // The costs of the paths are 10 + 1 + 2 and 8 + 0.5 + 10.
    EXPECT_NEAR(std::exp(graph->arcs[0].logpost), 1 / (1 + std::exp(5.5)), 1e-5);

    // An empty lattice leaves the graph empty. It needs no machine.
    graph->buildFull(Ref<Lattice>(new Lattice(dict.get())).get(), fsm.get(), 1, 1, 0, 0, 0, 1, 0,
                     true, FSMSTATENULL);
    EXPECT_EQ(graph->getNodeN() + graph->getArcN(), 0);

    // If only one state is kept for each node, the better one replaces the other.
    words->arcAt(words->nodesAt(0)->arcs()->getArcIndex()).score = ModelScore(12);
    const Ref<XLattice> narrow = rescored(1);
    // "uh" is handled first and takes the only place until "one" replaces it. Its arc stays in the
    // list, but without a right node.
    EXPECT_THAT(arcsOf(*narrow), testing::Contains("0>- uh"));
    EXPECT_EQ(rescored(0, 0)->arcs[1].cost, 0);

    fsm->setCost(2, WORSTSCORE);
    // Even with weight 0 a forbidden end stays forbidden.
    EXPECT_EQ(rescored(0, 0)->getArcN(), 0);
    // This machine wants "one" twice, which the lattice can't offer. Arcs that lead to no end are
    // taken out, and one node is left.
    fsm = QEL::graphOf(dict->getVocab().get(), {{0, "one", 256, 1}, {1, "one", 0, 2}}, {{2, 0}});
    const Ref<XLattice> incomplete = rescored(0);
    EXPECT_EQ(incomplete->getArcN(), 0);
    EXPECT_EQ(incomplete->getNodeN(), 1);
    EXPECT_EQ(messageOf([&] { XLattice(words.get(), fsm.get(), 1, 1, 0, 0, 0, 0, 0, true, 0); }),
              "Assertion failed: beam > 0.0");
    // Unlike bestPath, this constructor does not take FSMSTATENULL for the initial state, which is
    // why rescored passes fsm->initial().
    EXPECT_EQ(messageOf([&] {
                  XLattice(words.get(), fsm.get(), 1, 1, 0, 0, 0, 1, 0, true, FSMSTATENULL);
              }),
              "FSM has no initial state");
}

TEST(XLattice, findsItsBestPath) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph =
        graphOf({{0, kOne, 30, 5, 8}, {0, kTwo, 30, 7, 1}, {30, kThree, 90, 2}, {0, kFour, 90, 20}},
                dict.get());
    graph->computePosteriors(1);
    const Ref<Hypo> hypo = graph->bestHypo(1, 0, 0, 0);
    // "two three" costs 7 + 1 + 2 = 10, "one three" 5 + 8 + 2 = 15 and "four" 20.
    EXPECT_EQ(textOf(*hypo), "two:0-2 three:3-8 ");
    EXPECT_EQ(hypo->items[0].cost, ModelScore(1));
    EXPECT_EQ(hypo->finalCost, ModelScore(0));
    // With weight 0.1 and a penalty of 1 for each word, "one three" costs 5 + 0.8 + 2 + 2 = 9.8
    // and "two three" 11.1.
    EXPECT_EQ(textOf(*graph->bestHypo(0.1f, 1, 0, 0)), "one:0-2 three:3-8 ");
    // A penalty of 100 makes one long word cheaper than two short ones, 120 against 207.8.
    EXPECT_EQ(textOf(*graph->bestHypo(0.1f, 100, 0, 0)), "four:0-8 ");

    const Ref<Hypo> other(new Hypo(dict.get()));
    const auto put = [&](int word, int from, int to) {
        other->put(word, false, from, to, ModelScore(0), ModelScore(0), 0, ModelScore(0.5f), false);
    };
    put(kTwo, 0, 2);
    put(kOne, 3, 8);
    put(kThree, 8, 40);
    put(kThree, 50, 60);
    // Items are sorted by their frames, so this mark lands between the first two words.
    other->put(kFour, false, 2, 2, ModelScore(0), ModelScore(0), 0, ModelScore(1), true);
    EXPECT_EQ(graph->setHypoConfidences(other.get()), 1);
    EXPECT_EQ(other->items[1].confidence, ModelScore(1)) << "Inserted punctuation.";
    other->items.removeElement(other->items.begin() + 1);
    // The paths cost 10 and 15, so "two" has a share of about 0.993. "four" with 20 changes it too
    // little to matter.
    EXPECT_NEAR(other->items[0].confidence.toFloat(), 1 / (1 + std::exp(-5)), 0.01);
    EXPECT_EQ(other->items[1].confidence, ModelScore(0));
    // This word reaches to frame 40, beyond the end of the graph, and keeps its old confidence.
    EXPECT_EQ(other->items[2].confidence, ModelScore(0.5f));

    graph->nodes[0].outArcs.resize(0);
    Array<int> path;
    graph->nodes[2].inArcs.resize(0);
    EXPECT_EQ(messageOf([&] { graph->bestPath(&path, 1, 0, 0, 0); }),
              "Not connected. Can not search this Lattice for best path");
}

TEST(XLattice, isDrawn) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf(
        {{0, kOne, 30, 2}, {0, kTwo, 31, 2}, {30, kThree, 90}, {31, kThree, 90}}, dict.get());
    graph->computePosteriors(1);
    graph->arcs[0].logpost = std::log(0.25f);
    graph->arcs[1].logpost = static_cast<float>(kUnreachableCost);
    const Ref<StringWriter> text = StringWriter::construct();
    // The limits are numbers of nodes, not frames: node 3 is the one at frame 9, and the exit arc
    // to node 4 is left out.
    graph->toGraphvizFormat(text.get(), 0, 3);
    // The blue part is 255 times the root of the posterior: 0.25 gives 127, which is 7f, and 0.5
    // gives 180, which is b4. The weight is 0.2 plus 0.8 times the posterior, so 0.4 and 0.6.
    EXPECT_STREQ(
        text->toString().utf8(),
        "digraph G {\n0 [label=\"0\"]\n"
        "0 -> 1 [label=\"two\\n0.250\\n2.0 0.0\" color=\"#00007f\" weight=\"0.40\" len=\"2.00\"]\n"
        "0 -> 2 [label=\"one\\n0.000\\n2.0 0.0\" color=\"#000000\" weight=\"0.20\" len=\"2.00\"]\n"
        "1 [label=\"3\"]\n"
        "1 -> 3 [label=\"three\\n0.500\\n0.0 0.0\" color=\"#0000b4\" weight=\"0.60\" "
        "len=\"5.00\"]\n"
        "2 [label=\"3\"]\n"
        "2 -> 3 [label=\"three\\n0.500\\n0.0 0.0\" color=\"#0000b4\" weight=\"0.60\" "
        "len=\"5.00\"]\n"
        "3 [label=\"9\"]\n{ rank=same; 1; 2 }\n}\n");

    // When only later frames are drawn, words that lead there have no node where they begin.
    const Ref<StringWriter> end = StringWriter::construct();
    // An arc is drawn if its right node is within the limits, so those to node 3 are missing.
    graph->toGraphvizFormat(end.get(), 1, 2);
    EXPECT_STREQ(
        end->toString().utf8(),
        "digraph G {\n"
        "0 -> 1 [label=\"two\\n0.250\\n2.0 0.0\" color=\"#00007f\" weight=\"0.40\" len=\"2.00\"]\n"
        "0 -> 2 [label=\"one\\n0.000\\n2.0 0.0\" color=\"#000000\" weight=\"0.20\" len=\"2.00\"]\n"
        "1 [label=\"3\"]\n2 [label=\"3\"]\n}\n");
}

TEST(XLattice, isMerged) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf({{0, kOne, 30, 2}, {30, kThree, 90}}, dict.get());
    graph->computePosteriors(1);
    for (const bool withContexts : {false, true}) {
        const Ref<XLattice> merged(new XLattice(graph.get(), true));
        merged->merge(new XLattice(graph.get(), true), withContexts);
        // Merging a graph with its own copy must change nothing, with or without contexts.
        EXPECT_EQ(merged->toString(), graph->toString());
        const Ref<XLattice> other = graphOf({{0, kOne, 30, 9},
                                             {30, kFour, 31, 0, 0, true},
                                             {31, kTwo, 90},
                                             {0, kTwo, 50},
                                             {50, kOne, 90}},
                                            dict.get());
        other->computePosteriors(1);
        merged->merge(other, withContexts);
        if (withContexts) {
            EXPECT_THAT(arcsOf(*merged), testing::Contains("2>3 four"));
        } else {
            // Without contexts the mark vanishes and "two" starts right behind "one". The node at
            // frame 5 becomes number 2, and those behind it move up by one.
            EXPECT_THAT(arcsOf(*merged), ElementsAre("0>1 one", "1>3 three", "3>4 (exit cost)",
                                                     "0>2 two", "1>3 two", "2>3 one"));
            EXPECT_EQ(merged->arcs[0].score, 2);
        }
    }

    // The graph was longer before and has nodes left behind its end. They can't be joined.
    const Ref<XLattice> longer = graphOf({{0, kOne, 150}, {150, kTwo, 190}}, dict.get());
    const Ref<XLattice> merged(new XLattice(graph.get(), true));
    const int nodeN = merged->getNodeN();
    for (int n = 1; n <= 2; ++n) {
        merged->merge(longer, false);
        // The same graph adds its two nodes again at the second merge.
        EXPECT_EQ(merged->getNodeN(), nodeN + 2 * n);
    }
}

TEST(XLattice, joinsWords) {
    const Ref<DictBase> dict = dictionary();
    const std::vector<Arc> words = {{0, kOne, 30, 2},
                                    {30, kTwo, 50, 3},
                                    {50, kThree, 70, 4},
                                    {70, kNoise, 80},
                                    {80, kFour, 90}};
    const Ref<XLattice> graph = graphOf(words, dict.get());
    graph->addMultiWords(1);
    EXPECT_EQ(graph->getArcN(), 6);
    graph->addMultiWords(3);
    const std::vector<std::string> arcs = arcsOf(*graph);
    // The noise breaks the row, so no joined word leads from "three" to "four".
    EXPECT_THAT(std::vector(arcs.begin() + 6, arcs.end()),
                ElementsAre("0>2 one two", "0>3 one two three", "1>3 two three"));
    const XLatticeArc& longest = graph->arcs[7];
    // The score is the sum 2 + 3 + 4, and the entry in the dictionary has the units of all three
    // words, 2 + 1 + 2.
    EXPECT_EQ(longest.wordN, 3);
    EXPECT_EQ(longest.score, 9);
    EXPECT_EQ(dict->getPron(longest.dictX).size(), 5);
    EXPECT_LT(longest.logpost, 0);
}

TEST(XLattice, comesCloseToATextInItsWords) {
    const Ref<DictBase> dict = dictionary();
    const Ref<XLattice> graph = graphOf({{0, kOne, 30},
                                         {0, kTwo, 30},
                                         {30, kNoise, 40},
                                         {40, kThree, 90},
                                         {40, kFour, 60, 3, 2},
                                         {60, kOne, 90}},
                                        dict.get());
    const auto closest = [&](const char* text) {
        return textOf(*graph->bestMatch(text, 2, 1, 0, 0));
    };
    EXPECT_EQ(closest("two four one"), "two:0-2 uh:3-3 four:4-5 one:6-8 ");
    EXPECT_EQ(closest("huh three"), "two:0-2 uh:3-3 three:4-8 ");
    // This path differs from the text in one word, a path over "three" in two. The noise is not
    // counted as an error.
    EXPECT_EQ(closest("one four two"), "one:0-2 uh:3-3 four:4-5 one:6-8 ");
    // The cost comes from the weights, not from the distance to the text: 2 * 2 + 1.
    EXPECT_EQ(graph->bestMatch("one four two", 2, 1, 0, 0)->items[2].cost, ModelScore(5));
    EXPECT_EQ(messageOf([&] { closest(" "); }), "Illegal reference transcription");
    // The copy made with false offers no path, and the search ends before it turns down the empty
    // text.
    EXPECT_EQ(Ref<XLattice>(new XLattice(graph.get(), false))->bestMatch("", 0, 0, 0, 0)->finalCost,
              WORSTSCORE);
}

TEST(CnfNet, comesCloseToATextInItsWords) {
    const Ref<DictBase> dict = dictionary();
    const Ref<CnfNet> net(new CnfNet("one three", dict.get()));
    EXPECT_EQ(textOf(*net->bestMatch("one two three")), "one:0-1 three:1-2 ");
    CnfNetArc other = net->arcs[0];
    other.dictX = kTwo;
    other.post = 0.4f;
    // Nodes refer to their arcs by index, and pushBack returns the index of the new arc.
    net->nodes[0].arcXs.pushBack(net->arcs.pushBack(other));
    // The empty arc lets a path pass the second place without a word, as the text "two" needs.
    net->nodes[1].arcXs.pushBack(net->arcs.pushBack(CnfNetArc::makeEmpty(0.1f, 1, 2)));
    const Ref<Hypo> hypo = net->bestMatch("two");
    EXPECT_EQ(textOf(*hypo), "two:0-1 ");
    // 0.4 * 256 is 102.4, which is cut to 102.
    EXPECT_EQ(hypo->items[0].confidence.raw(), 102);
    EXPECT_TRUE(hypo->endsInLastFrame);
    EXPECT_EQ(Ref<CnfNet>(new CnfNet("", dict.get()))->bestMatch("one")->items.size(), 0);
    EXPECT_EQ(messageOf([&] { net->bestMatch(""); }), "Illegal reference transcription");
}

}  // namespace
}  // namespace QEL
