#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "modeler/AdaptationModels.h"
#include "modeler/MixGaussDiagMap8Linear.h"

namespace QEL {
namespace {

constexpr float kMapWeight = 4.0f;  // The value that the recognizer uses.

void adapt(MixGaussMap& map) {
    map.mapEst(0.1f, 1e-5f, kMapWeight, 5 * kMapWeight, kMapWeight, nullptr);
}

/// Returns how a frame is shared among the Gaussians of the first mixture.
std::vector<double> sharesOf(MixGaussMap& map, const Point& frame) {
    map.createAccus();
    map.modelAccu(frameOf(frame).get(), 0, 0, ModelScore(1));
    const Vector<double> shares = map.getAccus()->getAccuWeights(0);
    map.wasteAccus();
    return {shares.begin(), shares.end()};
}

TEST(MixGaussMapAdaptation, givesFramesToTheNearestGaussians) {
    using Shares = std::vector<double>;
    const Ref<MixGaussDiagMap32> equal = modelWith({{{1, 0}, {-1, 0}, {9, 9}}});
    EXPECT_EQ(sharesOf(*equal, {0, 0}), (Shares{0.5, 0.5, 0}));
    MixGaussDiagMap8Linear coded(*equal, 0.0f, 0.0f);
    EXPECT_EQ(sharesOf(coded, {9, 9}), (Shares{0, 0, 1}));

    // The second Gaussian is so far away that its cost doesn't fit into 16.16 format.
    EXPECT_EQ(sharesOf(*modelWith({{{0, 0}, {55, 55}}}, 8.0f), {0, 0}), (Shares{1, 0}));

    // Even the best Gaussian costs more than the back-off cost.
    const Ref<MixGaussDiagMap32> far = modelWith({{{12, 0}, {20, 0}}, {{0, 0}}}, 1.0f);
    MixGaussDiagMap8Linear codedFar(*far, 0.0f, 0.0f);
    EXPECT_EQ(sharesOf(codedFar, {0, 0}), (Shares{1, 0}));
    EXPECT_THROW(equal->modelAccu(frameOf({0, 0}).get(), 0, 0, ModelScore(1)),
                 NoSuchElementException);
    EXPECT_THROW(equal->clearAccus(), Exception);
    EXPECT_THROW(equal->scaleAccus(1), Exception);
    EXPECT_THROW(adapt(*equal), NoSuchElementException);
    equal->createAccus();
    EXPECT_THROW(equal->setAccus(nullptr), Exception);
}

/// Makes frames of a speaker for whom the Gaussians have other means.
class Speaker {
public:
    Speaker(const MixGaussMap& map, float shift) : map_(map), shift_(shift) {}

    Point meanOf(int g) const {
        Point mean = QEL::meanOf(map_, g);
        for (float& x : mean) x += shift_;
        return mean;
    }
    void speak(MixGaussMap& listener, int frameN) {
        std::normal_distribution<float> spread(0.0f, 0.7f);
        for (int i = 0; i < frameN; ++i) {
            const int model = i % map_.getModelN();
            const MixGauss& mixture = map_.getMixture(model);
            Point x = meanOf(mixture.firstGauss + i / map_.getModelN() % mixture.gaussCount);
            for (float& v : x) v += spread(random_);
            listener.modelAccu(frameOf(x).get(), i, model, ModelScore(1));
        }
    }
    /// Returns the distance between a model and the speaker.
    double distanceOf(const MixGaussMap& map) const {
        double sum = 0.0;
        for (int g = 0; g < map.getGaussN(); ++g) {
            for (int d = 0; d < map.getDimN(); ++d) {
                sum += std::abs(static_cast<double>(map.getMeanScalar(g, d) -
                                                    meanOf(g)[static_cast<std::size_t>(d)]));
            }
        }
        return sum / map.getGaussN() / map.getDimN();
    }

private:
    const MixGaussMap& map_;
    float shift_;
    std::mt19937 random_{3};
};

Ref<MixGaussDiagMap32> spreadModel() {
    std::vector<std::vector<Point>> mixtures(5);
    for (int m = 0; m < 5; ++m) {
        for (int k = 0; k < 3; ++k) {
            mixtures[m].push_back({4.0f * m, 6.0f * k, 1.0f * (m * k % 3)});
        }
    }
    return modelWith(mixtures, 1.0f, 2.5f);
}

TEST(MixGaussMapAdaptation, bringsTheModelNearerToTheSpeaker) {
    const Ref<MixGaussDiagMap32> original = spreadModel();
    Speaker speaker(*original, 0.8f);
    for (const bool isCoded : {false, true}) {
        double before = 0.81;
        for (const int frameN : {5, 100, 1000, 100000}) {
            Ref<MixGaussMap> map = dynamicCast<MixGaussMap>(original->copy());
            if (isCoded) map = new MixGaussDiagMap8Linear(*original, 0.0f, 0.0f);
            map->createAccus();
            speaker.speak(*map, frameN);
            // The result must be the same when the statistics were stored in between.
            const std::string bytes =
                written([&](ObjectOutputStream* out) { map->getAccus()->write(out); });
            map->wasteAccus();
            map->setAccus(MixGaussDiagAccu::readAndConstruct(streamOver(bytes).get()).get());
            adapt(*map);
            const double distance = speaker.distanceOf(*map);
            EXPECT_LT(distance, before) << frameN;
            before = distance;
            for (int g = 0; g < map->getGaussN(); ++g) {
                EXPECT_NEAR(map->getInvCovScalar(g, 0), 1.0f, 0.5f) << frameN;
            }
        }
        EXPECT_LT(before, isCoded ? 0.12 : 0.06);
    }
}

TEST(MixGaussMapAdaptation, changesOnlyWhatItIsAskedTo) {
    const Ref<MixGaussDiagMap32> map = modelWith({{{0.0f}, {80.0f}}});
    map->createAccus();
    for (int i = 0; i < 4; ++i) map->modelAccu(frameOf({1.0f}).get(), i, 0, ModelScore(1));
    map->mapEst(0.1, 1e-5, -1, 5, 5, nullptr);
    EXPECT_EQ(meanOf(*map, 0), Point{0});
    map->mapEst(0.1, 1e-5, 4, -1, -1, nullptr);
    EXPECT_EQ(meanOf(*map, 0), Point{0.5f});
    EXPECT_EQ(meanOf(*map, 1), Point{80});
    EXPECT_EQ(map->getInvCovScalar(0, 0), 0.5f);
    EXPECT_EQ(map->getWeight(0), 1.0f);

    // Four frames are too few to change the weights of the mixture, but the new variance changes
    // the cost: (1 * 4 + (1e-5 + 0.5^2 * 4 / 8) * 4) / 8 = 0.562505
    EXPECT_EQ(map->mapEstModel(0, 0.1, 1e-5, 4, 4, 4), 1);
    EXPECT_NEAR(map->getInvCovScalar(0, 0), 0.5 / 0.562505, 1e-6);
    EXPECT_NEAR(map->getWeight(0), 1.0 + 0.5 * std::log(0.562505), 1e-6);
    EXPECT_EQ(map->getWeight(1), 1.0f);

    // Eight frames are enough. Each Gaussian gets half of them.
    const Ref<MixGaussDiagMap32> weighted = modelWith({{{0.0f}, {1.0f}, {80.0f}}});
    weighted->setWeight(1, 2.0f);
    weighted->createAccus();
    for (int i = 0; i < 8; ++i) weighted->modelAccu(frameOf({1.5f}).get(), i, 0, ModelScore(1));
    weighted->mapEst(0.1, 1e-5, 4, -1, 4, nullptr);
    // Before, the weights were exp(0.918939 - 1) = 0.922137, 0.339235 and 0.922137, 2.183509
    // together.
    EXPECT_NEAR(weighted->getWeight(0), 0.918939 + std::log(12 / (4 + 4 * 0.422319) / 2.183509),
                1e-4);
    EXPECT_NEAR(weighted->getWeight(1), 0.918939 + std::log(12 / (4 + 4 * 0.155362) / 2.183509),
                1e-4);
    EXPECT_EQ(weighted->getWeight(2), 1.0f);
}

/// The weights of silence, for example, add up to more than 1, so that it is preferred.
TEST(MixGaussMapAdaptation, keepsWhatTheWeightsOfAMixtureAddUpTo) {
    for (const float bonus : {0.0f, 1.5f, -1.0f}) {
        const float cost = std::log(2.0f) + costOfVariances({0.5f}) - bonus;
        const Ref<MixGaussDiagMap32> map = modelWith({{{0.0f}, {6.0f}}}, 0.5f, cost);
        map->createAccus();
        for (int i = 0; i < 1000; ++i) {
            map->modelAccu(frameOf({i % 4 ? 0.5f : 6.0f}).get(), i, 0, ModelScore(1));
        }
        adapt(*map);
        double whole = 0;
        for (int g = 0; g < 2; ++g) {
            whole += std::exp(costOfVariances({map->getInvCovScalar(g, 0)}) - map->getWeight(g));
        }
        EXPECT_NEAR(std::log(whole), bonus, 1e-3);
    }
}

TEST(MixGaussMapAdaptation, adaptsBothFormsOfAFloatMapAlike) {
    const Ref<MixGaussDiagMap32> map = spreadModel();
    const Ref<MixGaussDiagMap32> stored = spreadModel();
    map->createAccus();
    Speaker(*stored, 0.5f).speak(*map, 500);
    stored->setAccus(map->getAccus().get());
    stored->convertParameters(false);
    adapt(*map);
    adapt(*stored);
    for (int g = 0; g < map->getGaussN(); ++g) {
        EXPECT_NEAR(map->getWeight(g), stored->getWeight(g), 1e-5f);
        EXPECT_NEAR(map->getMeanScalar(g, 1), stored->getMeanScalar(g, 1), 1e-5f);
        EXPECT_NEAR(map->getInvCovScalar(g, 1), stored->getInvCovScalar(g, 1), 1e-5f);
    }
}

TEST(MixGaussMapAdaptation, makesAModelFromStatisticsAlone) {
    const Ref<MixGaussDiagMap32> map = modelWith({{{5.0f}, {80.0f}}});
    map->createAccus();
    for (int i = 0; i < 10; ++i) {
        map->modelAccu(frameOf({i % 2 ? 4.0f : 6.0f}).get(), i, 0, ModelScore(1));
    }
    map->mle(1, 1e-5);
    EXPECT_EQ(meanOf(*map, 0), Point{5});
    EXPECT_EQ(map->getInvCovScalar(0, 0), 0.5f);
    // The Gaussian without data must not be the best one anywhere.
    ModelScore cost;
    const int model = 0;
    map->modelScore(frameOf({0.0f}).get(), 0, &model, &cost, 1);
    EXPECT_NEAR(cost.toFloat(), 13.42f, 0.01f);
    EXPECT_THROW(map->invMle({}, 0, 0), Exception);
}

TEST(MixGaussMapAdaptation, recreatesStatisticsFromAnAdaptedModel) {
    const Ref<MixGaussDiagMap32> original = modelWith({{{1, -2}}});
    const Ref<MixGaussDiagMap32> adapted = modelWith({{{1.5f, -1}}}, 0.4f);
    original->createAccus();
    EXPECT_THROW(original->invMapEstGauss(0, adapted.get(), 50, 4, 20, 4), Exception);
    EXPECT_THROW(original->invMapEstGauss(1, adapted.get(), 50, 4, 20, -1),
                 IndexOutOfBoundsException);
    const Ref<MixGaussDiagMap32> other = modelWith({{{1}}});
    EXPECT_THROW(original->invMapEstGauss(0, other.get(), 50, 4, 20, -1), IllegalArgumentException);
    original->invMapEstGauss(0, adapted.get(), 50, 4, 20, -1);
    EXPECT_EQ(original->getAccus()->getAccuMass(0), 50);
    original->mapEst(0.1, 1e-5, 4, 20, -1, nullptr);
    for (int d = 0; d < 2; ++d) {
        EXPECT_NEAR(original->getMeanScalar(0, d), adapted->getMeanScalar(0, d), 0.001f);
        EXPECT_NEAR(original->getInvCovScalar(0, d), 0.4f, 0.001f);
    }
}

TEST(MixGaussMapAdaptation, refusesStatisticsOfAnotherModel) {
    const Ref<MixGaussDiagMap32> map = modelWith({{{0, 0}, {1, 1}}, {{2, 2}}});
    for (const auto& other :
         {modelWith({{{0, 0}, {1, 1}}}), modelWith({{{0}, {1}}, {{2}}}),
          modelWith({{{0, 0}}, {{1, 1}}}), modelWith({{{0, 0}}, {{1, 1}, {2, 2}}})}) {
        other->createAccus();
        EXPECT_THROW(map->setAccus(other->getAccus().get()), IllegalArgumentException);
        EXPECT_FALSE(map->hasAccus());
    }
}

}  // namespace
}  // namespace QEL
