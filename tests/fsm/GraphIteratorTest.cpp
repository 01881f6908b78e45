/*
 * Tests the two adapters between machines and word graphs: Fsm2GraphIterator shows an Fsm as a
 * graph with words on its arcs, and GraphIterator2Fsm shows such a graph as an Fsm again. Chained
 * together they must give back the same states, arcs and costs. A wrapper that reports arcs
 * without a word as empty then checks how the way back skips such arcs or, on request, keeps them.
 */
#include "Machines.h"
#include "fsm/Fsm2GraphIterator.h"
#include "fsm/FsmCache.h"
#include "fsm/GraphIterator2Fsm.h"

namespace QEL {
namespace {

using testing::ElementsAre;

ModelScore raw(int cost) { return ModelScore::fromRaw(cost); }

/// A graph in which arcs without a word are empty arcs.
class GraphWithEmptyArcs : public IGraphIterator {
public:
    // Takes a copy, so moving this iterator doesn't move the one it was made from. copy() relies
    // on this as well: the constructor it calls gives the new object a position of its own.
    explicit GraphWithEmptyArcs(const IGraphIterator* graph) : graph_(graph->copy()) {}

    Ref<IGraphIterator> copy() const override { return new GraphWithEmptyArcs(graph_.get()); }
    bool seekInitial() override { return graph_->seekInitial(); }
    void seekState(unsigned long long state) override { graph_->seekState(state); }
    unsigned long long getState() const override { return graph_->getState(); }
    ModelScore getStateExitCost() const override { return graph_->getStateExitCost(); }
    bool isStateFinal() const override { return graph_->isStateFinal(); }
    bool hasArc() const override { return graph_->hasArc(); }
    bool seekFirstArc() override { return graph_->seekFirstArc(); }
    bool nextArc() override { return graph_->nextArc(); }
    unsigned int getArcN() const override { return graph_->getArcN(); }
    unsigned long long getArcTargetState() const override { return graph_->getArcTargetState(); }
    String getArcWord() const override { return graph_->getArcWord(); }
    ModelScore getArcCost() const override { return graph_->getArcCost(); }
    bool isArcEmpty() const override { return graph_->getArcWord().isNull(); }
    Ref<Vocab> getVocab() const override { return graph_->getVocab(); }

private:
    Ref<IGraphIterator> graph_;
};

// Writes each arc as label/cost>target. The label is shown as a signed number, so VOCABINDEXNULL
// appears as -1.
std::vector<std::string> arcsOf(const Fsm& fsm, unsigned long long state) {
    std::vector<std::string> result;
    forEachArc(&fsm, state, [&](const FsmArcIterator& arc) {
        result.push_back(std::to_string(static_cast<int>(arc.inpLabel)) + "/" +
                         std::to_string(arc.cost.raw()) + ">" + std::to_string(arc.next));
    });
    return result;
}

TEST(GraphIterators, showAMachineAsItIs) {
    const Ref<Vocab> vocab = letters();
    vocab->setExtendable(false);
    std::mt19937 random(31);
    for (int round = 0; round < 50; ++round) {
        // About a fifth of the arcs have no word. They must come back as arcs too, because
        // Fsm2GraphIterator alone doesn't turn them into empty arcs that are followed.
        const Ref<FsmGraph> graph = randomGraph(random, vocab.get(), {5, 12, 3, false, 20});
        const Ref<Fsm> cached(new FsmCache(graph.get(), 0));
        const Fsm2GraphIterator words(cached.get());
        const GraphIterator2Fsm back(&words);
        ASSERT_EQ(back.initial(), graph->initial());
        for (unsigned s = 0; s < 5; ++s) {
            ASSERT_EQ(arcsOf(back, s), arcsOf(*graph, s));
            ASSERT_EQ(back.cost(s), graph->cost(s));
        }
    }
    // A graph without arcs has no initial state where the iterator could start.
    const Ref<Fsm> empty(new FsmGraph(vocab.get(), nullptr));
    EXPECT_THROW(Fsm2GraphIterator(empty.get()), Exception);
}

TEST(Fsm2GraphIterator, movesIndependentlyOfItsCopies) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph =
        graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "b", 0, 1}, {0, "c", 0, 1}}, {});
    const Ref<Fsm> cached(new FsmCache(graph.get(), 0));
    Fsm2GraphIterator first(cached.get());
    // The iterator starts on the first arc of the initial state, so this moves it from "a" to "b",
    // and the copy begins at "b".
    first.nextArc();
    const Ref<IGraphIterator> second = first.copy();
    EXPECT_TRUE(second->getArcWord() == "b");
    second->nextArc();
    EXPECT_TRUE(first.getArcWord() == "b");
    EXPECT_TRUE(second->getArcWord() == "c");
    EXPECT_EQ(second->getArcN(), 3u);
}

TEST(GraphIterator2Fsm, followsEmptyArcs) {
    const Ref<Vocab> vocab = letters();
    vocab->setExtendable(false);
    // Two empty arcs form a cycle.
    const Ref<FsmGraph> graph = graphOf(
        vocab.get(),
        {{0, nullptr, 2, 1}, {1, nullptr, 1, 0}, {1, "h", 4, 5}, {1, "d", 1, 6}, {0, "h", 0, 7}},
        {{1, 3}});
    // The inner iterator is a temporary that is gone after this statement. The wrapper keeps
    // working because it holds a copy.
    const GraphWithEmptyArcs words(
        Ref<Fsm2GraphIterator>(new Fsm2GraphIterator(graph.get())).get());
    const GraphIterator2Fsm fsm(&words);
    // State 0 isn't final itself, but the empty arc to state 1 costs 2 and the exit there 3. The
    // arcs of state 1 likewise appear at state 0 with 2 added: "d" costs 2 + 1 = 3 and "h" 2 + 4 =
    // 6. The empty arc back to 0 must neither repeat arcs nor keep the walk going.
    EXPECT_EQ(fsm.cost(0), raw(5));
    EXPECT_EQ(fsm.cost(5), WORSTSCORE);
    EXPECT_THAT(arcsOf(fsm, 0), ElementsAre("7/0>7", "3/3>6", "7/6>5"));
    const Ref<FsmArcIterator> arc = fsm.arcs(0);
    EXPECT_TRUE(arc->valid && arc->seekLabel(7));
    EXPECT_FALSE(arc->nextArc(true));
    EXPECT_FALSE(arc->seekLabel(1));
    EXPECT_EQ(arc->size(), 3);
    // The same iterator is used for several states.
    GraphFsmArcIterator arcs;
    EXPECT_FALSE(arcs.begin());
    // State 6 has no arcs. Moving on to state 0 must replace everything the iterator knew about
    // it, including the exit cost.
    for (unsigned long long state : {6, 0}) arcs.Init(&words, state, false);
    EXPECT_TRUE(arcs.valid && arcs.next == 7);
    EXPECT_EQ(arcs.size(), 3);
    EXPECT_EQ(arcs.getExitCost(), raw(5));

    // With this flag, an empty arc stays visible as an arc with label -1, and the arcs behind it
    // are not pulled forward. The exit cost of state 0 still includes the way over the empty arc.
    const GraphIterator2Fsm whole(&words, true);
    EXPECT_EQ(whole.cost(0), raw(5));
    EXPECT_THAT(arcsOf(whole, 0), ElementsAre("7/0>7", "-1/2>1"));
    EXPECT_THROW(fsm.write(nullptr), Exception);
}

}  // namespace
}  // namespace QEL
