/*
 * Tests what is built on or around finished networks: the fast way to make one, networks from
 * plain text, `FsmCnfNet` as a state machine over the slots, confusion counts, learned confidences
 * and `LinguisticIndex`. The helper `netOf` turns lists of words into slots and numbers the arcs
 * in the order in which they are written down, so tests can address them by that number.
 * Probabilities and costs are often compared as raw numbers, where 256 stands for 1.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "SampleLattice.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "connect/Classifier.h"
#include "lattice/FsmCnfNet.h"
#include "lattice/LinguisticIndex.h"

namespace QEL {
namespace {

using namespace sample;
using testing::ElementsAre;
using testing::ElementsAreArray;

struct Word {
    int entry;
    float post;
};

constexpr int kGap = LatticeIndexNULL;

/// Makes a network in which each slot lasts ten frames.
Ref<CnfNet> netOf(Dict* dict, const std::vector<std::vector<Word>>& slots) {
    const Ref<CnfNet> net(new CnfNet(dict));
    for (const std::vector<Word>& words : slots) {
        // The number of slots so far sets the time: the third slot covers frames 20 to 29.
        const int from = net->getNodeN() * 10;
        CnfNetNode node;
        for (const Word& word : words) {
            CnfNetArc arc = CnfNetArc::makeEmpty(word.post, from, from + 9);
            if (word.entry != kGap) {
                arc.dictX = word.entry;
                arc.isEmpty = false;
                arc.isFiller = word.entry == kNoise;
            }
            node.arcXs.pushBack(net->arcs.pushBack(arc));
        }
        net->nodes.pushBack(node);
    }
    return net;
}

std::vector<std::string> slotsOf(const CnfNet& net) {
    std::vector<std::string> texts;
    for (const Ref<CnfNetNodeIterator> slot = net.begin(); !slot->isNull(); slot->next()) {
        std::string text;
        for (int k = 0; k < slot->getArcN(); ++k) {
            const CnfNetArc& arc = slot->getArc(k);
            text += std::string(slot->getWord(k).utf8()) +
                    std::to_string(ModelScore(arc.post).raw()) + " ";
        }
        texts.push_back(text);
    }
    return texts;
}

TEST(CnfNet, isMadeFast) {
    const Ref<DictBase> dict = dictionary();
    const Ref<Lattice> words = lattice(
        dict.get(), {{0, kOne, 100}, {0, kTwo, 120}, {100, kThree, 200}, {120, kFour, 200}});
    const Ref<XLattice> graph(new XLattice(words.get(), 1, 1, 0, 0, 0, true));
    // Removes the exit arcs.
    graph->arcs.resize(4);
    // The graph is cut back by hand. The last node must lose its outgoing arcs too, as they would
    // refer to arcs that are gone.
    graph->nodes.resize(4);
    graph->nodes[3].outArcs.resize(0);
    for (XLatticeArc& arc : graph->arcs) arc.logpost = std::log(0.5f);
    graph->arcs[0].logpost = std::log(0.25f);
    const auto slots = [&](const Array<String>& kept, bool byEntry) {
        const Ref<CnfNet> net(new CnfNet(dict.get()));
        net->fastAlgo(graph.get(), kept, byEntry);
        return slotsOf(*net);
    };
    // The arcs aren't in the order given above: arc 0 is "two", and the probability of 0.25 set
    // for it shows as 64 below.
    ASSERT_EQ(graph->getWord(graph->arcs[0]), "two");
    EXPECT_THAT(slots({}, true), ElementsAre("one128 two64 -64 ", "four128 three128 "));
    EXPECT_EQ(messageOf([&] { slots({"huh"}, true); }), "unknown word huh used in keepFillers");

    // One of the two pronunciations covers both slots. Words with a probability of 0 are left out.
    XLatticeArc whole = graph->arcs[1];
    whole.dictX = kOneLong;
    // Node 3 is the last one, so the new arc spans both slots, yet it counts in the first alone:
    // 256 - 32 - 128 - 64 leaves 32 for the gap, and the second slot stays as it was.
    whole.rightX = 3;
    whole.logpost = std::log(0.125f);
    graph->addArc(whole);
    whole.logpost = static_cast<float>(kUnreachableCost);
    graph->addArc(whole);
    EXPECT_THAT(slots({}, true), ElementsAre("one32 one128 two64 -32 ", "four128 three128 "));
    EXPECT_THAT(slots({}, false), ElementsAre("one160 two64 -32 ", "four128 three128 "));
}

TEST(CnfNet, isMadeFromTexts) {
    const Ref<DictBase> dict = dictionary();
    const Ref<CnfNet> net(new CnfNet("three two", dict.get()));
    net->append(Ref<CnfNet>(new CnfNet("one", dict.get())).get());
    // Appending a network to itself has to stop at its old length of three slots.
    net->append(net.get());
    EXPECT_THAT(slotsOf(*net),
                ElementsAre("three256 ", "two256 ", "one256 ", "three256 ", "two256 ", "one256 "));
    EXPECT_EQ(Ref<CnfNet>(new CnfNet("", dict.get()))->getNodeN(), 0);
    // An unknown word gets an arc nonetheless, but without a dictionary entry.
    EXPECT_EQ(CnfNet("huh", dict.get()).arcs[0].dictX, LatticeIndexNULL);
}

TEST(FsmCnfNet, foldsGapsIntoWords) {
    const Ref<DictBase> dict = dictionary();
    const Ref<FsmCnfNet> fsm(
        new FsmCnfNet(netOf(dict.get(), {{{kOne, 0.6f}, {kTwo, 0.3f}, {kGap, 0.1f}},
                                         {{kOneLong, 0.5f}, {kNoise, 0.5f}}})
                          .get()));
    const auto arcsOf = [&](unsigned long long state) {
        std::vector<std::string> texts;
        const Ref<FsmArcIterator> arc = fsm->arcs(state);
        for (; arc->valid; arc->nextArc(false)) {
            texts.push_back(std::string(fsm->getInputVocab()->getWord(arc->inpLabel).utf8()) + " " +
                            std::to_string(arc->cost.raw()) + ">" + std::to_string(arc->next));
        }
        return texts;
    };
    EXPECT_EQ(fsm->initial(), 0u);
    // Costs are -256 * ln(p), cut to whole numbers: 0.6 gives 130, 0.5 gives 177, 0.1 gives 589.
    // Gaps and fillers get no arc of their own: 766 = 589 + 177 skips the first slot to say "one"
    // in the second, and 307 = 130 + 177 says "one" in the first and passes over the noise to the
    // end.
    EXPECT_THAT(arcsOf(0),
                ElementsAre("one 130>1", "one 307>2", "one 766>2", "two 308>1", "two 485>2"));
    EXPECT_THAT(arcsOf(1), ElementsAre("one 177>2"));
    EXPECT_THAT(arcsOf(2), ElementsAre());
    EXPECT_EQ(fsm->cost(2), ModelScore(0));
    EXPECT_EQ(fsm->cost(0), WORSTSCORE);
    const Ref<FsmArcIterator> arc = fsm->arcs(0);
    // With `true`, `nextArc` stays on the same label: two more arcs for "one" follow. After that
    // the iterator is used up, even though arcs for "two" exist.
    ASSERT_TRUE(arc->seekLabel(dict->getVocab()->getIndex("one")));
    EXPECT_TRUE(arc->nextArc(true) && arc->nextArc(true));
    EXPECT_FALSE(arc->nextArc(true) || arc->nextArc(false));
    EXPECT_FALSE(arc->seekLabel(77) || arc->nextArc(false));
    // A state without arcs raises an error here instead of returning false.
    EXPECT_EQ(messageOf([&] { fsm->arcs(2)->nextArc(false); }), "Iterator state is null");
    EXPECT_EQ(Ref<FsmCnfNet>(new FsmCnfNet(netOf(dict.get(), {}).get()))->initial(), FSMSTATENULL);
    EXPECT_EQ(messageOf([&] { fsm->write(nullptr); }), "FsmCnfNet::write");
}

TEST(CnfNet, countsConfusions) {
    const Ref<DictBase> dict = dictionary();
    const Ref<CnfNet> net = netOf(
        dict.get(), {{{kOne, 0.5f}, {kThree, 0.5f}}, {{kGap, 1}}, {{kTwo, 0.5f}, {kOne, 0.5f}}});
    const Ref<Hypo> best =
        netOf(dict.get(), {{{kOne, 1}}, {{kNoise, 1}}, {{kTwo, 1}}, {{kFour, 1}}})->bestHypo();
    ASSERT_EQ(best->items.size(), 4);
    EXPECT_EQ(best->getCost(), ModelScore(4));
    EXPECT_THAT(net->getConfusionCounts(best), ElementsAre(1, 0, 0));
    // The density is the mean of the counts, (1 + 0 + 0) / 3. An empty hypothesis gives 0 rather
    // than a division by zero.
    EXPECT_NEAR(net->getConfusionDensity(best), 1 / 3.0, 1e-9);
    EXPECT_EQ(net->getConfusionDensity(new Hypo(dict.get())), 0);
}

/// Always returns the first feature.
class FakeClassifier : public Classifier {
public:
    void eval(Matrix<float>& out, const Matrix<float>& in) override {
        out.resize(in.rows(), outputN);
        out.fill(0);
        // Puts half the first feature into the last column and leaves the others 0, so a
        // confidence read from the wrong column would show.
        for (int r = 0; r < in.rows(); ++r) out[r][outputN - 1] = in[r][0] / 2;
    }
    int outputN = 2;

    void randomize() override {}
    int getOutputN() const override { return outputN; }
    int getInputN() const override { return 14; }
    void getWeights(Vector<float>&) const override {}
    void setWeights(const Vector<float>&) override {}
    double error(const Vector<float>&, const Vector<short>&, const Matrix<float>&) override {
        return 0;
    }
    double error(const Vector<float>&, const Matrix<float>&, const Matrix<float>&) override {
        return 0;
    }
    double errorGrad(Vector<float>&, const Vector<float>&, const Vector<short>&,
                     const Matrix<float>&, bool) override {
        return 0;
    }
    double errorGrad(Vector<float>&, const Vector<float>&, const Matrix<float>&,
                     const Matrix<float>&, bool) override {
        return 0;
    }
    void errorDelta(Matrix<float>&, const Vector<short>&, const Matrix<float>&) override {}
    void errorDelta(Matrix<float>&, const Matrix<float>&, const Matrix<float>&) override {}
    void logeval(Matrix<Fixed16>&, const Matrix<Fixed16>&) override {}
    void write(ObjectOutputStream*) const override {}
};

TEST(CnfNet, learnsConfidences) {
    const Ref<DictBase> dict = dictionary();
    const Ref<CnfNet> net = netOf(
        dict.get(), {{{kOne, 0.75f}, {kGap, 0.25f}}, {{kGap, 1}}, {{kTwo, 0.5f}, {kThree, 0.5f}}});
    // Arc 4 is "three" in the last slot. Its score of 30 over ten frames comes back as 3 in the
    // second row and its cost as 2, so the row describes "three", though "two" is just as likely.
    net->arcs[4].score = 30;
    net->arcs[4].cost = 2;
    Matrix<float> features;
    net->computeConfidenceFeatures(features);
    ASSERT_EQ(features.rows(), 2);
    const float ln2 = std::log(2.0f), ln10 = std::log(10.0f);
    // In the first row, -0.2877 is ln(0.75), 0.5623 the entropy of 0.75 and 0.25, and 0.8113 the
    // same divided by ln(2).
    const std::vector<float> expected[] = {
        {0.75f, -0.2877f, 0, 0, 0, 0, 0.5623f, 0.8113f, 1, 1, 0.25f, ln2, ln2, ln10},
        {0.5f, -ln2, 0, 0, 3, 2, ln2, 1, 2 / 3.0f, 2 / 3.0f, 0, ln2, 0, ln10}};
    for (int r = 0; r < 2; ++r) {
        for (int c = 0; c < 14; ++c)
            EXPECT_NEAR(features[r][c], expected[r][c], 1e-4) << r << " " << c;
    }

    const Ref<CnfNet> said =
        netOf(dict.get(), {{{kOne, 1}}, {{kNoise, 1}}, {{kTwo, 1}}, {{kThree, 1}}});
    // There is one target per word and none for the noise. It is 1 if the word lines up with the
    // reference: "two" gets 0 if it is left out there or replaced by "four", while a reference
    // word missing from the network costs nothing.
    const struct {
        const char* reference;
        std::vector<short> targets;
    } cases[] = {{"", {0, 0, 0}},
                 {"one three", {1, 0, 1}},
                 {"one four three", {1, 0, 1}},
                 {"one two huh three", {1, 1, 1}}};
    for (const auto& c : cases) {
        Vector<short> targets;
        said->computeConfidenceTargets(c.reference, targets);
        EXPECT_THAT(targets, ElementsAreArray(c.targets)) << c.reference;
    }

    const Ref<FakeClassifier> classifier(new FakeClassifier);
    // Half of 0.75 and of 0.5, as the classifier returns. The slot with nothing but a gap has no
    // row of features and so no entry here.
    EXPECT_THAT(net->estimateConfidences(classifier.get()), ElementsAre(0.375f, 0.25f));
    EXPECT_EQ(net->arcs[0].conf, 0.375f);
    EXPECT_EQ(net->arcs[2].conf, 0);
    classifier->outputN = 1;
    EXPECT_THROW(net->estimateConfidences(classifier.get()), IllegalArgumentException);
}

TEST(LinguisticIndex, spreadsTextsOverTime) {
    const Ref<Vocab> vocab = dictionary()->getVocab();
    const auto framesOf = [](const LinguisticIndex& index) {
        std::vector<int> frames;
        for (const LinguisticIndexNode& node : index.nodes) frames.push_back(node.frameX);
        return frames;
    };
    const Ref<LinguisticIndex> index(new LinguisticIndex("one huh two", vocab.get(), 100));
    // Three words share 100 frames, so the borders are at 0, 33, 66 and 100. The unknown "huh"
    // takes up time but is left out of the text.
    EXPECT_THAT(framesOf(*index), ElementsAre(0, 33, 66, 100));
    EXPECT_EQ(index->getFirstBest(), "one two ");
    // Exact sixths of 50 would end at 50. The 49 pins down how rounded steps are cut to whole
    // frames, so another way to compute the borders may fail here.
    EXPECT_THAT(framesOf(LinguisticIndex("a b c d e f", vocab.get(), 50)),
                ElementsAre(0, 8, 16, 25, 33, 41, 49));
    EXPECT_EQ(LinguisticIndex(" ", vocab.get(), 50).toString(),
              "<LinguisticIndex>\n</LinguisticIndex>\n");

    // Appends the index to itself, with 40 added to the copied frames. The former last node gets
    // an arc with symbol -1, which adds no word to the text.
    index->appendIndex(index.get(), 40);
    EXPECT_THAT(framesOf(*index), ElementsAre(0, 33, 66, 100, 40, 73, 106, 140));
    EXPECT_EQ(index->nodes[3].arcs[0].symbol, -1);
    const Ref<Vocab> other(new VocabBase(false));
    other->put("two");
    // The new vocabulary knows just "two", so "one" is added behind it and gets number 1.
    index->replaceVocab(other.get());
    EXPECT_EQ(index->getFirstBest(), "one two one two ");
    EXPECT_EQ(index->nodes[0].arcs[0].symbol, 1);
}

TEST(LinguisticIndex, isStored) {
    const Ref<DictBase> dict = dictionary();
    const Ref<LinguisticIndex> index(new LinguisticIndex(
        netOf(dict.get(), {{{kOne, 0.5f}, {kGap, 0.5f}}, {{kThree, 1}}}).get()));
    const auto bytesOf = [](const LinguisticIndex& x) {
        return written([&](ObjectOutputStream* out) { x.write(out); });
    };
    const float half = -std::log(0.5f);
    // After the first number come three nodes, each with its frame, a 16-bit count of arcs, and a
    // symbol and a cost per arc. The cost -0.0f is -log(1); the bytes tell it from 0.0f.
    const std::string bytes =
        streamBytes(1, 3, 0, short{2}, 0, half, -1, half, 10, short{1}, 2, -0.0f, 19, short{0});
    EXPECT_EQ(bytesOf(*index), bytes);
    const Ref<LinguisticIndex> again =
        LinguisticIndex::readAndConstruct(streamOver(bytes).get(), dict->getVocab().get());
    EXPECT_EQ(again->toString(), index->toString());
    EXPECT_EQ(again->getFirstBest(), "one three ");
    EXPECT_EQ(messageOf([&] {
                  LinguisticIndex::readAndConstruct(streamOver(bytes).get(), nullptr)->toString();
              }),
              "LinguisticIndex without vocabulary");
    forEachDamage(bytes, [&](const std::string& damaged) {
        LinguisticIndex::readAndConstruct(streamOver(damaged).get(), dict->getVocab().get())
            ->toString();
    });
    // Above 32767, the 16-bit count has to be read as unsigned. 65536 no longer fits, so writing
    // fails instead of storing 0.
    index->nodes[0].arcs.resize(40000);
    EXPECT_EQ(LinguisticIndex::readAndConstruct(streamOver(bytesOf(*index)).get(), nullptr)
                  ->nodes[0]
                  .arcs.size(),
              40000);
    index->nodes[0].arcs.resize(65536);
    EXPECT_THROW(bytesOf(*index), Exception);
}

}  // namespace
}  // namespace QEL
