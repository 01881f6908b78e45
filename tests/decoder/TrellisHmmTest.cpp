#include <gtest/gtest.h>

#include <random>

#include "decoder/TrellisHmm.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kModelN = 40;

/// Computes state by state which models a row needs.
BitSet wantedBy(const TrellisToken* row, const Array<int>& models, TrellisHmm::Wanted wanted) {
    BitSet marked(kModelN + 1);
    for (int s = 0; s < models.size(); ++s) {
        const bool isSoon = s > 0 && row[s - 1].isReachable() && wanted == TrellisHmm::Wanted::Soon;
        if (row[s].isReachable() || isSoon || wanted == TrellisHmm::Wanted::All) {
            marked.set(models[s]);
        }
    }
    return marked;
}

TEST(TrellisHmm, searchesLikeItsTopology) {
    std::mt19937 random(3);
    const auto draw = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    std::vector<ModelScore> costs(kModelN);
    const Ref<build::FunctionModeler> modeler(new build::FunctionModeler(
        kModelN, [&](int, int model) { return costs[static_cast<std::size_t>(model)]; }));
    const Ref<TopoMap> topos(new TopoMap(static_cast<AbstractInstMap*>(nullptr)));
    const Ref<HmmSet> hmms(new HmmSet(topos.get(), modeler.get()));
    for (int round = 0; round < 200; ++round) {
        const int stateN = 1 + round % 8;
        const bool isDoubled = draw(2) == 0;
        Array<int> models;
        for (int s = 0; s < stateN; ++s) {
            models.pushBack(isDoubled && s % 2 == 1 ? models.back() : draw(kModelN));
        }
        Array<unsigned short> states;
        states.resize_(stateN, 0);
        const bool isForward = draw(4) > 0;
        Ref<Topo> topo(new TopoFwd("forward", states, ModelScore(0.5f), ModelScore(1)));
        if (!isForward)
            topo = new TopoSkip("skip", states, ModelScore(1), ModelScore(2), ModelScore(3));
        const Ref<Hmm> hmm = Hmm::construct(models, topo.get());
        const TrellisHmm plain(*hmm);
        ASSERT_EQ(plain.getTokenN(), stateN + 1);
        EXPECT_EQ(plain.getFirstModel(), models[0]);

        std::vector<TrellisToken> row(static_cast<std::size_t>(stateN) + 1);
        row[0] = {ModelScore(draw(9)), 7};
        for (int t = 0; t < 10; ++t) {
            SCOPED_TRACE(testing::Message() << "round " << round << " frame " << t);
            for (const auto wanted :
                 {TrellisHmm::Wanted::Reached, TrellisHmm::Wanted::Soon, TrellisHmm::Wanted::All}) {
                // With other topologies, paths may have left the first states.
                if (!isForward) break;
                BitSet marked(kModelN + 1);
                plain.markModels(marked, row.data(), wanted);
                EXPECT_EQ(marked, wantedBy(row.data(), models, wanted));
            }
            for (ModelScore& cost : costs) cost = ModelScore::fromRaw(draw(1000));
            ScoreCacheRegisteredModels cache(hmms.get(), 1);
            cache.add(t, Ref<FeatureFrame>(new FeatureFrame(1)).get());
            for (int model : models) cache.registerModel(model);
            cache.computeScores(t);
            std::vector<TrellisToken> expected = row;
            const ModelScore best =
                topo->evaluate(hmm->getModels(), expected.data(), stateN + 1, cache);
            EXPECT_EQ(plain.evaluate(row.data(), cache), best);
            for (std::size_t s = 0; s < row.size(); ++s) {
                EXPECT_EQ(row[s].score, expected[s].score);
                EXPECT_EQ(row[s].word, expected[s].word);
            }
        }
    }
}

}  // namespace
}  // namespace QEL
