#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "modeler/MixGaussDiagMap32.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kMixtureN = 3;
constexpr int kPerMixture = 4;

/// Three mixtures of random Gaussians, as floats.
Ref<MixGaussDiagMap32> floatMap(int dimN) {
    std::mt19937 random(7);
    std::normal_distribution<float> normal;
    std::vector<build::GaussMixture> mixtures;
    for (int m = 0; m < kMixtureN; ++m) {
        mixtures.push_back({std::to_string(m), std::vector<build::Gauss>(kPerMixture)});
        for (build::Gauss& gauss : mixtures.back().gauss) {
            for (int d = 0; d < dimN; ++d) {
                gauss.mean.push_back(normal(random));
                gauss.precision.push_back(0.2f + std::abs(normal(random)));
            }
            gauss.weight = 3 + normal(random);
        }
    }
    return build::makeModels(mixtures, false);
}

/// Inside the range of the means, beyond which codes end.
Ref<FeatureFrame> randomFrame(int dimN, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> uniform(-0.8f, 0.8f);
    const Ref<FeatureFrame> frame(new FeatureFrame(static_cast<unsigned>(dimN)));
    for (int d = 0; d < dimN; ++d) frame->values()[d] = saturate<int>(uniform(random) * 65536.0f);
    return frame;
}

std::vector<float> scores(ModelerFeature& map, FeatureFrame* frame) {
    const int models[kMixtureN] = {0, 1, 2};
    ModelScore costs[kMixtureN];
    map.modelScore(frame, 0, models, costs, kMixtureN);
    return {costs[0].toFloat(), costs[1].toFloat(), costs[2].toFloat()};
}

TEST(MixGaussDiagMap8Linear, scoresAlmostLikeFloats) {
    for (const int dimN : {1, 2, 5, 39}) {
        const Ref<MixGaussDiagMap32> exact = floatMap(dimN);
        const Ref<MixGaussDiagMap8Linear> map(new MixGaussDiagMap8Linear(*exact, 0.0f, 0.0f));
        for (const bool topAll : {false, true}) {
            exact->setSpeedVsAccuracy(topAll, 0);
            map->setSpeedVsAccuracy(topAll, 0);
            for (unsigned seed = 0; seed < 20; ++seed) {
                const Ref<FeatureFrame> frame = randomFrame(dimN, seed);
                const std::vector<float> a = scores(*exact, frame.get());
                const std::vector<float> b = scores(*map, frame.get());
                for (int m = 0; m < kMixtureN; ++m) {
                    EXPECT_NEAR(b[m], a[m], 0.02f * a[m] + 0.02f * dimN + 0.1f)
                        << dimN << ' ' << seed;
                }
            }
        }
        map->setSpeedVsAccuracy(false, 0);
        const Ref<FeatureFrame> frame = randomFrame(dimN, 99);
        Array<Ref<ModelerFeature::PreparedFeature>> prepared;
        prepared.pushBack(map->prepareFeature(frame.get(), 0));
        ModelScore costs[kMixtureN];
        Array<ModelScore*> rows;
        rows.pushBack(costs);
        Array<int> models;
        for (int m = 0; m < kMixtureN; ++m) models.pushBack(m);
        map->modelScore(prepared, models, rows);
        const std::vector<float> direct = scores(*map, frame.get());
        for (int m = 0; m < kMixtureN; ++m) EXPECT_EQ(costs[m].toFloat(), direct[m]);
    }
}

TEST(MixGaussDiagMap8Linear, isStoredAndCopied) {
    const Ref<MixGaussDiagMap8Linear> map(new MixGaussDiagMap8Linear(*floatMap(39), 0.01f, 0.01f));
    const Ref<FeatureFrame> frame = randomFrame(39, 5);
    const std::vector<float> expected = scores(*map, frame.get());
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    const Ref<MixGaussDiagMap8Linear> again =
        MixGaussDiagMap8Linear::readAndConstruct(streamOver(bytes).get());
    for (int m = 0; m < kMixtureN; ++m) {
        EXPECT_NEAR(scores(*again, frame.get())[m], expected[m], 0.02f);
    }
    EXPECT_EQ(scores(*map->copy(), frame.get()), expected);

    Array<int> order;
    for (const int i : {2, 0, 1}) order.pushBack(i);
    const std::vector<float> permuted = scores(*map->permutate(order), frame.get());
    EXPECT_EQ(permuted, (std::vector<float>{expected[2], expected[0], expected[1]}));
    order[0] = 1;
    EXPECT_THROW(map->permutate(order), Exception);

    Array<int> models;
    models.pushBack(1);
    Array<Array<unsigned int>> kept;
    kept.pushBack({});
    for (const unsigned int u : {0u, 1u, 2u, 3u}) kept[0].pushBack(u);
    const Ref<MixGaussDiagMap8Linear> sparse = map->sparseCopy(models, kept);
    EXPECT_EQ(sparse->getGaussN(), kPerMixture);
    EXPECT_EQ(sparse->getModelN(), kMixtureN);
    EXPECT_EQ(scores(*sparse, frame.get())[1], expected[1]);
    kept[0][0] = 4;
    EXPECT_THROW(map->sparseCopy(models, kept), IndexOutOfBoundsException);
}

TEST(MixGaussDiagMap8Linear, refusesDamage) {
    const Ref<MixGaussDiagMap8Linear> map(new MixGaussDiagMap8Linear(*floatMap(3), 0.0f, 0.0f));
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        EXPECT_THROW(MixGaussDiagMap8Linear(streamOver(bytes.substr(0, i)).get()), Exception) << i;
        std::string changed = bytes;
        changed[i] = static_cast<char>(~changed[i]);
        try {
            const Ref<MixGaussDiagMap8Linear> read =
                MixGaussDiagMap8Linear::readAndConstruct(streamOver(changed).get());
            if (read->getModelN() == kMixtureN && read->getDimN() == 3) {
                scores(*read, randomFrame(3, 1).get());
            }
        } catch (const Exception&) {
        }
    }
}

// So far away that the sum passes 32 bits.
TEST(MixGaussDiagMap8Linear, farFramesCostMuch) {
    const Ref<MixGaussDiagMap8Linear> map(new MixGaussDiagMap8Linear(*floatMap(39), 0.0f, 0.9f));
    const Ref<FeatureFrame> frame(new FeatureFrame(39));
    for (int d = 0; d < 39; ++d) frame->values()[d] = 100 << 16;
    for (const float cost : scores(*map, frame.get())) EXPECT_GT(cost, 50.0f);
}

}  // namespace
}  // namespace QEL
