#include "Machines.h"
#include "base/IWriter.h"
#include "base/Log.h"
#include "base/StreamBytes.h"
#include "fsm/CompactFsmZeroCosts.h"
#include "fsm/FsmZeroCosts.h"

namespace QEL {
namespace {

template <class Packed>
class ZeroCosts : public testing::Test {
protected:
    static Ref<Packed> packed(const Ref<FsmGraph>& graph) { return new Packed(graph.get()); }
    static Ref<Fsm> read(const std::string& bytes, Vocab* vocab) {
        return Packed::readAndConstruct(streamOver(bytes).get(), vocab, nullptr);
    }
};

using Machines = testing::Types<CompactFsmZeroCosts, FsmZeroCosts>;
TYPED_TEST_SUITE(ZeroCosts, Machines);

std::string stored(const Fsm* fsm) {
    return written([&](ObjectOutputStream* out) { fsm->write(out); });
}

TYPED_TEST(ZeroCosts, acceptWhatTheirSourceAccepts) {
    const Ref<Vocab> vocab = letters();
    std::mt19937 random(41);
    for (int round = 0; round < 300; ++round) {
        const Ref<FsmGraph> graph(new FsmGraph(vocab.get(), nullptr));
        const auto below = [&](unsigned n) { return static_cast<unsigned>(random() % n); };
        const unsigned stateN = 1 + below(6);
        graph->setInitial(below(stateN));
        for (unsigned i = below(16); i > 0; --i) {
            graph->put(below(stateN), below(4), 0, ModelScore{}, below(stateN));
        }
        for (unsigned s = 0; s < stateN; s += 2) graph->setCost(s, ModelScore{});

        const Ref<TypeParam> fsm = this->packed(graph);
        const std::string bytes = stored(fsm.get());
        const Ref<Fsm> back = this->read(bytes, vocab.get());
        ASSERT_EQ(languageOf(fsm.get(), 4), languageOf(graph.get(), 4)) << round;
        ASSERT_EQ(languageOf(back.get(), 4), languageOf(graph.get(), 4)) << round;
        ASSERT_EQ(stored(back.get()), bytes);

        // All ways to search and to walk through the arcs must give the same as the plain machine.
        const Ref<FsmArcIterator> arc = fsm->arcs(fsm->initial());
        const Ref<FsmArcIterator> plain = graph->arcs(graph->initial());
        Array<ModelScore> costs, plainCosts;
        const Array<unsigned int> labels{3, 1, 0, 2, 7};
        arc->minCost(labels, costs);
        plain->minCost(labels, plainCosts);
        ASSERT_EQ(costs, plainCosts);
        for (unsigned int label : labels) {
            ASSERT_EQ(arc->seekLabel(label), plain->seekLabel(label));
            while (plain->valid) {
                ASSERT_EQ(arc->inpLabel, label);
                ASSERT_EQ(arc->cost, ModelScore{});
                ASSERT_EQ(arc->nextArc(true), plain->nextArc(true));
            }
        }
    }
}

TYPED_TEST(ZeroCosts, refuseWhatTheyCannotHold) {
    const Ref<Vocab> vocab = letters();
    const auto messageOf = [&](const Ref<FsmGraph>& graph) -> std::string {
        try {
            this->packed(graph);
        } catch (const Exception& e) {
            return e.message();
        }
        return "";
    };
    EXPECT_EQ(messageOf(graphOf(vocab.get(), {{0, "a", 1, 1}}, {})),
              "can only handle arcs with cost 0\n");
    EXPECT_THAT(messageOf(graphOf(vocab.get(), {{0, "a", 0, 1}}, {{1, 1}})),
                testing::HasSubstr("Node can only handle exit costs 0 & WORSTSCORE"));
    const Ref<FsmGraph> wide(new FsmGraph(vocab.get(), nullptr));
    for (unsigned i = 0; i < 8191; ++i) wide->put(0, i, 0, ModelScore{}, 0);
    EXPECT_EQ(messageOf(wide), "");
    wide->put(0, 9000, 0, ModelScore{}, 0);
    EXPECT_THAT(messageOf(wide), testing::HasSubstr("8191"));
}

TEST(ZeroCostNode, refusesInTheNameOfItsMachine) {
    const CompactFsmZeroCostsNode node(ModelScore{}, 3, CompactFsmZeroCostsNode::GeneralNode);
    EXPECT_EQ(node.sizeInBytes(), 26u);
    FsmZeroCostMemStats stats;
    stats.add(node);
    stats.add(FsmZeroCostsNode(WORSTSCORE, 1, FsmZeroCostsNode::AllArcsLeadIntoSameNode));
    EXPECT_EQ(stats.getMemUsageInBytes(), 36);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { write(out, stats); }),
              fromHex("00000002 00000004 00000004"));
    try {
        FsmZeroCostsNode(ModelScore::fromRaw(1), 0, FsmZeroCostsNode::GeneralNode);
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(), "FsmZeroCostsNode can only handle exit costs 0 & WORSTSCORE");
    }
}

TYPED_TEST(ZeroCosts, surviveDamagedStreams) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph = graphOf(vocab.get(),
                                        {{0, "a", 0, 1},
                                         {0, "b", 0, 2},
                                         {1, "a", 0, 2},
                                         {1, "b", 0, 2},
                                         {2, "a", 0, 4},
                                         {2, "c", 0, 0},
                                         {4, "a", 0, 0},
                                         {4, "b", 0, 1}},
                                        {{4}});
    const std::string bytes = stored(this->packed(graph).get());
    EXPECT_THROW(this->read(fromHex("00000001"), nullptr), IOException);
    int readN = 0;
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<Fsm> fsm = this->read(damaged, vocab.get());
        ++readN;
        languageOf(fsm.get(), 5);
    });
    EXPECT_GT(readN, 0);
    // The first node has more arcs to the following nodes than there are nodes.
    EXPECT_THROW(this->read(fromHex("00000000 00000001 00000000 00000001 6001 00000005"), nullptr),
                 IOException);
    EXPECT_THROW(this->read(fromHex("00000000 00000000 00000000 00000000 00000000 46"), nullptr),
                 IOException);
    // The counts are high, but no data follow.
    EXPECT_THROW(this->read(fromHex("00000000 10000000 00000000 00000000"), nullptr), IOException);
}

TEST(CompactFsmZeroCosts, refusesPlacesWithinNodes) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> graph = graphOf(vocab.get(), {{0, "a", 0, 1}, {0, "b", 0, 1}}, {{1}});
    const Ref<CompactFsmZeroCosts> fsm(new CompactFsmZeroCosts(graph.get()));
    const unsigned long long end = fsm->arcs(0)->next;
    EXPECT_EQ(fsm->cost(end), ModelScore{});
    for (unsigned long long state = 1; state < end + 9; ++state) {
        if (state == end) continue;
        EXPECT_THROW(fsm->arcs(state), IllegalArgumentException) << state;
        EXPECT_THROW(fsm->cost(state), IllegalArgumentException) << state;
    }
}

/// Returns what f writes into the information log.
template <class F>
std::string logOf(F f) {
    const Ref<StringWriter> writer = StringWriter::construct();
    Log::setInfo(writer.get());
    f();
    Log::setInfo(nullptr);
    return writer->toString().utf8();
}

TEST(FsmZeroCosts, keepsDenseStateNumbers) {
    const Ref<Vocab> vocab = letters();
    const Ref<FsmGraph> chain = graphOf(vocab.get(), {{0, "a", 0, 1}, {1, "b", 0, 2}}, {{2}});
    EXPECT_THAT(
        logOf([&] { FsmZeroCosts packed(chain.get()); }),
        testing::StartsWith("keeping original state indexes\n"
                            "FsmZeroCosts 3 nodes => 26 bytes\n0 GeneralNode with 0 arcs\n"));
    EXPECT_EQ(stored(Ref<Fsm>(new FsmZeroCosts(chain.get())).get()),
              fromHex("00000000 00000003 00000000 00000002 6001 00000000 6001 00000001 E000"
                      "00000000 46"));
    EXPECT_THAT(logOf([&] { CompactFsmZeroCosts packed(chain.get()); }),
                testing::StartsWith("fsm 3 nodes => 14 bytes\n"));

    const Ref<FsmGraph> backwards = graphOf(vocab.get(), {{2, "a", 0, 1}, {1, "b", 0, 0}}, {{0}});
    EXPECT_EQ(FsmZeroCosts(backwards.get()).initial(), 2u);
    EXPECT_EQ(FsmZeroCosts(backwards.get()).arcs(2)->next, 1u);

    const Ref<FsmGraph> sparse = graphOf(vocab.get(), {{0, "a", 0, 2}}, {{2}});
    EXPECT_EQ(stored(Ref<Fsm>(new FsmZeroCosts(sparse.get())).get()),
              fromHex("00000000 00000002 00000000 00000001 6001 00000000 E000"
                      "00000000 54 0000000000000000 0000000000000002"));
}

}  // namespace
}  // namespace QEL
