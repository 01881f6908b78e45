#include <gtest/gtest.h>

#include "decoder/ResultContainer.h"

namespace QEL {
namespace {

/// A decoder that notes which results it is asked for.
class AskedDecoder : public DecoderBase {
public:
    Ref<Fsm> getFsm() const override { return nullptr; }
    Ref<HmmSet> getHmmSet() const override { return nullptr; }
    int getFrameIndex() const override { return 0; }
    void registerModels(ScoreCache*) const override {}
    void processRegisteredModels(ScoreCache*) override {}
    ModelScore getBestScore() const override { return WORSTSCORE; }
    ModelScore getAcousticPortionOfBestScore() const override { return WORSTSCORE; }
    bool didExpandWordsInLastFrame() const override { return false; }
    ModelScore bestBacktraceScore(ModelScore, BacktraceType, ModelScore&) const override {
        return WORSTSCORE;
    }
    int bestBacktraceFrameN(ModelScore, BacktraceType) const override { return 0; }
    int getLastFinalizedFrame() const override {
        asked += "f ";
        return 7;
    }
    Ref<Hypo> hypo(ModelScore weight, int frameN) const override {
        ask("h", {weight.toInt(), frameN});
        return new Hypo(nullptr);
    }
    Ref<LabelMap> getLabel(ScoreCache*, ModelScore weight, int frameN) const override {
        ask("l", {weight.toInt(), frameN});
        return new LabelMap(nullptr, static_cast<AbstractInstMap*>(nullptr));
    }
    Ref<Lattice> lattice(ModelScore weight, ModelScore beam, int mode, int frameN) const override {
        ask("w", {weight.toInt(), beam.toInt(), mode, frameN});
        return new Lattice(nullptr);
    }
    int getActiveNodeN() const override { return 0; }

    void ask(const char* what, std::initializer_list<int> with) const {
        asked += what;
        for (int x : with) asked += std::to_string(x) + ",";
        asked.back() = ' ';
    }
    mutable std::string asked;
};

TEST(ResultContainer, asksOnceForEachResult) {
    const Ref<AskedDecoder> decoder(new AskedDecoder);
    const Ref<ResultContainer> results(new ResultContainer(decoder.get(), nullptr));
    const auto askedBy = [&](auto f) {
        decoder->asked.clear();
        f();
        return decoder->asked;
    };
    const auto askAll = [&](int weight) {
        const Ref<Hypo> hypo = results->getHypo(ModelScore(weight));
        EXPECT_EQ(results->getHypo(ModelScore(weight)), hypo);
        EXPECT_NE(results->getLabel(ModelScore(weight)), results->getLabel(ModelScore(weight)));
        EXPECT_EQ(results->getLattice(ModelScore(weight), ModelScore(9), 2),
                  results->getLattice(ModelScore(weight), ModelScore(9), 2));
        EXPECT_EQ(results->getLastFinalizedFrame(), 7);
    };
    EXPECT_EQ(askedBy([&] { askAll(0); }), "h0,-1 l0,-1 w0,9,2,-1 f ");
    EXPECT_EQ(askedBy([&] { askAll(0); }), "");
    EXPECT_EQ(askedBy([&] { askAll(1); }), "h1,-1 l1,-1 w1,9,2,-1 ");
    EXPECT_EQ(askedBy([&] { results->getLattice(ModelScore(1), ModelScore(9), 0); }), "w1,9,0,-1 ");
    EXPECT_EQ(askedBy([&] { results->getLattice(ModelScore(1), ModelScore(8), 0); }), "w1,8,0,-1 ");
    results->setResultFrameN(-1);
    EXPECT_EQ(askedBy([&] { results->getHypo(ModelScore(1)); }), "");
    results->setResultFrameN(30);
    EXPECT_EQ(askedBy([&] { askAll(1); }), "h1,30 l1,30 w1,9,2,30 f ");
}

}  // namespace
}  // namespace QEL
