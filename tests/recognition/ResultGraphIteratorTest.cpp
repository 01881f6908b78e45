/*
 * Builds a small word lattice by hand and reads it back through the graph iterator. The fixture
 * fills the lattice and then puts the iterator on top of it, with frame 0 at 2000 ms. One test
 * walks the arcs of the merged initial state, the other jumps between states and checks that a
 * copy keeps its own place.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "recognition/ResultGraphIterator.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

/// The first frame of the lattice has two nodes, with two and three arcs. One more node ends the
/// utterance.
class ResultGraphIteratorTest : public testing::Test {
protected:
    ResultGraphIteratorTest() {
        for (const char* word : {"a", "b", "c", "d", "e"}) {
            dict->append(vocab->put(word), {0}, ModelScore(0));
        }
        const int end = lattice->putNode(150, 9, 0, 0, 0);
        lattice->nodeAt(end).cost = ModelScore::fromRaw(WORSTSCORE.raw() - 1);
        const int second = lattice->putNode(0, 1, 0, 0, 0);
        first = lattice->putNode(0, 2, 0, 0, 0);
        // Words 0 and 1 leave one node, words 2 to 4 the other. Only word 4, "e", gets the flag
        // that makes its arc count as empty.
        for (int word = 0; word < 5; ++word) {
            lattice->putArc(word < 2 ? first : second, word, word == 4, ModelScore(word),
                            ModelScore(0.5f), end, false);
        }
        graph = new ResultGraphIterator(lattice.get(), nullptr, 2000, 100);
    }

    Ref<Vocab> vocab{new VocabBase(true)};
    Ref<ImmutableInstMap> units = build::makeInstMap({{"phone", {"a"}}}, {{"a", {0}}});
    Ref<Dict> dict{new DictBase(vocab.get(), units.get())};
    Ref<Lattice> lattice{new Lattice(dict.get())};
    int first = 0;
    Ref<ResultGraphIterator> graph;
};

TEST_F(ResultGraphIteratorTest, allFirstNodesAreTheInitialState) {
    EXPECT_EQ(graph->getArcN(), 5u);
    EXPECT_FALSE(graph->isStateFinal());
    std::string words;
    for (bool has = graph->seekFirstArc(); has; has = graph->nextArc()) {
        EXPECT_EQ(graph->getState(), static_cast<unsigned long long>(first));
        EXPECT_EQ(graph->getStateTime(), 2000u);
        EXPECT_EQ(graph->getArcCost(), graph->getArcAcousticScore() + graph->getArcFsmScore());
        EXPECT_EQ(graph->isArcEmpty(), graph->getArcWord() == "e");
        EXPECT_EQ(graph->getArcSpokenForm(), graph->getArcWord());
        words += graph->getArcWord().utf8();
    }
    // Within a node, the arc that was put last comes first, and so does the node that was put
    // last: b, a, then e, d, c.
    EXPECT_EQ(words, "baedc");
    EXPECT_FALSE(graph->nextArc());
    EXPECT_EQ(messageOf([&] { graph->getArcWord(); }), "(null)");
}

TEST_F(ResultGraphIteratorTest, goesToStatesAndCopiesItself) {
    const Ref<IGraphIterator> other = graph->copy();
    graph->seekState(graph->getArcTargetState());
    // The end node is at frame 150. With 10 ms a frame, that is 1500 ms behind the start at 2000.
    EXPECT_EQ(graph->getStateTime(), 3500u);
    EXPECT_TRUE(graph->isStateFinal());
    EXPECT_FALSE(graph->hasArc());
    EXPECT_EQ(other->getArcWord(), "b");
    // The lattice has three nodes, so 3 is the first index behind them. The other value would
    // become 0, a valid index, if it were cut to 32 bits.
    for (unsigned long long state : {3ULL, 1ULL << 32}) {
        EXPECT_EQ(messageOf([&] { graph->seekState(state); }), "not a valid state index");
    }
    // The failed jumps must leave the iterator where it was.
    EXPECT_EQ(graph->getStateTime(), 3500u);
}

}  // namespace
}  // namespace QEL
