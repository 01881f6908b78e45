/*
 * Tests how a lattice is built, pruned, stored and read. Nodes are found by frame and state and
 * arcs refer to them by index, so a test keeps the numbers that nodeAt returns or counts them in
 * the order of creation. Removing a node also removes what could only be reached through it, and
 * reading rejects arcs that lead back in time or round in a circle.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lattice/LatticeIterator.h"
#include "training/RecognizerBuilder.h"
#include "word/Vocab.h"

namespace QEL {
namespace {

Ref<DictBase> dictionary() {
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(
        vocab.get(), build::makeInstMap({{"phone", {"a", "b"}}}, {{"a", {0}}, {"b", {1}}}).get()));
    for (const char* word : {"one", "two", "three"}) {
        dict->append(vocab->put(word), dict->getInstMap()->getIndices("a b"), ModelScore(0));
    }
    return dict;
}

// Asking again for the same frame and state gives the node that is already there, not a second
// one.
int nodeAt(Lattice& lattice, int frame, unsigned long long state = 0) {
    return lattice.putNode(frame, state, 0xFFFF, 0xFFFF, LatticeIndexNULL);
}

// The cost is 1 for each arc, so two arcs for a word between the same nodes differ only in their
// score.
int arc(Lattice& lattice, int from, int word, int to, int score = 0) {
    return lattice.putArc(from, word, false, ModelScore(score), ModelScore(1), to, false);
}

TEST(Lattice, removesWhatCanNoLongerBeReached) {
    const Ref<Lattice> owner(new Lattice(dictionary().get()));
    Lattice& lattice = *owner;
    const int a = nodeAt(lattice, 7), b = nodeAt(lattice, 9), c = nodeAt(lattice, 12);
    const int side = nodeAt(lattice, 7, 1), end = nodeAt(lattice, 15);
    EXPECT_EQ(nodeAt(lattice, 7), a);
    EXPECT_EQ(lattice.getStartFrameX(), 7);
    const int first = arc(lattice, a, 0, b, 5);
    // The same word between the same nodes keeps its arc. Of the scores 5, 3 and 4 the lowest
    // stays, whatever the order in which they come.
    EXPECT_EQ(arc(lattice, a, 0, b, 3), first);
    EXPECT_EQ(arc(lattice, a, 0, b, 4), first);
    EXPECT_EQ(lattice.arcAt(first).score, ModelScore(3));
    arc(lattice, b, 1, c);
    arc(lattice, c, 2, end);
    arc(lattice, side, 1, end);

    // b can't be removed while the arc from a leads to it. Once a is gone, b and then c have no
    // way in and go with it.
    EXPECT_FALSE(lattice.removeNode(b));
    EXPECT_TRUE(lattice.removeNode(a));
    EXPECT_FALSE(lattice.removeNode(a));
    EXPECT_EQ(lattice.nodesAt(9)->getSize(), 0);
    EXPECT_EQ(lattice.nodesAt(12)->getSize(), 0);
    // Two arcs led to the end, from c and from side. The one from side is left, so the end stays.
    EXPECT_EQ(lattice.nodeAt(end).fanIn, 1);
    EXPECT_EQ(nodeAt(lattice, 20), a);  // The place that was freed last is used first.
}

// The chain is as long as that of a quarter of an hour of speech.
TEST(Lattice, removesLongChains) {
    const Ref<Lattice> owner(new Lattice(dictionary().get()));
    Lattice& lattice = *owner;
    const int first = nodeAt(lattice, 0);
    for (int frame = 1, from = first; frame < 90000; ++frame) {
        const int to = nodeAt(lattice, frame);
        arc(lattice, from, 0, to);
        from = to;
    }
    EXPECT_TRUE(lattice.removeNode(first));
    // With no node left, the first used frame is the one behind the last.
    EXPECT_EQ(lattice.getStartFrameX(), lattice.getFrameN());
}

TEST(Lattice, isStored) {
    const Ref<DictBase> dict = dictionary();
    const Ref<Lattice> owner(new Lattice(dict.get()));
    Lattice& lattice = *owner;
    const int a = nodeAt(lattice, 0), b = nodeAt(lattice, 5, 77);
    arc(lattice, a, 2, b, 4);
    arc(lattice, a, 0, b, 6);
    lattice.nodeAt(b).cost = ModelScore(2);
    const std::string bytes = written([&](ObjectOutputStream* out) { lattice.write(out); });
    const Ref<Lattice> again = Lattice::readAndConstruct(streamOver(bytes).get(), dict.get());
    const Ref<LatticeArcIterator> arcs = again->nodesAt(0)->arcs();
    ASSERT_EQ(arcs->getSize(), 2);
    // Each time the lattice is read, the order of the arcs is reversed.
    EXPECT_EQ(arcs->getArc().word, 2);
    EXPECT_EQ(arcs->toString(),
              "<LatticeArc word=\"three\" index=\"2\" isFiller=\"F\" isAutoPunct=\"F\" "
              "score=\"4.000000\" cost=\"1.000000\" to=\"1\"/>");
    EXPECT_EQ(again->nodesAt(5)->getNode().state, 77u);
    EXPECT_EQ(again->nodesAt(5)->getNode().cost, ModelScore(2));
    // toString walks through the result, so that indices from damaged bytes are also used and not
    // just read.
    forEachDamage(bytes, [&](const std::string& damaged) {
        Lattice::readAndConstruct(streamOver(damaged).get(), dictionary().get())->toString();
    });
}

TEST(Lattice, isReadWithoutCircles) {
    const Ref<DictBase> dict = dictionary();
    const struct {
        const char* what;
        std::vector<std::pair<int, int>> arcs;
        const char* message;
    } cases[] = {
        {"a word and punctuation", {{0, 1}, {1, 2}}, "(nothing thrown)"},
        {"back in time", {{0, 1}, {1, 0}}, "Lattice: impossible arc"},
        {"round", {{0, 1}, {1, 2}, {2, 3}, {3, 1}}, "Lattice: arcs lead round in a circle"},
        {"to itself", {{1, 1}}, "Lattice: arcs lead round in a circle"},
    };
    for (const auto& c : cases) {
        const Ref<Lattice> lattice(new Lattice(dict.get()));
        nodeAt(*lattice, 0);
        // These become nodes 1, 2 and 3, all in frame 5, so arcs among them can form a circle
        // without going back in time.
        for (unsigned state : {3, 2, 1}) nodeAt(*lattice, 5, state);
        for (const auto& [from, to] : c.arcs) arc(*lattice, from, 0, to);
        const std::string bytes = written([&](ObjectOutputStream* out) { lattice->write(out); });
        // Building and writing accept such arcs. The check is made when the bytes are read.
        EXPECT_EQ(
            messageOf([&] { Lattice::readAndConstruct(streamOver(bytes).get(), dict.get()); }),
            c.message)
            << c.what;
    }
}

}  // namespace
}  // namespace QEL
