/*
 * Checks the scores of Gaussian mixtures against a direct calculation, their stored form, and the
 * quick costs that `FastMatch` derives from a smaller set of models. `mapOf` builds the models and
 * `scoreOf` asks for a single score. For `FastMatch`, sounds of the detailed models are first
 * mapped by name to small models, which gives them slots. Frames then go in by number, through
 * `process` for the window of the last four and through `expect` for those further ahead, before
 * `findPassages` works out the costs of going from one slot to another.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/FastMatch.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

using build::Gauss;

/// Makes mixtures of the same size, named by their numbers.
Ref<MixGaussDiagMap32> mapOf(const std::vector<Gauss>& gauss, int perMixture, bool topAll) {
    std::vector<build::GaussMixture> mixtures;
    for (auto first = gauss.begin(); first != gauss.end(); first += perMixture) {
        mixtures.push_back({std::to_string(mixtures.size()), {first, first + perMixture}});
    }
    return build::makeModels(mixtures, topAll);
}

ModelScore scoreOf(MixGaussDiagMap32& map, const Ref<FeatureFrame>& frame, int model) {
    ModelScore cost;
    map.modelScore(frame.get(), 0, &model, &cost, 1);
    return cost;
}

// The expected cost of a Gaussian is its weight plus the squared distances times the precisions,
// without a factor of 1/2. With `topAll` a mixture costs -log of the summed exp(-cost), otherwise
// as much as its cheapest Gaussian.
TEST(MixGaussDiagMap32, scoresLikeAPlainSum) {
    // The fixed seed makes each run use the same numbers.
    std::mt19937 random(4);
    std::normal_distribution<float> normal;
    for (int dimN : {1, 2, 3, 5, 39}) {
        std::vector<Gauss> gauss(12);
        for (Gauss& g : gauss) {
            for (int d = 0; d < dimN; ++d) {
                g.mean.push_back(normal(random));
                // The added 0.1 keeps each precision above zero.
                g.precision.push_back(0.1f + std::abs(normal(random)));
            }
            g.weight = 5 + normal(random);
        }
        for (bool topAll : {false, true}) {
            const Ref<MixGaussDiagMap32> map = mapOf(gauss, 4, topAll);
            for (int round = 0; round < 20; ++round) {
                std::vector<float> x;
                for (int d = 0; d < dimN; ++d) x.push_back(3 * normal(random));
                const Ref<FeatureFrame> frame = frameOf(x);
                for (int m = 0; m < 3; ++m) {
                    double best = 1e30;
                    double sum = 0.0;
                    for (int g = 4 * m; g < 4 * m + 4; ++g) {
                        const Gauss& from = gauss[static_cast<std::size_t>(g)];
                        double cost = double(from.weight);
                        for (std::size_t d = 0; d < x.size(); ++d) {
                            const double diff = double(x[d]) - double(from.mean[d]);
                            cost += diff * diff * double(from.precision[d]);
                        }
                        best = std::min(best, cost);
                        sum += std::exp(-cost);
                    }
                    EXPECT_NEAR(scoreOf(*map, frame, m).toFloat(), topAll ? -std::log(sum) : best,
                                0.02);
                }
            }
        }
    }
}

TEST(MixGaussDiagMap32, keepsFarFramesTheWorst) {
    const Ref<MixGaussDiagMap32> map = mapOf({{{0.0f}, {1000.0f}, 10.0f}}, 1, false);
    // The cost is about 30000 * 30000 * 1000 = 9e11, far beyond what the integer behind a score
    // can hold. It has to stop at the highest value instead of wrapping around to a good score.
    EXPECT_EQ(scoreOf(*map, frameOf({30000.0f}), 0).raw(), INT_MAX);
    EXPECT_THROW(scoreOf(*map, frameOf({}), 0), IllegalArgumentException);
    EXPECT_THROW(scoreOf(*map, frameOf({0.0f}), 1), IndexOutOfBoundsException);
    Vector<double> gammas;
    // The cost is 10 + 1000 = 1010, and exp(-1010) is zero even as a double. The share of the only
    // Gaussian must still come out as 1, not as 0/0.
    map->computeGammas(frameOf({1.0f}).get(), 0, 0, gammas);
    EXPECT_EQ(gammas, (Vector<double>{1.0}));
}

TEST(MixGaussDiagMap32, scoresSingleGaussians) {
    const Ref<MixGaussDiagMap32> map =
        mapOf({{{0.0f}, {0.5f}, 10.0f}, {{0.0f}, {0.5f}, 11.0f}, {{2.0f}, {0.5f}, 4.0f}}, 3, false);
    // The last two Gaussians are selected.
    map->attachGaussSelector(
        BbiTree::readAndConstruct(streamOver(streamBytes(3, 0, 0.5, 1, 6)).get()).get());
    const Ref<FeatureFrame> frame = frameOf({2.0f});
    Array<ModelScore> costs;
    // `gaussScore` pays no heed to the selection and gives the exact costs: 10 + 0.5 * 4 = 12, 11
    // + 0.5 * 4 = 13 and 4 + 0 = 4.
    map->gaussScore(frame.get(), 0, 3, costs);
    EXPECT_EQ(costs, (Array{ModelScore(12), ModelScore(13), ModelScore(4)}));
    // Here the first Gaussian isn't selected, so it gets the flat cost of 100 instead of its own
    // 12.
    map->gaussScoreBackoff(frame.get(), 0, 3, costs, ModelScore(0));
    EXPECT_EQ(costs, (Array{ModelScore(100), ModelScore(13), ModelScore(4)}));
    // Two Gaussians from number 2 on would reach past the last of the three.
    EXPECT_THROW(map->gaussScore(frame.get(), 2, 2, costs), IndexOutOfBoundsException);
}

TEST(MixGaussDiagMap32, isStored) {
    const Ref<MixGaussDiagMap32> map =
        mapOf({{{1, 2}, {0.5f, 0.25f}, 5}, {{3, 4}, {0.75f, 1}, 6}}, 1, true);
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    // Comparing whole streams pins the format down: the weights come first, then all the means,
    // then all the precisions.
    EXPECT_EQ(bytes, streamBytes(123457, false, 2, true, true, 2, 5.0f, 6.0f,  //
                                 2, 2, 4, 1.0f, 2.0f, 3.0f, 4.0f,              //
                                 2, 2, 4, 0.5f, 0.25f, 0.75f, 1.0f,            //
                                 100.0f, 2, String("0"), 0, 1, String("1"), 1, 1, 'N'));
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<MixGaussDiagMap32> map =
            MixGaussDiagMap32::readAndConstruct(streamOver(damaged).get());
        // A damaged stream that can still be read must give a model that is fit for scoring and
        // storing.
        scoresOf(*map, frameOf({1.0f, 1.0f}).get());
        written([&](ObjectOutputStream* out) { map->write(out); });
    });
}

TEST(FastMatch, sumsTheCostsOfAWindow) {
    const Ref<MixGaussDiagMap32> detailed =
        mapOf({{{0.0f}, {1.0f}, 0.0f}, {{1.0f}, {1.0f}, 0.0f}, {{2.0f}, {1.0f}, 0.0f}}, 1, false);
    const Ref<MixGaussDiagMap32> small =
        mapOf({{{0.0f}, {1.0f}, 0.0f}, {{2.0f}, {1.0f}, 0.0f}}, 1, false);
    const Ref<FastMatch> fastMatch(new FastMatch(detailed.get(), small.get()));
    FastMatch& match = *fastMatch;
    // The names are crossed on purpose, so that mixing up the numbers of detailed and small models
    // shows. Sound 0 gets the mean 2 and costs 4 for each frame at 0, while sound 1 costs nothing.
    match.map("0", "1");
    match.map("1", "0");
    EXPECT_THROW(match.map("9", "0"), IllegalArgumentException);
    match.reset();
    const Ref<FeatureFrame> frame = frameOf({0.0f});
    for (int t = 0; t < 10; ++t) {
        match.process(frame.get(), t);
        EXPECT_EQ(match.costOf(match.slotOf(1)).raw(), 0);
        // The sum grows to 16 in the fourth frame and stays there, as the oldest frame leaves the
        // window whenever a new one comes.
        EXPECT_EQ(match.costOf(match.slotOf(0)), ModelScore(4 * std::min(t + 1, 4)));
        // Sound 2 was never mapped. It counts as free rather than as hopeless.
        EXPECT_EQ(match.costOf(match.slotOf(2)).raw(), 0);
    }
    // The jump from frame 9 to 20 breaks the window, so that this frame counts alone.
    match.process(frame.get(), 20);
    EXPECT_EQ(match.costOf(match.slotOf(0)), ModelScore(4));

    // The stream holds the models as objects, so their class has to be known before reading.
    MixGaussDiagMap32::registerClassForDeserialization();
    const std::string bytes = written([&](ObjectOutputStream* out) { match.write(out); });
    const Ref<FastMatch> back = FastMatch::readAndConstruct(streamOver(bytes).get());
    back->process(frame.get(), 0);
    EXPECT_EQ(back->costOf(back->slotOf(0)), ModelScore(4));
    // This form leaves the models out, and the caller has to supply them again when loading.
    const std::string names =
        written([&](ObjectOutputStream* out) { match.saveWithoutModelers(out); });
    const Ref<FastMatch> named =
        FastMatch::loadWithoutModelers(streamOver(names).get(), detailed.get(), small.get());
    // Slots are numbered in the order of mapping: sound 1 has slot 1, although its small model is
    // number 0.
    EXPECT_EQ(named->slotOf(1), 1);
}

TEST(FastMatch, keepsSoundsWithoutModelWhenTheSmallModelsGrow) {
    const Ref<MixGaussDiagMap32> detailed =
        mapOf({{{0.0f}, {1.0f}, 0.0f}, {{1.0f}, {1.0f}, 0.0f}}, 1, false);
    const Ref<MixGaussDiagMap32> small = mapOf({{{2.0f}, {1.0f}, 0.0f}}, 1, false);
    const Ref<FastMatch> match(new FastMatch(detailed.get(), small.get()));
    // The small models grow from one to two after the match was made, and `map` must find the new
    // one as well.
    small->put("new", small->getMixture(0));
    match->map("0", "0");
    match->map("0", "new");
    // Sound 1 has no model, and this has to stay so after storing and reading, however many small
    // models there are by then.
    EXPECT_EQ(match->slotOf(1), INDEXNULL);
    MixGaussDiagMap32::registerClassForDeserialization();
    const std::string bytes = written([&](ObjectOutputStream* out) { match->write(out); });
    const Ref<FastMatch> read = FastMatch::readAndConstruct(streamOver(bytes).get());
    // Mapping sound 0 again moved it to the slot of the new model.
    EXPECT_EQ(read->slotOf(0), 1);
    EXPECT_EQ(read->slotOf(1), INDEXNULL);
}

TEST(FastMatch, findsPassagesFromSoundToSound) {
    const Ref<MixGaussDiagMap32> map =
        mapOf({{{0.0f}, {1.0f}, 0.0f}, {{2.0f}, {1.0f}, 0.0f}}, 1, false);
    const Ref<FastMatch> match(new FastMatch(map.get(), map.get()));
    match->map("0", "0");
    match->map("1", "1");
    match->reset();
    // Following sounds are given as a set of bits, one for each slot, so both constants can be
    // combined.
    constexpr std::uint64_t kFirst = 1;
    constexpr std::uint64_t kSecond = 2;
    const float frames[] = {0, 0, 0, 2, 2, 2, 2, 2, 0, 0};
    const int frameN = std::size(frames);
    // The costs add up the frames from the second one of the window to the last one that is
    // expected.
    const struct {
        int stayInFirst;
        int stayInSecond;
        int fromFirst;
        int fromSecond;
    } expected[] = {{20, 8, 0, 8}, {20, 8, 4, 4}, {20, 8, 12, 0}};
    for (int t = 0; t < 3; ++t) match->process(frameOf({frames[t]}).get(), t);
    for (int t = 3; t < 6; ++t) {
        match->process(frameOf({frames[t]}).get(), t);
        // Later frames are announced only as far as `findPassages` can look and the array goes.
        for (int x = t + 1; x <= std::min(t + PassageMatch::kFurtherN, frameN - 1); ++x) {
            match->expect(frameOf({frames[x]}).get(), x);
        }
        const PassageMatch& passages = match->findPassages();
        const auto& e = expected[t - 3];
        EXPECT_EQ(passages.costOf(0, kFirst), ModelScore(e.stayInFirst)) << t;
        EXPECT_EQ(passages.costOf(1, kSecond), ModelScore(e.stayInSecond)) << t;
        EXPECT_EQ(passages.costOf(0, kSecond), ModelScore(e.fromFirst)) << t;
        EXPECT_EQ(passages.costOf(1, kFirst), ModelScore(e.fromSecond)) << t;
        // With several sounds allowed, the cheapest passage counts.
        EXPECT_EQ(passages.costOf(1, kFirst | kSecond),
                  ModelScore(std::min(e.stayInSecond, e.fromSecond)));
        EXPECT_EQ(passages.costOf(0, PassageMatch::kAnySlot), ModelScore(e.fromFirst));
        // There is no slot 2, and such a slot is free, as for a sound without a model.
        EXPECT_EQ(passages.costOf(2, kFirst), ModelScore(0));
    }
    // Frames 8 and 9 are 0 again and may now go to a third sound, so only frame 3 still costs 4.
    EXPECT_EQ(match->findPassages(PassageMatch::kFurtherN, 2).costOf(0, kSecond), ModelScore(4))
        << "A third sound may follow.";
    // Without a look ahead only the frames 3 to 5 count, at 4 each.
    EXPECT_EQ(match->findPassages(0).costOf(0, kFirst), ModelScore(12)) << "In the window alone.";
}

TEST(FastMatch, looksFurtherWithModelsOfTheirOwn) {
    // With the models for looking further ahead, the distance between both sounds is three times as
    // large.
    const Ref<MixGaussDiagMap32> map = build::makeModels({{"a", {{{0}, {1}, 0}}},
                                                          {"b", {{{1}, {1}, 0}}},
                                                          {"/further/b", {{{3}, {1}, 0}}},
                                                          {"/further/a", {{{0}, {1}, 0}}}},
                                                         false);
    const Ref<FastMatch> match(new FastMatch(map.get(), map.get()));
    match->map("a", "a");
    match->map("b", "b");
    const Ref<FeatureFrame> frame = frameOf({0.0f});
    for (int t = 0; t < 4; ++t) match->process(frame.get(), t);
    for (int t = 4; t < 8; ++t) match->expect(frame.get(), t);
    // The last frame wasn't announced by `expect`.
    for (int t = 4; t < 9; ++t) match->process(frame.get(), t);
    const PassageMatch& passages = match->findPassages();
    EXPECT_EQ(match->costOf(1), ModelScore(4 * 1));
    // The passage counts the frames 6 to 8, each at 3 * 3 = 9 by the further model. This includes
    // frame 8, although it came through `process` alone.
    EXPECT_EQ(passages.costOf(1, 2), ModelScore(3 * 9));
    EXPECT_EQ(passages.costOfStay(0), ModelScore(0));
    EXPECT_EQ(passages.costOfStay(1), ModelScore(3 * 9));
}

TEST(FastMatch, limitsHopelessCosts) {
    const Ref<MixGaussDiagMap32> map =
        mapOf({{{0.0f}, {1.0f}, 1e9f}, {{0.0f}, {1.0f}, 1e9f}}, 1, false);
    const Ref<FastMatch> match(new FastMatch(map.get(), map.get()));
    const Ref<FeatureFrame> frame = frameOf({0.0f});
    match->map("0", "0");
    for (int t = 0; t < 10; ++t) {
        match->process(frame.get(), t);
        // A cost of 1e9 exceeds the range of a score, so the sum over the window has to stay at
        // the worst score and not overflow.
        EXPECT_EQ(match->costOf(0), t == 0 ? ModelScore(0) : WORSTSCORE) << t;
    }
    // A new slot begins a new window.
    match->map("1", "1");
    EXPECT_EQ(match->costOf(match->slotOf(1)), ModelScore(0));
    match->process(frame.get(), 10);
    EXPECT_EQ(match->costOf(0), ModelScore(0));

    // The first sound has a negative cost.
    const Ref<MixGaussDiagMap32> uneven =
        mapOf({{{0.0f}, {1.0f}, -5.0f}, {{0.0f}, {1.0f}, 1e9f}}, 1, false);
    const Ref<FastMatch> further(new FastMatch(uneven.get(), uneven.get()));
    further->map("0", "0");
    further->map("1", "1");
    for (int t = 0; t < 3; ++t) further->expect(frame.get(), t);
    // Each expected frame adds at most 1000, so three of them make 3000. The negative cost of the
    // other sound must not shift this limit.
    EXPECT_EQ(further->findPassages().costOf(1, 2), ModelScore(3000));

    // The costs go from the highest possible one to the lowest.
    const Ref<MixGaussDiagMap32> steep =
        mapOf({{{0.0f}, {1e9f}, -1e9f}, {{0.0f}, {0.0f}, 0.0f}}, 1, false);
    const Ref<FastMatch> falling(new FastMatch(steep.get(), steep.get()));
    falling->map("0", "0");
    falling->map("1", "1");
    // At 9 the first sound costs about 81e9 - 1e9, and at 0 it costs -1e9, while the second one
    // costs 0 at both.
    for (int t = 0; t < 10; ++t) falling->process(frameOf({9.0f}).get(), t);
    EXPECT_EQ(falling->costOf(0), WORSTSCORE);
    for (int t = 10; t < 20; ++t) falling->process(frame.get(), t);
    // Ten frames are more than the window holds, so nothing of the earlier worst costs may be left
    // in the sum.
    EXPECT_EQ(falling->costOf(0), ModelScore(0));
    EXPECT_EQ(falling->costOf(1), WORSTSCORE);
}

TEST(FastMatch, refusesDamagedStreams) {
    MixGaussDiagMap32::registerClassForDeserialization();
    const Ref<MixGaussDiagMap32> map =
        mapOf({{{0.0f}, {1.0f}, 1.0f}, {{0.0f}, {1.0f}, 2.0f}}, 1, false);
    const Ref<FastMatch> match(new FastMatch(map.get(), map.get()));
    // Sound 0 stays without a slot, so the stream that gets damaged has both a mapped and an
    // unmapped sound.
    match->map("1", "0");
    forEachDamage(written([&](ObjectOutputStream* out) { match->write(out); }),
                  [](const std::string& damaged) {
                      const Ref<FastMatch> read =
                          FastMatch::readAndConstruct(streamOver(damaged).get());
                      // A match that can be read in spite of the damage must also stand being used
                      // and stored again.
                      for (int t = 0; t < 3; ++t) read->process(frameOf({0.0f}).get(), t);
                      read->costOf(read->slotOf(1));
                      written([&](ObjectOutputStream* out) { read->write(out); });
                  });
}

}  // namespace
}  // namespace QEL
