/*
 * Compares a trainable map of diagonal Gaussian mixtures with a slow direct calculation, with sums
 * done by hand and with the compact models made from it. A mixture pairs a set of Gaussians with a
 * vector of weights, and several mixtures can share one set. Frames go through modelScore to get
 * costs, or through modelAccu into accumulators, from which later estimates, splits and merges
 * change the shared pools. After such steps the set offsets, pool sizes and weight counts still
 * have to agree, which checkMap tests together with the costs.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/Random.h"
#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/GaussPoolDiag.h"
#include "modeler/MixGaussDiagMap32.h"
#include "modeler/MixGaussDiagMap8.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "modeler/MixtureAccuPoolLinear.h"
#include "modeler/MixtureMap.h"
#include "modeler/MixturePoolLinear.h"
#include "modeler/RandomModels.h"
#include "modeler/XTree.h"

namespace QEL {
namespace {

using Floats = Vector<float>;
using Doubles = Vector<double>;

/// Makes mixtures of random Gaussians that can be trained. Mixtures and their sets are named by
/// their numbers.
Ref<MixtureMap> trainable(const Array<int>& sizes, unsigned int dimN, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::normal_distribution<float> normal;
    const Ref<GaussPool> pool(new GaussPoolDiag(0, dimN));
    const Ref<GaussAccuPool> accus = pool->createAccus();
    const Ref<GaussSetMap> sets(new GaussSetMap(pool.get(), accus.get()));
    const Ref<MixtureAccuPool> counts(new MixtureAccuPoolLinear);
    const Ref<MixtureMap> map(new MixtureMap(counts.get(), sets.get()));
    for (int i = 0; i < sizes.size(); ++i) {
        const String name = String::valueOf(i);
        // INDEXNULL appends the set behind the earlier ones, so sizes {2, 1} take Gaussians 0 and
        // 1, then 2. For the mixture below, it asks for a new weight vector.
        sets->put(name, static_cast<unsigned>(sizes[i]), "", INDEXNULL);
        map->put(name, name, INDEXNULL);
    }
    // The estimate comes before the loop, so that the random means and variances are what remains
    // in the pool.
    map->mle(0);
    Floats values(dimN);
    for (int g = 0; g < pool->getSize(); ++g) {
        for (float& x : values) x = normal(random);
        pool->setMean(g, values);
        // The added 0.2 keeps the inverse variances away from zero, where the normalisation would
        // have no finite value.
        for (float& x : values) x = 0.2f + std::abs(normal(random));
        pool->setIvar(g, values);
    }
    return map;
}

/// Returns the masses of the Gaussians that are in use.
Array<double> massesOf(const MixtureMap& map) {
    // The array can be longer than the number of Gaussians, so the copy stops at size.
    const GaussAccuPool& accus = *map.gaussSetMap->gaussAccuPool;
    return Array<double>(
        ArrayRange<double>{accus.accuMass.begin(), accus.accuMass.begin() + accus.size});
}

/// Computes the cost of a mixture as a simple sum.
double costOf(const MixtureMap& map, const std::vector<float>& x, int model, bool all) {
    // A Gaussian costs its normalisation plus the sum of diff * diff * ivar. There is no further
    // factor of one half, so an ivar of 0.5 stands for unit variance. The weights are negative
    // logarithms and are added to the cost.
    const Mixture& mixture = map.getMixture(model);
    const GaussSet& set = map.gaussSetMap->getSet(mixture.setIndex);
    const GaussPool& pool = *map.gaussSetMap->gaussPool;
    double sum = 0;
    double best = 1e300;
    double bestSum = 0;
    for (unsigned int k = 0; k < set.gaussN; ++k) {
        const int g = set.offset + static_cast<int>(k);
        double cost = static_cast<double>(pool.normFactor(g));
        for (std::size_t d = 0; d < x.size(); ++d) {
            const double diff = static_cast<double>(x[d]) - static_cast<double>(pool.getMeanScalar(
                                                                g, static_cast<unsigned>(d)));
            cost +=
                diff * diff * static_cast<double>(pool.getIvarScalar(g, static_cast<unsigned>(d)));
        }
        const double weight =
            static_cast<double>(map.mixturePool->getAt(mixture.mixIndex)[static_cast<int>(k)]);
        sum += std::exp(-cost - weight);
        // The nearest Gaussian is chosen by its cost without the weight. With costs 1 and 1.5 and
        // weights 3 and 0, the result is 4, not 1.5. This line has to run before best is updated,
        // or the comparison would never hold.
        if (cost < best) bestSum = cost + weight;
        best = std::min(best, cost);
    }
    // Summing turns costs into probabilities and back: two Gaussians that reach 3 each, weights
    // included, give 3 - log 2, about 2.31.
    return all ? -std::log(sum) : bestSum;
}

std::vector<float> randomFrame(std::size_t dimN, std::mt19937& random) {
    std::normal_distribution<float> normal;
    std::vector<float> x(dimN);
    // These values can be stored exactly in fixed point.
    for (float& v : x) v = std::round(normal(random) * 256) / 256;
    return x;
}

TEST(MixtureMap, scoresLikeASlowSum) {
    const Ref<MixtureMap> map = trainable({1, 5, 3}, 6);
    // Adds another mixture over the second set, with its own weights.
    map->put("again", "1", INDEXNULL);
    // Set "1" has five Gaussians, so five weights are needed. Mixtures 1 and 3 now differ only in
    // their weights.
    map->mixturePool->getAt(3) = {0.5f, 1, 2, 3, 4};
    std::mt19937 random(3);
    for (const bool all : {true, false}) {
        map->setSpeedVsAccuracy(all, 0);
        for (int t = 0; t < 40; ++t) {
            // The same indices come again with other frames, and some frames have no index.
            const std::vector<float> x = randomFrame(6, random);
            const int models[] = {0, 1, 2, 3};
            ModelScore costs[4];
            map->modelScore(frameOf(x).get(), t % 3 ? t % 3 : INDEXNULL, models, costs, 4);
            for (int m = 0; m < 4; ++m) {
                ASSERT_NEAR(costs[m].toFloat(), costOf(*map, x, m, all), 0.03) << m << all;
            }
            // Scores the same frame under the same index in the other mode. Values kept from the
            // first call must not be reused where they depend on the mode.
            map->setSpeedVsAccuracy(!all, 0);
            map->modelScore(frameOf(x).get(), t % 3 ? t % 3 : INDEXNULL, models, costs, 4);
            for (int m = 0; m < 4; ++m) {
                ASSERT_NEAR(costs[m].toFloat(), costOf(*map, x, m, !all), 0.03) << m << all;
            }
            map->setSpeedVsAccuracy(all, 0);
            Doubles gammas;
            map->computeGammas(frameOf(x).get(), t % 3, 1, gammas);
            // The shares of the five Gaussians in mixture 1 have to add up to one in both modes.
            double sum = 0;
            for (const double gamma : gammas) sum += gamma;
            ASSERT_NEAR(sum, 1, 1e-9);
        }
    }
    const Ref<ModelerFeature> copy = map->copy();
    const Ref<FeatureFrame> frame = frameOf(randomFrame(6, random));
    EXPECT_EQ(scoresOf(*copy, frame.get()), scoresOf(*map, frame.get()));

    // A prepared frame gets its own row of costs, which has to equal the result of direct scoring
    // exactly and not just within a tolerance.
    Array<Ref<ModelerFeature::PreparedFeature>> prepared;
    prepared.pushBack(map->prepareFeature(frame.get(), 5));
    ModelScore costs[4];
    Array<ModelScore*> rows = {costs};
    map->modelScore(prepared, Array<int>{0, 1, 2, 3}, rows);
    EXPECT_EQ(std::vector<ModelScore>(costs, costs + 4), scoresOf(*map, frame.get()));
    EXPECT_THROW(scoresOf(*map, frameOf({1}).get()), IllegalArgumentException);
    const int unknown = 4;
    EXPECT_THROW(map->modelScore(frame.get(), 0, &unknown, costs, 1), IndexOutOfBoundsException);
}

TEST(MixtureMap, followsANewTransformWithinAFrame) {
    const Ref<StcMatrix> twice(new StcMatrix(Ref<StcAccu>(new StcAccu(Array<int>{1})).get()));
    // The transform is a single 1 by 1 block that doubles the only feature.
    twice->getBlocks()[0][0][0] = 2;
    for (const bool all : {true, false}) {
        const Ref<MixtureMap> map = trainable({2}, 1);
        map->setSpeedVsAccuracy(all, 0);
        map->gaussSetMap->stcMap = new StcMap;
        map->gaussSetMap->stcMap->put("twice", new StcItem("twice", twice.get()));
        const Ref<FeatureFrame> frame = frameOf({3.0f});
        const int model = 0;
        const auto costAt = [&](int t) {
            ModelScore cost{};
            map->modelScore(frame.get(), t, &model, &cost, 1);
            return cost;
        };
        // The result is dropped. The call is there so that the map has already seen index 1 when
        // the transform is assigned.
        costAt(1);
        map->gaussSetMap->assignStc("0", "twice");
        const ModelScore cost = costAt(1);
        // Index 2 hasn't been scored before, so it shows the cost with the new transform. Index 1
        // has to give the same, although its frame was scored without it.
        EXPECT_EQ(cost, costAt(2));
    }
}

// Scores a frame whose distance from a mixture's only Gaussian is 200, and a mixture without
// Gaussians.
TEST(MixtureMap, treatsEmptyMixtures) {
    const Ref<GaussPool> pool(new GaussPoolDiag(0, 1));
    const Ref<GaussSetMap> sets(new GaussSetMap(pool.get(), nullptr));
    sets->put("empty", 0, "", 0);
    sets->put("one", 1, "", INDEXNULL);
    const Ref<MixturePool> weights(new MixturePoolLinear);
    // A mixture over an empty set has to name its weight vector, here the empty one at index 0.
    // Asking for a new vector with INDEXNULL is refused further down.
    weights->addVector({});
    MixtureMap map(weights.get(), sets.get());
    map.put("empty", "empty", 0);
    map.put("one", "one", INDEXNULL);
    for (const bool all : {true, false}) {
        map.setSpeedVsAccuracy(all, 0);
        const std::vector<ModelScore> costs = scoresOf(map, frameOf({2}).get());
        // Without Gaussians the cost is the largest signed 32-bit value, in both modes.
        EXPECT_EQ(costs[0].raw(), 0x7FFFFFFF);
        // This fits a Gaussian with mean 0 and unit variance: 2 * 2 * 0.5 = 2, plus half the
        // logarithm of 2 pi, about 0.92. A single Gaussian has the full weight, which adds
        // nothing.
        EXPECT_NEAR(costs[1].toFloat(), 2.92, 0.01);
    }
    EXPECT_THROW(map.put("x", "unknown", INDEXNULL), NoSuchElementException);
    EXPECT_THROW(map.put("x", "empty", INDEXNULL), Exception);
    // One vector was added by hand and one by the mixture "one". The two refused calls must not
    // leave another behind.
    EXPECT_EQ(weights->getSize(), 2);
    EXPECT_FALSE(map.hasAccu());
    EXPECT_THROW(map.modelAccu(frameOf({2}).get(), 0, 1, ModelScore(1)), Exception);
}

TEST(MixtureMap, gathersPosteriors) {
    const Ref<MixtureMap> map = trainable({1, 2}, 1);
    GaussSetMap& sets = *map->gaussSetMap;
    // Gaussians 1 and 2 make up mixture 1, while Gaussian 0 belongs to mixture 0.
    for (const int g : {1, 2}) sets.gaussPool->setIvar(g, {0.5f});
    sets.gaussPool->setMean(1, {0});
    sets.gaussPool->setMean(2, {1});
    // Each of the two near Gaussians gets half of the frame, the one that is far away gets nothing.
    map->modelAccu(frameOf({0.5f}).get(), 0, 1, ModelScore(2));
    EXPECT_EQ(massesOf(*map), (Array<double>{0, 1, 1}));
    // The 0.125 is the squared distance 0.25 times the inverse variance 0.5, and log 2 stands for
    // a weight of one half. The sum checked below takes this cost times the full factor 2 of the
    // frame, not times the Gaussian's share of 1.
    const double cost = 0.5 * GaussPool::ltp_ + 0.125 + std::log(2);
    EXPECT_NEAR(sets.gaussAccuPool->accuWLH[1], 2 * cost, 1e-6);
    // With the second Gaussian out of reach, the next frame gives its whole factor to the first
    // one: 1 + 2 = 3.
    sets.gaussPool->setMean(2, {100});
    map->modelAccu(frameOf({0}).get(), 0, 1, ModelScore(2));
    EXPECT_EQ(massesOf(*map), (Array<double>{0, 3, 1}));
    map->modelAccu(frameOf({0}).get(), 0, 0, ModelScore(3));
    EXPECT_EQ(sets.gaussAccuPool->accuMass[0], 3);
    // Two frames with factor 2 went to mixture 1.
    EXPECT_EQ(map->mixtureAccuPool->getCount(1), 4);
    // One posterior is too few for a mixture with two Gaussians.
    EXPECT_THROW(map->modelAccu(Floats{0}, 0, 1, ModelScore(1), Doubles{1}),
                 IllegalArgumentException);
    // Two patterns with factor 1 raise the count of mixture 0 from 3 to 5.
    Matrix<float> patterns(2, 1);
    map->accuPatterns(patterns, 0, 1.0);
    EXPECT_EQ(map->mixtureAccuPool->getCount(0), 5);

    map->mleModel("1", 0);
    // The masses 3 and 1 give the first Gaussian a weight of 3/4, stored as a negative logarithm.
    EXPECT_NEAR(map->mixturePool->getAt(1)[0], std::log(4 / 3.0), 1e-6);
    map->mapEst(0, 4);
    // The prior mass of 4 is shared out by the present weights: (3 + 4 * 3/4) / (4 + 4) = 6/8. An
    // even prior would lead to 5/8.
    EXPECT_NEAR(map->mixturePool->getAt(1)[0], std::log(8 / 6.0), 1e-6);
    EXPECT_THROW(map->mleModel("x", 0), IndexOutOfBoundsException);
    EXPECT_NEAR(
        checkedCast<MixtureLinearPartition>(map->createModelerPartition({{0}}).get())->getEntropy(),
        0, 1e-9);
}

// The weights are found by their own index, not by the place of the mixture in the map.
TEST(MixtureMap, storesItsMixtures) {
    const Ref<MixtureMap> map = trainable({2, 2, 3}, 2);
    // The new map has no mixtures of its own but shares the pools of the other one, so set names
    // and weight indices from there stay valid.
    const auto emptyOver = [](const MixtureMap& other) {
        const Ref<MixtureMap> empty(
            new MixtureMap(other.mixturePool.get(), other.gaussSetMap.get()));
        return empty;
    };
    const Ref<MixtureMap> swapped = emptyOver(*map);
    // Mixture "b" gets number 0 here but uses set "1" and weight vector 1. Confusing the two
    // numbers would change the stored bytes.
    swapped->put("b", "1", 1);
    swapped->put("a", "0", 0);
    const auto bytesOf = [](const MixtureMap& m) {
        return written([&](ObjectOutputStream* out) { m.saveShallow(out); });
    };
    const std::string bytes = bytesOf(*swapped);
    const Ref<MixtureMap> read = emptyOver(*map);
    read->loadShallow(streamOver(bytes).get());
    EXPECT_EQ(bytesOf(*read), bytes);
    EXPECT_STREQ(read->toString().utf8(),
                 "<MixtureMap>\n<Mixture name=\"b\" gaussSet=\"1\" index=\"1\"/>\n"
                 "<Mixture name=\"a\" gaussSet=\"0\" index=\"0\"/>\n</MixtureMap>");
    // The 2 is the number of mixtures. An entry holds the mixture's name, the name of its set and
    // the index of its weights.
    EXPECT_EQ(bytes, streamBytes('O', MixtureMap::classInfo()->name, true, -50.0, 2, "b", "1", 1,
                                 "a", "0", 0));
    const Ref<FeatureFrame> frame = frameOf({1, 2});
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<MixtureMap> other = emptyOver(*map);
        try {
            other->loadShallow(streamOver(damaged).get());
        } catch (const Exception&) {
            // A load that fails must not leave mixtures it has read so far. The scoring after this
            // block also covers loads that succeed in spite of the damage.
            EXPECT_EQ(other->getModelN(), 0);
        }
        scoresOf(*other, frame.get());
    });
    EXPECT_THROW(map->write(nullptr), Exception);
    EXPECT_THROW(map->stringOf(-1), NoSuchElementException);
}

/// Checks what must be true after each operation, even if that has thrown.
void checkMap(MixtureMap& map, std::mt19937& random) {
    const GaussSetMap& sets = *map.gaussSetMap;
    // The sets have to cover the Gaussians from 0 on without gaps or overlaps, so an offset equals
    // the sum of the sizes before it.
    int end = 0;
    for (int i = 0; i < sets.getSize(); ++i) {
        ASSERT_EQ(sets.getSet(i).offset, end);
        end += static_cast<int>(sets.getSet(i).gaussN);
    }
    ASSERT_EQ(end, sets.gaussPool->getSize());
    ASSERT_EQ(end, sets.gaussAccuPool->size);
    const std::vector<float> x = randomFrame(3, random);
    const std::vector<ModelScore> costs = scoresOf(map, frameOf(x).get());
    for (int m = 0; m < map.getModelN(); ++m) {
        const auto gaussN = sets.getSet(map.getMixture(m).setIndex).gaussN;
        // Mixtures can share a set, so a split or merge of its Gaussians has to adjust the weights
        // of all of them.
        ASSERT_EQ(map.mixturePool->getComponentN(map.getMixture(m).mixIndex),
                  static_cast<int>(gaussN));
        // The tolerance grows with the cost: at 1000 it is 0.11.
        const double expected = costOf(map, x, m, true);
        ASSERT_NEAR(costs[static_cast<std::size_t>(m)].toFloat(), expected,
                    0.01 + std::abs(expected) * 1e-4);
    }
}

// Writes the sets, the Gaussians, the weights and the statistics gathered for them into one
// string, so that a single comparison shows whether a refused step has changed any of these.
std::string stateOf(const MixtureMap& map) {
    return written([&](ObjectOutputStream* out) {
        map.gaussSetMap->save(out);
        map.gaussSetMap->gaussPool->write(out);
        map.gaussSetMap->gaussAccuPool->write(out);
        map.mixturePool->write(out);
        map.mixtureAccuPool->write(out);
    });
}

TEST(MixtureMap, staysSoundThroughRandomSteps) {
    // The library has a random generator apart from the local one, so it gets a fixed seed too.
    // The returned value is handed back after the last run.
    const double seed = Random::useSeed(5);
    std::mt19937 random(9);
    for (int run = 0; run < 30; ++run) {
        Ref<MixtureMap> map = trainable({2, 1}, 3, static_cast<unsigned>(run));
        GaussSetMap& sets = *map->gaussSetMap;
        for (int step = 0; step < 40; ++step) {
            const int model = static_cast<int>(random() % static_cast<unsigned>(map->getModelN()));
            const String& setName = sets.map().getKey(map->getMixture(model).setIndex);
            const std::string before = stateOf(*map);
            try {
                switch (random() % 9) {
                    case 0:
                        // Both calls make up one step. A refusal has to come before the set is
                        // added, because the state compared after an exception includes the sets.
                        sets.put(String::valueOf(step), random() % 3, "", INDEXNULL);
                        map->put(String::valueOf(step), String::valueOf(step), INDEXNULL);
                        break;
                    case 1:
                        // Gives an existing set one more mixture, so that later splits and merges
                        // meet shared sets.
                        map->put("again " + String::valueOf(step), setName, INDEXNULL);
                        break;
                    case 2:
                    case 3:
                        // Two of the nine cases gather data, twenty frames at a time, which gives
                        // the estimates something to work on. The thresholds for splits and merges
                        // are drawn from 0 to 19.
                        for (int t = 0; t < 20; ++t) {
                            map->modelAccu(frameOf(randomFrame(3, random)).get(), t, model,
                                           ModelScore(1));
                        }
                        break;
                    case 4:
                        sets.mapEstModel(setName, 1, 0.01, 0, 0);
                        map->mleModel(map->nameOf(model), 1);
                        break;
                    case 5:
                        map->mapEst(1, 5);
                        break;
                    case 6:
                        map->thresholdSplit(model, static_cast<double>(random() % 20),
                                            static_cast<int>(random() % 8), 0.2, 0.2, true);
                        break;
                    case 7:
                        map->thresholdMerge(model, static_cast<double>(random() % 20));
                        break;
                    case 8:
                        // This is refused by one of the checks.
                        if (random() % 2) {
                            map->thresholdSplit("x", 0, -1, 0, 1, true);
                        } else {
                            // The frame has one dimension, while the map has three.
                            map->modelAccu(frameOf({1}).get(), 0, model, ModelScore(1));
                        }
                        break;
                }
            } catch (const Exception&) {
                ASSERT_EQ(stateOf(*map), before) << run << ' ' << step;
            }
            checkMap(*map, random);
            // A failed assertion in checkMap only leaves that function, so the loop has to be
            // ended here.
            if (HasFatalFailure()) return;
        }
    }
    Random::useSeed(seed);
}

// Conversion

TEST(MixtureMap, becomesModelsForRecognizers) {
    const Ref<MixtureMap> map = trainable({3, 4}, 13);
    // Some Gaussians belong to no mixture.
    map->gaussSetMap->put("unused", 2, "", INDEXNULL);
    // The sets now cover Gaussians 0 to 2, 3 to 6, 7 and 8, and 9 and 10. Converted models keep
    // the unused pair in place with a weight of 0, so they have 11 Gaussians and their third
    // mixture starts at 9.
    map->gaussSetMap->put("last", 2, "", INDEXNULL);
    map->put("last", "last", INDEXNULL);
    // Uneven weights make a mix-up of their order show in the costs.
    map->mixturePool->getAt(0) = {0.5f, 1.5f, 2.5f};
    const Ref<ModelerFeature> floats(new MixGaussDiagMap32(map.get(), true));
    const Ref<ModelerFeature> tables(new MixGaussDiagMap8(map.get(), 256, true));
    const Ref<ModelerFeature> codes(new MixGaussDiagMap8Linear(map.get(), true, 0, 0));
    std::mt19937 random(8);
    for (int t = 0; t < 20; ++t) {
        const Ref<FeatureFrame> frame = frameOf(randomFrame(13, random));
        const std::vector<ModelScore> expected = scoresOf(*map, frame.get());
        const auto check = [&](ModelerFeature& other, double tolerance) {
            const std::vector<ModelScore> costs = scoresOf(other, frame.get());
            ASSERT_EQ(costs.size(), expected.size());
            for (std::size_t m = 0; m < costs.size(); ++m) {
                ASSERT_NEAR(costs[m].toFloat(), expected[m].toFloat(), tolerance)
                    << other.getClass()->name << ' ' << m;
            }
        };
        // The three forms are held to different precision, from 0.01 for the floats to 1.5 for the
        // linear codes.
        check(*floats, 0.01);
        check(*tables, 0.5);
        check(*codes, 1.5);
    }
    for (const auto& converted : {floats, tables, codes}) {
        auto& other = *checkedCast<MixGaussMap>(converted.get());
        EXPECT_EQ(other.getGaussN(), 11);
        EXPECT_EQ(other.getMixture(2).firstGauss, 9);
        EXPECT_EQ(other.getWeight(7), 0) << other.getClass()->name;
    }
    const auto bytesOf = [](const MixGaussMap& m) {
        return written([&](ObjectOutputStream* out) { m.write(out); });
    };
    // Two conversions of the same map have to agree in each byte.
    EXPECT_EQ(bytesOf(MixGaussDiagMap8(map.get(), 64, false)),
              bytesOf(MixGaussDiagMap8(map.get(), 64, false)));

    // A value of 256 is accepted above, so 257 is the first one past the limit.
    EXPECT_THROW(MixGaussDiagMap8(map.get(), 257, true), IllegalArgumentException);
    EXPECT_THROW(MixGaussDiagMap8(map.get(), 0, true), IllegalArgumentException);
    // The presence of an StcMap is enough for this conversion to be refused, even without entries.
    // The conversion to floats still accepts the map.
    map->gaussSetMap->stcMap = new StcMap;
    EXPECT_THROW(MixGaussDiagMap8(map.get(), 64, true), IllegalArgumentException);
    EXPECT_EQ(MixGaussDiagMap32(map.get(), true).getGaussN(), 11);
    map->mixturePool = nullptr;
    EXPECT_THROW(MixGaussDiagMap32(map.get(), true), IllegalArgumentException);
}

TEST(MixtureMap, selectorsTakeItsGaussians) {
    const Ref<MixtureMap> map = trainable({30, 34}, 4);
    GaussPool* pool = map->gaussSetMap->gaussPool.get();
    const Ref<MixGaussDiagMap32> floats(new MixGaussDiagMap32(map.get(), true));
    const auto bytesOf = [](const GaussSelector& selector) {
        return written([&](ObjectOutputStream* out) { selector.write(out); });
    };
    // A selector can be built from the pool or from a converted model. Both ways have to give
    // identical trees over the 30 + 34 Gaussians.
    EXPECT_EQ(bytesOf(XTree8Linear(pool, 3, 4)),
              bytesOf(XTree8Linear(floats.get(), 3, 4, nullptr)));
    EXPECT_EQ(bytesOf(BbiTree(pool, 3, 0.1)), bytesOf(BbiTree(floats.get(), 3, 0.1, nullptr)));
}

// If a dimension is 200 times as broad as the narrowest one, its code is 0.
TEST(MixtureMap, broadGaussiansDontWinEverywhere) {
    const Ref<MixtureMap> map = trainable({1, 1}, 13);
    GaussPool& pool = *map->gaussSetMap->gaussPool;
    Floats ivars(13);
    std::fill(ivars.begin(), ivars.end(), 0.5f);
    for (const int g : {0, 1}) {
        pool.setMean(g, Floats(13));
        pool.setIvar(g, ivars);
    }
    Floats mean(13);
    mean[0] = 3;
    pool.setMean(1, mean);
    // The inverse variance falls with the square of the width, so 200 times the width needs a
    // division by 200 * 200.
    ivars[0] = 0.5f / (200 * 200);
    pool.setIvar(0, ivars);
    MixGaussDiagMap8Linear codes(map.get(), false, 0, 0);
    const std::vector<ModelScore> costs =
        scoresOf(codes, frameOf({3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}).get());
    // The frame lies on the mean of Gaussian 1, so only the normalisation is left: 13 times 0.919.
    EXPECT_NEAR(costs[1].toFloat(), 11.95, 0.1);
    // The broad Gaussian is hardly any distance away either, 9 * 0.5 / 40000. Only the log 200 in
    // its normalisation, about 5.3, keeps it behind the narrow one.
    EXPECT_NEAR(costs[0].toFloat(), 11.95 + std::log(200), 0.1);
}

}  // namespace
}  // namespace QEL
