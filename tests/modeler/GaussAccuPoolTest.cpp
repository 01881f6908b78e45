#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "modeler/GaussAccuPoolDiag.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

using Doubles = Vector<double>;

Doubles rowOf(const SimpleMatrix<double>& m, int r) {
    Doubles row(static_cast<unsigned>(m.cols()));
    std::copy_n(m[r], m.cols(), row.begin());
    return row;
}

/// Gaussians with the statistics of so many random frames each.
Ref<GaussAccuPoolDiag> randomAccus(int gaussN, unsigned int dimN, int frameN, unsigned seed = 3) {
    const Ref<GaussAccuPoolDiag> pool(new GaussAccuPoolDiag(gaussN, dimN));
    pool->add(gaussN);
    std::mt19937 random(seed);
    std::normal_distribution<float> normal;
    Vector<float> x(dimN);
    for (int g = 0; g < gaussN; ++g) {
        for (int t = 0; t < frameN; ++t) {
            for (float& v : x) v = static_cast<float>(g) + normal(random);
            pool->accu(x, t, g, {1.0});
        }
    }
    return pool;
}

TEST(GaussAccuPool, growsWithSomeReserve) {
    GaussAccuPoolDiag pool(3, 2);
    EXPECT_EQ(pool.add(3), 0);
    pool.accu({1, 2}, 0, 2, {1.0});
    EXPECT_EQ(pool.add(), 3);
    EXPECT_EQ(pool.capacity, 104);
    EXPECT_EQ(pool.getModelN(), 4);
    EXPECT_EQ(rowOf(pool.accuMean, 2), (Doubles{1, 2}));
    EXPECT_THROW(pool.add(0), IllegalArgumentException);
    EXPECT_THROW(pool.add(0x7FFFFFFF), OutOfMemoryError);
    EXPECT_EQ(pool.getModelN(), 4);

    GaussAccuPoolDiag other(4, 2);
    other.add(2);
    EXPECT_EQ(other.add(5), 2);
    EXPECT_EQ(other.capacity, 107);
}

TEST(GaussAccuPoolDiag, sumsWeightedFrames) {
    GaussAccuPoolDiag pool(2, 2);
    pool.add(2);
    pool.accu({1, 2}, 0, 0, {0.5, 1e-11});
    EXPECT_EQ(pool.accuMass, (Doubles{0.5, 0}));
    EXPECT_EQ(rowOf(pool.accuMean, 0), (Doubles{0.5, 1}));
    EXPECT_EQ(pool.getAccuVar(0), (Doubles{0.5, 2}));

    pool.modelAccu(frameOf({1, -3}).get(), 0, 1, ModelScore::fromRaw(512));
    EXPECT_EQ(pool.accuMass[1], 2);
    EXPECT_EQ(rowOf(pool.accuMean, 1), (Doubles{2, -6}));
    EXPECT_EQ(pool.getAccuVar(1), (Doubles{2, 18}));

    EXPECT_EQ(pool.addFrom(0, 1), 2);
    EXPECT_EQ(pool.capacity, 3);
    EXPECT_EQ(pool.accuMass[2], 2.5);
    EXPECT_EQ(pool.getAccuVar(2), (Doubles{2.5, 20}));
    pool.accuFrom(&pool, 0, 2);
    EXPECT_EQ(rowOf(pool.accuMean, 2), (Doubles{3, -4}));

    pool.remove(0);
    EXPECT_EQ(pool.accuMass[0], 2);
    EXPECT_EQ(pool.getAccuVar(1), (Doubles{3, 22}));
    pool.copyRange(0, &pool, 1, 1);
    pool.scale(2);
    EXPECT_EQ(pool.accuMass[0], 6);

    const String before = pool.toString(0) + pool.toString(1);
    EXPECT_THROW(pool.accu({1}, 0, 0, {1}), IllegalArgumentException);
    EXPECT_THROW(pool.accu({1, 1}, 0, 1, {1, 1}), IndexOutOfBoundsException);
    EXPECT_THROW(pool.modelAccu(frameOf({1, 1}).get(), 0, 2, ModelScore(1)),
                 IndexOutOfBoundsException);
    EXPECT_THROW(pool.accuFrom(&pool, -1, 9), IllegalArgumentException);
    EXPECT_THROW(pool.copyRange(1, &pool, 0, 2), IndexOutOfBoundsException);
    EXPECT_EQ(pool.toString(0) + pool.toString(1), before);
}

TEST(GaussAccuPoolDiag, measuresDivergence) {
    // Means 0 and 2, variances 1 and 4.
    GaussAccuPoolDiag pool(3, 1);
    pool.add(3);
    pool.accuMass = {4, 4, 0};
    pool.accuMean.block() = {0, 8, 0};
    pool.accuVar.block() = {4, 32, 0};
    EXPECT_NEAR(pool.klDist(0, 1, 0, 1e9, 1), ((4 + 1) * 4 + 9) / 4.0, 1e-12);
    EXPECT_NEAR(pool.klDist(0, 0, 2, 1e9, 1), -2 * std::log(2), 1e-12);
    EXPECT_NEAR(pool.klDist(0, 1, 2, -9, 1), -2 * std::log(2), 1e-12);
    EXPECT_NEAR(pool.klDist(0, 1, 2, 1e9, 5), -2 * std::log(2), 1e-12);
    EXPECT_EQ(pool.klDist(0, 2, 2, 1e9, 0), 0) << "without frames there is no Gaussian";
}

TEST(GaussAccuPoolDiag, singleFramesAreNotNearToEverything) {
    const Ref<GaussAccuPoolDiag> frames = randomAccus(1000, 13, 1);
    const Ref<GaussAccuPoolDiag> cluster = randomAccus(1, 13, 100);
    const int c = frames->add();
    frames->copyRange(c, cluster.get(), 0, 1);
    for (int g = 10; g < 1000; ++g) {
        const double distance = frames->klDist(g, c, 0, 1e20, 0);
        EXPECT_GT(distance, 100);
        EXPECT_LT(distance, 1e20);
    }
}

TEST(GaussAccuPoolDiag, measuresLossOfMerging) {
    GaussAccuPoolDiag pool(3, 1);
    pool.add(3);
    pool.accuMass = {2, 2, 0};
    pool.accuMean.block() = {0, 4, 0};
    pool.accuVar.block() = {2, 10, 0};
    EXPECT_NEAR(pool.dist(0, 1), 4 * std::log(2), 1e-12);
    EXPECT_NEAR(pool.dist({0}, {1, 2}), 4 * std::log(2), 1e-12);
    EXPECT_EQ(pool.dist(0, 2), 0);
}

}  // namespace
}  // namespace QEL
