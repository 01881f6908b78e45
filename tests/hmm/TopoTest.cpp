#include <gtest/gtest.h>

#include <random>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "hmm/HmmMap.h"
#include "hmm/ScoreCache.h"
#include "hmm/TopoDur.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

using Units = Array<unsigned short>;

ModelScore raw(int x) { return ModelScore::fromRaw(x); }

/// Scores 8 models with a table that tests can change.
struct Scores {
    Scores()
        : units(build::makeInstMap({{"state", {"s"}}}, {{"s", {0}}})),
          topos(new TopoMap(units.get())),
          modeler(new build::FunctionModeler(8,
                                             [this](int, int m) {
                                                 ++asked;
                                                 return costs[static_cast<std::size_t>(m)];
                                             })),
          set(new HmmSet(topos.get(), modeler.get())),
          cache(new ScoreCacheRegisteredModels(set.get(), 0)) {}

    void compute(int t, std::initializer_list<int> models) {
        const Ref<FeatureFrame> frame(new FeatureFrame(1));
        (*frame)[0] = 5;
        cache->add(t, frame.get());
        for (int m : models) cache->registerModel(m);
        cache->computeScores(t);
    }

    std::vector<ModelScore> costs = std::vector<ModelScore>(8, raw(0));
    int asked = 0;
    Ref<ImmutableInstMap> units;
    Ref<TopoMap> topos;
    Ref<build::FunctionModeler> modeler;
    Ref<HmmSet> set;
    Ref<ScoreCacheRegisteredModels> cache;
};

/// Computes the best path to each state and out of the HMM, by trying all transitions.
std::vector<TrellisToken> slowStep(const std::vector<TrellisToken>& tokens,
                                   const std::vector<ModelScore>& costs, ModelScore loop,
                                   ModelScore fwd, ModelScore skip) {
    const std::size_t n = tokens.size() - 1;
    std::vector<TrellisToken> next(n + 1);
    const auto offer = [&](std::size_t to, const TrellisToken& from, ModelScore cost) {
        if (to > n || cost >= next[to].score) return;
        next[to] = from;
        next[to].score = cost;
    };
    for (std::size_t i = n; i-- > 0;) {
        if (!tokens[i].isReachable()) continue;
        const ModelScore e = tokens[i].score + costs[i];
        offer(i + 1, tokens[i], e + fwd);
        offer(i + 2, tokens[i], e + skip);
    }
    std::vector<TrellisToken> result = next;
    next.assign(n + 1, TrellisToken());
    for (std::size_t i = 0; i < n; ++i) {
        if (tokens[i].isReachable()) offer(i, tokens[i], tokens[i].score + costs[i] + loop);
    }
    for (std::size_t i = 0; i <= n; ++i) {
        if (next[i].score <= result[i].score) result[i] = next[i];
    }
    return result;
}

TEST(Topo, stepsFindTheBestTransitions) {
    std::mt19937 random(2);
    for (int round = 0; round < 2000; ++round) {
        Scores s;
        const std::size_t stateN = 1 + random() % 5;
        Units insts(static_cast<unsigned>(stateN), 0);
        std::vector<int> models;
        for (std::size_t i = 0; i < 8; ++i) s.costs[i] = raw(static_cast<int>(random() % 1000));
        std::vector<ModelScore> costs;
        for (std::size_t i = 0; i < stateN; ++i) {
            models.push_back(static_cast<int>(random() % 8));
            costs.push_back(s.costs[static_cast<std::size_t>(models.back())]);
        }
        s.compute(0, {0, 1, 2, 3, 4, 5, 6, 7});
        const ModelScore loop = raw(static_cast<int>(random() % 300));
        const ModelScore fwd = raw(static_cast<int>(random() % 300));
        const bool skips = random() % 2;
        const ModelScore skip = skips ? raw(static_cast<int>(random() % 300)) : WORSTSCORE;
        const Ref<Topo> topo(skips ? static_cast<Topo*>(new TopoSkip("t", insts, loop, fwd, skip))
                                   : new TopoFwd("t", insts, loop, fwd));
        std::vector<TrellisToken> tokens(stateN + 1);
        for (std::size_t i = 0; i < 1 + random() % stateN; ++i) {
            tokens[i].score = raw(static_cast<int>(random() % 1000));
            tokens[i].setIndex(static_cast<std::uint32_t>(i));
        }
        std::vector<TrellisToken> expected = slowStep(tokens, costs, loop, fwd, skip);
        const ModelScore best =
            topo->evaluate(models.data(), tokens.data(), static_cast<int>(tokens.size()), *s.cache);
        ModelScore expectedBest = WORSTSCORE;
        for (std::size_t i = 0; i <= stateN; ++i) {
            ASSERT_EQ(min(tokens[i].score, WORSTSCORE), expected[i].score) << i;
            expectedBest = min(expectedBest, expected[i].score);
        }
        ASSERT_EQ(best, expectedBest);
    }
}

TEST(Topo, strictlyForwardPathsMoveEachFrame) {
    Scores s;
    s.costs = {raw(10), raw(20), raw(0), raw(0), raw(0), raw(0), raw(0), raw(0)};
    s.compute(0, {0, 1});
    struct Flat : DurModel {
        Flat() : DurModel("t") {}
        void rescale(double) override {}
        ModelScore basePenalty() const override { return raw(1000); }
        ModelScore incrPenalty(unsigned char) const override { return raw(100); }
        ModelScore exitPenalty(unsigned char d) const override { return raw(10000 * d); }
        void write(ObjectOutputStream*, DurModelMap*) const override {}
    };
    auto* timed = TopoDurStrictlyFwd::newInstance("t", Units{0, 0}, s.topos.get());
    timed->setPenalties(*Ref<DurModel>(new Flat));
    const struct {
        const Topo* topo;
        int expected[3];
    } cases[] = {
        {TopoStrictlyFwd::newInstance("s", Units{0, 0}, s.topos.get()), {15, 15, 27}},
        // The second path has been in its state for four frames.
        {timed, {1115, 1115, 40127}},
    };
    for (const auto& c : cases) {
        TrellisToken tokens[3] = {{raw(5), 1}, {raw(7), 3u << 24 | 2}, {raw(1), 9}};
        const int models[] = {0, 1};
        EXPECT_EQ(c.topo->evaluate(models, tokens, 3, *s.cache), raw(c.expected[0]));
        const std::uint32_t indices[] = {1, 1, 2};
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(tokens[i].score, raw(c.expected[i])) << c.topo->name.utf8() << i;
            EXPECT_EQ(tokens[i].index(), indices[i]);
        }
        TinyTrellisToken tiny[3];
        EXPECT_EQ(messageOf([&] {
                      c.topo->normalizeAndEvaluate(models, tiny, 3, *s.cache,
                                                   TinyScore::fromRaw(0));
                  }),
                  "Topo.normalizeAndEvaluate");
    }
}

TEST(Topo, aModelWithoutCostNeverWins) {
    Scores s;
    s.costs[1] = raw(0x7FFFFFFF);
    s.compute(0, {0, 1});
    const TopoFwd topo("t", Units{0, 0, 0}, raw(0x7FFFFFFF), raw(1));
    TrellisToken tokens[4];
    for (int i = 0; i < 3; ++i) tokens[i].score = raw(100);
    const int models[] = {1, 1, 1};
    EXPECT_GE(topo.evaluate(models, tokens, 4, *s.cache), WORSTSCORE);

    // An HMM without states has no path.
    tokens[0].score = raw(100);
    EXPECT_EQ(topo.evaluate(models, tokens, 1, *s.cache), WORSTSCORE);
    EXPECT_EQ(tokens[0].score, raw(100));
}

TEST(Topo, stepsInSixteenBitsFollowThePlainOnes) {
    Scores s;
    s.costs = {raw(1600), raw(800), raw(160), raw(0), raw(0), raw(0), raw(0), WORSTSCORE};
    s.compute(0, {0, 1, 2, 7});
    const TopoFwd topo("t", Units{0, 0}, raw(32), raw(64));
    TinyTrellisToken tokens[3];
    tokens[0].score = TinyScore::fromRaw(10);
    tokens[0].index = 5;
    const int models[] = {0, 1};
    const TinyScore norm = TinyScore::fromRaw(20);
    // The score is 10 + 100 - 20, and 2 more for staying or 4 for going on.
    EXPECT_EQ(topo.normalizeAndEvaluate(models, tokens, 3, *s.cache, norm).raw(), 92);
    EXPECT_EQ(tokens[0].score.raw(), 92);
    EXPECT_EQ(tokens[1].score.raw(), 94);
    EXPECT_EQ(tokens[1].index, 5);
    EXPECT_FALSE(tokens[2].isReachable());
    // Forbidden models stay forbidden.
    const int forbidden[] = {7, 7};
    EXPECT_GE(topo.normalizeAndEvaluate(forbidden, tokens, 3, *s.cache, norm).raw(), 15984);
}

TEST(ScoreCache, scoresOnlyWhatIsNewInAReusedFrame) {
    Scores s;
    for (int m = 0; m < 8; ++m) s.costs[static_cast<std::size_t>(m)] = raw(100 * m + 50);
    s.cache->setSkipN(3);
    s.cache->setWildcardModelPenalty(raw(7));
    s.compute(0, {3, 8, 5});
    EXPECT_EQ(s.asked, 2);
    EXPECT_EQ(s.cache->getScores()[3], raw(350));
    EXPECT_EQ(s.cache->getScores()[8], raw(357));
    s.compute(1, {5, 2});
    EXPECT_EQ(s.asked, 3);
    EXPECT_EQ(s.cache->getScores()[8], raw(257));
    EXPECT_EQ(s.cache->getFeatureFrame(1), s.cache->getFeatureFrame(0));
    s.compute(2, {});
    EXPECT_EQ(s.asked, 3);
    s.compute(3, {5});
    EXPECT_EQ(s.asked, 4);
    EXPECT_EQ(s.cache->approximateBestScore({1}), raw(150));
    EXPECT_FALSE(s.cache->hasFeatureFrame(4));
    EXPECT_THROW(s.cache->getFeatureFrame(-1), NoSuchElementException);
    s.cache->clear();
    EXPECT_EQ(s.cache->toString(), "registerN:0 frame:-2147483647");
    EXPECT_THROW(s.cache->approximateBestScore({1}), NoSuchElementException);
}

TEST(ScoreCache, keepsTheLastFramesOfAShortRing) {
    Scores s;
    const Ref<ScoreCacheRegisteredModels> cache(new ScoreCacheRegisteredModels(s.set.get(), 2));
    Ref<FeatureFrame> held;
    for (int t = 0; t < 4; ++t) {
        Matrix<float> features(1, 1);
        features.row(0)[0] = static_cast<float>(t) + 0.5f;
        cache->add(t, features);
        if (t == 1) held = cache->getFeatureFrame(1);
    }
    EXPECT_FALSE(cache->hasFeatureFrame(1));
    EXPECT_EQ((*cache->getFeatureFrame(2))[0], 0x28000);
    EXPECT_EQ((*cache->getFeatureFrame(3))[0], 0x38000);
    EXPECT_EQ((*held)[0], 0x18000);
}

TEST(TopoMap, storesItsTopologiesByName) {
    const Ref<ImmutableInstMap> units =
        build::makeInstMap({{"s", {"x", "y", "z"}}}, {{"x", {0}}, {"y", {1}}, {"z", {2}}});
    const Ref<TopoMap> map(new TopoMap(units.get()));
    TopoFwd::newInstance("f", Units{2, 0}, ModelScore(1), ModelScore(0.5f), map.get());
    TopoSkip::newInstance("s", Units{1, InstIndexNULL}, ModelScore(1), ModelScore(2), ModelScore(3),
                          map.get());
    EXPECT_EQ(TopoFwd::newInstance("f", Units{1}, ModelScore(9), ModelScore(9), map.get()),
              (*map)[0].get());
    EXPECT_THROW(TopoFwd::newInstance("s", Units{1}, ModelScore(9), ModelScore(9), map.get()),
                 Exception);

    const std::string full = written([&](ObjectOutputStream* out) { map->write(out); });
    const std::string shallow = written([&](ObjectOutputStream* out) { map->saveShallow(out); });
    ImmutableInstMap::registerClassForDeserialization();
    TopoFwd::registerClassForDeserialization();
    TopoSkip::registerClassForDeserialization();
    EXPECT_EQ(TopoMap::readAndConstruct(streamOver(full).get())->toString(), map->toString());

    const Ref<ImmutableInstMap> other =
        build::makeInstMap({{"s", {"x", "y", "z"}}}, {{"z", {2}}, {"y", {1}}, {"x", {0}}});
    const Ref<TopoMap> read(new TopoMap(other.get()));
    read->loadShallow(streamOver(shallow).get());
    EXPECT_EQ((*read)[0]->insts, (Units{0, 2}));
    EXPECT_EQ((*read)[1]->insts, (Units{1, InstIndexNULL}));
    forEachDamage(full, [](const std::string& damaged) {
        const Ref<TopoMap> map = TopoMap::readAndConstruct(streamOver(damaged).get());
        for (int t = 0; t < map->getSize(); ++t) ASSERT_GT((*map)[t]->getStateN(), 0);
    });
}

}  // namespace
}  // namespace QEL
