/*
 * Checks the operations of FsmTools mostly by brute force. Random machines are listed as a
 * Language, which maps word sequences up to a number of arcs to their lowest cost, and the listing
 * of the result must match, with or without costs depending on what the operation keeps. Small
 * handmade graphs then pin down what random machines don't show: exact costs, state numbers,
 * printed text and errors. The generators have fixed seeds, so a failing round fails again in the
 * next run.
 */
#include "Machines.h"
#include "base/IWriter.h"
#include "base/MessageOf.h"
#include "fsm/FsmTools.h"

namespace QEL {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

// Compares neighbouring labels only, so a repeated label is noticed if its arcs directly follow
// each other in the walk. Two arcs without a word count as a repetition too.
bool isDeterministic(const Fsm* fsm) {
    bool result = true;
    reachable(
        fsm, [](unsigned long long, const FsmArcIterator&) {},
        [&](unsigned long long state) {
            std::vector<unsigned int> labels;
            forEachArc(fsm, state,
                       [&](const FsmArcIterator& arc) { labels.push_back(arc.inpLabel); });
            result = result && std::adjacent_find(labels.begin(), labels.end()) == labels.end();
        });
    return result;
}

TEST(FsmTools, keepsLanguages) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(11);
    int minimizedN = 0;
    for (int round = 0; round < 600; ++round) {
        const bool isAcyclic = round % 2 == 0;
        const RandomShape shape{2 + round % 6, 2 + round % 11, 3, isAcyclic};
        const Ref<FsmGraph> graph = randomGraph(random, vocab.get(), shape);
        // Even rounds have 2, 4 or 6 states, so an acyclic path has at most 5 arcs and a limit of
        // 8 lists the whole language. With cycles there is no such bound, and the number of paths
        // can multiply with each arc, so the listing stops at 4.
        const int n = isAcyclic ? 8 : 4;
        const Language language = languageOf(graph.get(), n);
        SCOPED_TRACE(round);

        const Ref<Fsm> plain = FsmTools::determinizeFsm(graph.get());
        ASSERT_EQ(withoutCosts(languageOf(plain.get(), n)), withoutCosts(language));
        ASSERT_TRUE(isDeterministic(plain.get()));
        // Weighted determinization is tried on acyclic graphs only, because the costs of a cycle
        // can leave no finite result.
        if (isAcyclic) {
            const Ref<Fsm> weighted = FsmTools::determinizeWeightedFsm(graph.get());
            ASSERT_EQ(languageOf(weighted.get(), n), language);
            ASSERT_TRUE(isDeterministic(weighted.get()));
        }
        // The steps below need a machine that accepts something. The limit here is 8 and not n:
        // with at most 7 states, the shortest accepted path has at most 6 arcs, so a cyclic
        // machine whose shortest word has 5 or 6 letters is still tested, although its `language`
        // is empty.
        if (graph->finalStates().empty() || languageOf(graph.get(), 8).empty()) continue;

        bool hasEpsilonArcs;
        const Ref<Fsm> reversed =
            FsmTools::reverseFsmWithEpsilonArcs(graph.get(), VOCABINDEXNULL, hasEpsilonArcs);
        Language backwards;
        for (const auto& [text, cost] : language) {
            backwards[std::string(text.rbegin(), text.rend())] = cost;
        }
        // If the reversal added arcs without a word, a path needs one arc more for the same text,
        // so the limit grows by one. Paths that don't use such an arc can then have n + 1 letters,
        // and upTo drops those again.
        ASSERT_EQ(upTo(languageOf(reversed.get(), n + hasEpsilonArcs), n), backwards);
        ASSERT_EQ(languageOf(FsmTools::reverseWeightedFsm(graph.get()).get(), n), backwards);

        const Ref<Fsm> minimal = FsmTools::minimizeFsm(graph.get());
        ASSERT_EQ(withoutCosts(languageOf(minimal.get(), n)), withoutCosts(language));
        ASSERT_TRUE(isDeterministic(minimal.get()));
        // Except for the initial state, no two states of the smallest machine may accept the same
        // words.
        std::vector<Language> behind;
        reachable(
            minimal.get(), [](unsigned long long, const FsmArcIterator&) {},
            [&](unsigned long long state) {
                if (state == minimal->initial()) return;
                // Each state is made the initial state of its own copy, because `minimal` is still
                // being walked and must not change.
                const Ref<FsmGraph> from = FsmGraph::copy(minimal.get());
                from->setInitial(state);
                behind.push_back(languageOf(from.get(), 7));
            });
        // Sorting puts equal languages side by side, which adjacent_find needs to see them.
        std::sort(behind.begin(), behind.end());
        ASSERT_EQ(std::adjacent_find(behind.begin(), behind.end()), behind.end());
        ++minimizedN;
        if (isAcyclic) {
            ASSERT_EQ(
                languageOf(FsmTools::minimizeBideterminizableWeightedFsm(graph.get()).get(), n),
                language);
        }
    }
    // Rounds that accept nothing are skipped above. This bound makes sure that enough rounds got
    // as far as the minimization.
    EXPECT_GT(minimizedN, 200);
}

TEST(FsmTools, removesEpsilonArcs) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(12);
    for (int round = 0; round < 300; ++round) {
        // With at most 6 states and no cycles, a path has at most 5 arcs, so the limit of 8 below
        // covers the whole language even though about 40 percent of the arcs have no word.
        const RandomShape shape{2 + round % 5, 2 + round % 10, 2, true, 40};
        const Ref<FsmGraph> graph = randomGraph(random, vocab.get(), shape);
        const Language language = languageOf(graph.get(), 8);
        const Ref<Fsm> weighted = FsmTools::weightedEpsilonRemoval(graph.get(), VOCABINDEXNULL);
        ASSERT_EQ(languageOf(weighted.get(), 8), language) << round;
        const Ref<Fsm> plain = FsmTools::epsilonRemoval(graph.get(), VOCABINDEXNULL);
        ASSERT_EQ(withoutCosts(languageOf(plain.get(), 8)), withoutCosts(language)) << round;
    }
    // The weighted variant adds the costs of the removed arcs: 1 + 2 + 3 = 6. The plain one drops
    // them and leaves the 3 of the arc with the word. The limit of one arc also proves that "a"
    // now leaves the initial state directly.
    const Ref<FsmGraph> chain =
        graphOf(vocab.get(), {{0, nullptr, 1, 1}, {1, nullptr, 2, 2}, {2, "a", 3, 3}}, {{3}});
    EXPECT_EQ(languageOf(FsmTools::epsilonRemoval(chain.get(), VOCABINDEXNULL).get(), 1),
              (Language{{"a", 3}}));
    EXPECT_EQ(languageOf(FsmTools::weightedEpsilonRemoval(chain.get(), VOCABINDEXNULL).get(), 1),
              (Language{{"a", 6}}));
}

// The numbers of the new states are part of stored files, so they must stay the same. They are
// given by the hash bucket of the label, and within a bucket to the newest label first.
TEST(FsmTools, numbersStatesByLabelBucket) {
    const Ref<Vocab> vocab = letters();
    // Entry i of the result is the number of the new state behind label i. With 9 labels and 7
    // buckets, labels 7 and 0 share the first bucket. The newer 7 gets state 1 and 0 gets state 2,
    // then 8 gets 3 and 1 gets 4, so the list starts with 2, 4 and ends with 1, 3.
    const auto targets = [&](int labelN) {
        FsmGraph graph(vocab.get(), nullptr);
        for (int i = 0; i < labelN; ++i) {
            graph.put(0, static_cast<unsigned>(i), 0, raw(0), static_cast<unsigned>(i + 1));
        }
        std::vector<unsigned long long> result;
        // The determinized machine is a temporary. It lives until the end of this full expression,
        // which includes the whole walk.
        forEachArc(FsmTools::determinizeFsm(&graph).get(), 0,
                   [&](const FsmArcIterator& arc) { result.push_back(arc.next); });
        return result;
    };
    // With 7 buckets, the labels are in this order: 7 0, 8 1, 2, 3, 4, 5, 6.
    EXPECT_THAT(targets(9), ElementsAre(2, 4, 5, 6, 7, 8, 9, 1, 3));
    // From 17 labels on, there are 13 buckets: 13 0, 14 1, 15 2, 16 3, 4, 5, ...
    EXPECT_THAT(targets(17),
                ElementsAre(2, 4, 6, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 1, 3, 5, 7));
}

TEST(FsmTools, endsWhereCostsLeaveNoFiniteMachine) {
    const Ref<Vocab> vocab = letters();
    // After "a" the machine is in states 1 and 2 at the same cost. Each "b" adds 1 in state 1 and
    // 9 in state 2, so the difference grows: 0, 8, 16 and so on. A weighted state has to remember
    // that difference, so no set of states ever comes back.
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(),
                {{0, "a", 0, 1}, {0, "a", 0, 2}, {1, "b", 1, 1}, {2, "b", 9, 2}, {2, "c", 9, 2}},
                {{1}, {2}});
    EXPECT_THAT(messageOf([&] { FsmTools::determinizeWeightedFsm(graph.get()); }),
                testing::HasSubstr("the costs of a cycle leave no finite"));
    // Without costs only the sets {0}, {1, 2} and {2} remain, so the same graph can be
    // determinized.
    EXPECT_EQ(withoutCosts(languageOf(FsmTools::determinizeFsm(graph.get()).get(), 4)),
              withoutCosts(languageOf(graph.get(), 4)));

    // If the machine becomes too large because of the number of paths, the message must not blame
    // the costs. This one has to know which of the last 17 letters were "a".
    const Ref<FsmGraph> memory(new FsmGraph(vocab.get(), nullptr));
    memory->setInitial(0);
    // State 0 loops on both letters, and an "a" also starts the chain from 1 to 17. Any subset of
    // the chain can be active, which makes 2^17 = 131072 sets. All costs are 0, so they can't be
    // the reason for the size.
    for (unsigned letter : {0u, 1u}) {
        memory->put(0, letter, 0, raw(0), 0);
        for (unsigned i = 1; i < 17; ++i) memory->put(i, letter, 0, raw(0), i + 1);
    }
    memory->put(0, 0, 0, raw(0), 1);
    memory->setCost(17, raw(0));
    EXPECT_THAT(messageOf([&] { FsmTools::determinizeWeightedFsm(memory.get()); }),
                testing::HasSubstr("too large"));

    // Without cycles, any size is allowed: n pairs of paths with different costs lead to 2^n sets
    // of states.
    const Ref<FsmGraph> wide(new FsmGraph(vocab.get(), nullptr));
    // Row 0 costs nothing, while letter 1 at position i costs 2^i in row 100. The difference
    // between the rows therefore spells out the letters read so far: letter 1 at positions 0 and 2
    // gives 1 + 4 = 5. Position i has 2^i different sets, and for positions 0 to 17 together with
    // the initial state that makes 2^18 = 262144 states.
    for (unsigned i = 0; i < 17; ++i) {
        for (unsigned row : {0u, 100u}) {
            wide->put(row + i, 0, 0, raw(0), row + i + 1);
            wide->put(row + i, 1, 0, raw(row == 0 ? 0 : 1 << i), row + i + 1);
        }
    }
    wide->put(200, 0, 0, raw(0), 0);
    wide->put(200, 0, 0, raw(0), 100);
    // This can't be left out: the first arc put into the graph starts at state 0, not at 200.
    wide->setInitial(200);
    wide->setCost(17, raw(0));
    const Ref<Fsm> large = FsmTools::determinizeWeightedFsm(wide.get());
    EXPECT_GT(checkedCast<FsmGraph>(large.get())->getStateN(), 250000u);
}

TEST(FsmTools, leavesForbiddenWaysForbidden) {
    const Ref<Vocab> vocab = letters();
    const int forbidden = WORSTSCORE.raw();
    // On "a", the forbidden arc loses against the one with cost 0, but state 1 stays in the set
    // with a forbidden remainder. On "b", that remainder meets another forbidden cost and must
    // still lose against the 2. On "c", there is no other way, so the result must be exactly
    // WORSTSCORE and not a sum beyond it.
    const Ref<FsmGraph> graph = graphOf(vocab.get(),
                                        {{0, "a", forbidden, 1},
                                         {0, "a", 0, 2},
                                         {1, "b", forbidden, 3},
                                         {2, "b", 2, 3},
                                         {2, "c", forbidden, 3}},
                                        {{3}});
    const Ref<Fsm> weighted = FsmTools::determinizeWeightedFsm(graph.get());
    std::vector<int> costs;
    reachable(
        weighted.get(),
        [&](unsigned long long, const FsmArcIterator& arc) { costs.push_back(arc.cost.raw()); },
        [](unsigned long long) {});
    EXPECT_THAT(costs, ElementsAre(0, 2, forbidden));
}

TEST(FsmTools, pushesCosts) {
    const Ref<Vocab> vocab = letters();
    // The cheapest way from the start costs min(1 + 0, 0 + 5) = 1, and this amount ends up in the
    // exit costs of both final states. The arcs keep what a word costs beyond it: 0 for "a" and 4
    // for "b".
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(), {{0, "a", 1, 1}, {0, "b", 0, 2}}, {{1, 0}, {2, 5}});
    for (const Ref<Fsm>& pushed :
         {FsmTools::pushCosts(graph.get()), FsmTools::pushCostsAcyclic(graph.get())}) {
        EXPECT_EQ(languageOf(pushed.get(), 2), (Language{{"a", 1}, {"b", 5}}));
        EXPECT_EQ(pushed->cost(1), raw(1));
        EXPECT_EQ(pushed->cost(2), raw(1));
    }
    // Paths keep their cost if their end is the cheapest way on.
    std::mt19937 random(13);
    int minimizedN = 0;
    for (int round = 0; round < 300; ++round) {
        const Ref<FsmGraph> any = randomGraph(random, vocab.get(), {5, 8, 3, true});
        for (unsigned s = 0; s < 5; ++s) {
            // Exit costs go to states without arcs only. As there are no cycles, each path then
            // runs into a final state, so there is no dead end, and no final state has a cheaper
            // way on than its own exit.
            any->setCost(s, any->arcs(s)->valid ? WORSTSCORE : raw(static_cast<int>(s)));
        }
        const Language language = languageOf(any.get(), 5);
        if (language.empty()) continue;
        ASSERT_EQ(languageOf(FsmTools::pushCosts(any.get()).get(), 5), language);
        ASSERT_EQ(languageOf(FsmTools::pushCostsAcyclic(any.get()).get(), 5), language);
        ASSERT_EQ(languageOf(FsmTools::minimizeWeightedFsm(any.get()).get(), 5), language);
        ++minimizedN;
    }
    EXPECT_GT(minimizedN, 100);
    // State 2 is neither final nor does it have arcs, so there is no cheapest way from it to an
    // end.
    const Ref<FsmGraph> deadEnd = graphOf(vocab.get(), {{0, "a", 1, 1}, {0, "b", 0, 2}}, {{1}});
    EXPECT_THROW(FsmTools::pushCosts(deadEnd.get()), NoSuchElementException);
}

TEST(FsmTools, unfoldsTrees) {
    const Ref<Vocab> vocab = letters();
    // Two paths meet in state 3, so the tree needs two copies of it. The copy behind state 2 gets
    // the number 3 and the one behind state 1 the number 4.
    const Ref<FsmGraph> diamond = graphOf(
        vocab.get(), {{0, "a", 1, 1}, {0, "b", 2, 2}, {1, "a", 3, 3}, {2, "b", 4, 3}}, {{3, 5}});
    const Ref<Fsm> tree = FsmTools::treeifyFsm(diamond.get());
    EXPECT_EQ(languageOf(tree.get(), 4), languageOf(diamond.get(), 4));
    EXPECT_EQ(tree->arcs(2)->next, 3u);
    EXPECT_EQ(tree->arcs(1)->next, 4u);
    EXPECT_THAT(FsmTools::topologicalSort(diamond.get()), ElementsAre(0, 1, 2, 3));
    // This arc closes the cycle 1, 3, 1. The tree would be infinite and no order of the states
    // could exist.
    diamond->put(3, 0, 0, raw(0), 1);
    EXPECT_EQ(messageOf([&] { FsmTools::treeifyFsm(diamond.get()); }),
              "FsmTools::treeifyFsm impossible for cyclic fsm");
    EXPECT_EQ(messageOf([&] { FsmTools::topologicalSort(diamond.get()); }),
              "can't toposort cyclic graph");
}

TEST(FsmTools, findsShortestPaths) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(14);
    for (int round = 0; round < 300; ++round) {
        const Ref<FsmGraph> graph = randomGraph(random, vocab.get(), {6, 12, 3, false, 20});
        // Costs are not negative, so a cheapest path needs no cycle and has at most 5 arcs in 6
        // states. The listing therefore contains it.
        const Language language = languageOf(graph.get(), 6);
        std::string best;
        for (unsigned int label : FsmTools::shortestPath(graph.get(), VOCABINDEXNULL)) {
            best += static_cast<char>('a' + label);
        }
        if (language.empty()) {
            ASSERT_EQ(best, "");
            continue;
        }
        const auto cheapest =
            std::min_element(language.begin(), language.end(),
                             [](const auto& a, const auto& b) { return a.second < b.second; });
        // Several words can share the lowest cost, so the costs are compared and not the words.
        ASSERT_EQ(language.at(best), cheapest->second) << round;
    }
    const Ref<FsmGraph> graph = graphOf(
        vocab.get(), {{0, "a", 7, 1}, {0, "a", 2, 2}, {0, "b", 1, 2}, {2, "c", 1, 1}}, {{1, 3}});
    // For "a", the path over the arc with cost 7 ends in the final state: 7 + 3 = 10. The cheaper
    // "a" ends in state 2, which isn't final. "bc" costs 1 + 1 + 3 = 5. "b" ends in state 2 as
    // well, and "c" has no arc at the start.
    EXPECT_EQ(FsmTools::getCost(graph.get(), {0}), raw(10));
    EXPECT_EQ(FsmTools::getCost(graph.get(), {1, 2}), raw(5));
    EXPECT_EQ(FsmTools::getCost(graph.get(), {1}), WORSTSCORE);
    EXPECT_EQ(FsmTools::getCost(graph.get(), {2}), WORSTSCORE);
    // Only "a" and "c" may be used, so state 2 is reached with cost 2 and not with the 1 of "b".
    // State 1 then costs 2 + 1 = 3 instead of 7. The exit cost isn't part of it.
    const auto ways =
        FsmTools::singleSourceShortestPath(graph.get(), 0, CompareInpLabelsArcPredicate({0, 2}));
    EXPECT_THAT(ways.getKeys(), ElementsAre(0, 2, 1));
    EXPECT_EQ(ways.get(1), raw(3));
}

TEST(FsmTools, comparesMachines) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> a = graphOf(vocab.get(), {{0, "a", 1, 1}, {1, "b", 1, 0}}, {{1}});
    // The same machine with other state numbers, which must not matter.
    const Ref<FsmGraph> same = graphOf(vocab.get(), {{8, "a", 1, 3}, {3, "b", 1, 8}}, {{3}});
    EXPECT_TRUE(FsmTools::isEquivalentGraph(a.get(), same.get()));
    // Each of these differs from `a` in one point: the cost of an arc, its target, an exit cost,
    // an arc too many and an arc too few.
    const Ref<FsmGraph> others[] = {
        graphOf(vocab.get(), {{0, "a", 2, 1}, {1, "b", 1, 0}}, {{1}}),
        graphOf(vocab.get(), {{0, "a", 1, 1}, {1, "b", 1, 2}}, {{1}}),
        graphOf(vocab.get(), {{0, "a", 1, 1}, {1, "b", 1, 0}}, {{1, 1}}),
        graphOf(vocab.get(), {{0, "a", 1, 1}, {1, "b", 1, 0}, {1, "c", 1, 0}}, {{1}}),
        graphOf(vocab.get(), {{0, "a", 1, 1}}, {{1}}),
    };
    for (const Ref<FsmGraph>& other : others) {
        EXPECT_FALSE(FsmTools::isEquivalentGraph(a.get(), other.get())) << other->toString().utf8();
    }
}

TEST(FsmTools, walksLongMachines) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> chain(new FsmGraph(vocab.get(), nullptr));
    // A walk that calls itself once per state would need 300000 nested calls here and could run
    // out of stack. The cycle added below lies at the far end, so it is found only after the whole
    // chain.
    for (unsigned s = 0; s < 300000; ++s) chain->put(s, 0, 0, raw(0), s + 1);
    EXPECT_FALSE(FsmTools::isCyclic(chain.get()));
    chain->put(300000, 0, 0, raw(0), 299999);
    EXPECT_TRUE(FsmTools::isCyclic(chain.get()));
    EXPECT_GT(FsmTools::toString(chain.get()).length(), 300000);
}

TEST(FsmTools, printsMachines) {
    const Ref<Vocab> vocab = letters();
    // A raw cost of 256 is printed as 1.000000. The Graphviz text differs from the XML-like one:
    // it leaves out an arc cost of 0, and a label equal to the given VOCABINDEXNULL stays empty.
    const Ref<FsmGraph> graph = graphOf(
        vocab.get(), {{0, "a", 0, 1}, {0, nullptr, 256, 2}, {2, "b", 128, 1}}, {{1, 256}, {0, 0}});
    EXPECT_STREQ(FsmTools::toString(graph.get()).utf8(),
                 "\n<Fsm>\n"
                 "<FsmState id=\"0\" exitCost=\"0\">\n"
                 "  <FsmArc from=\"0\" to=\"1\" inpLabel=\"a\" cost=\"0.000000\">\n"
                 "  <FsmArc from=\"0\" to=\"2\" inpLabel=\"VOCABINDEXNULL\" cost=\"1.000000\">\n"
                 "</FsmState>\n"
                 "<FsmState id=\"1\" exitCost=\"1.000000\">\n"
                 "</FsmState>\n"
                 "<FsmState id=\"2\" exitCost=\"WORSTSCORE\">\n"
                 "  <FsmArc from=\"2\" to=\"1\" inpLabel=\"b\" cost=\"0.500000\">\n"
                 "</FsmState>\n"
                 "\n</Fsm>");
    EXPECT_STREQ(FsmTools::toString(1, graph.get(), nullptr).utf8(),
                 "<FsmState id=\"1\" exitCost=\"1.000000\">\n</FsmState>\n");
    const Ref<StringWriter> writer(new StringWriter);
    FsmTools::toGraphvizFormat(graph.get(), writer.get(), VOCABINDEXNULL);
    EXPECT_THAT(
        std::string(writer->toString().utf8()),
        testing::EndsWith(
            "color=\"grey40\"]\n"
            "0 [style=bold, label=\"0\"]\n"
            "subgraph \"cluster0\" {graph [label=\"exitCost\\n0.000000\", fontcolor=\"red\", "
            "color=\"white\"] 0}\n"
            "0 -> 1 [label=\"a\"]\n0 -> 2 [label=\"/1.000000\"]\n"
            "1 [label=\"1\"]\n"
            "subgraph \"cluster1\" {graph [label=\"exitCost\\n1.000000\", fontcolor=\"red\", "
            "color=\"white\"] 1}\n"
            "2 -> 1 [label=\"b/0.500000\"]\n}\n"));

    // Without a vocabulary there is no word to look up, so the label is printed as a number.
    FsmGraph bare(nullptr, nullptr);
    bare.put(0, 5, VOCABINDEXNULL, raw(0), 0);
    EXPECT_THAT(FsmTools::toString(&bare).utf8(), testing::HasSubstr("inpLabel=\"5\""));
}

}  // namespace
}  // namespace QEL
