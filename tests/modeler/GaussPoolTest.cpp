#include <gtest/gtest.h>

#include <cmath>

#include "base/Exception.h"
#include "base/LogCapture.h"
#include "base/Random.h"
#include "base/StreamBytes.h"
#include "modeler/GaussAccuPoolDiagDT.h"
#include "modeler/GaussAccuPoolEuclid.h"
#include "modeler/GaussAccuPoolFull.h"
#include "modeler/GaussAccuPoolRad.h"
#include "modeler/GaussPoolDiag.h"
#include "modeler/GaussPoolEuclid.h"
#include "modeler/GaussPoolFull.h"
#include "modeler/GaussPoolRad.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

using Floats = Vector<float>;
using Doubles = Vector<double>;
using Flags = Vector<unsigned short>;

Floats randomFloats(unsigned int n, std::mt19937& random) {
    std::normal_distribution<float> normal;
    Floats values(n);
    for (float& x : values) x = normal(random);
    return values;
}

Ref<GaussPoolDiag> randomPool(int gaussN, unsigned int dimN, unsigned seed = 5) {
    std::mt19937 random(seed);
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(gaussN, dimN));
    pool->add(gaussN);
    for (int g = 0; g < gaussN; ++g) {
        pool->setMean(g, randomFloats(dimN, random));
        Floats ivars = randomFloats(dimN, random);
        for (float& x : ivars) x = 0.2f + std::abs(x);
        pool->setIvar(g, ivars);
    }
    return pool;
}

/// Computes the cost as a simple sum.
double costOf(const GaussPool& pool, const Floats& x, int g, double factor = 1) {
    double cost = static_cast<double>(pool.getNorm(g));
    for (int d = 0; d < x.size(); ++d) {
        const double diff =
            static_cast<double>(x[d]) - static_cast<double>(pool.getMeanScalar(g, d));
        cost += factor * diff * diff * static_cast<double>(pool.getIvarScalar(g, d));
    }
    return cost;
}

Floats meanOf(const GaussPool& pool, int g) {
    Floats mean;
    pool.getMean_(g, mean);
    return mean;
}

Floats ivarOf(const GaussPool& pool, int g) {
    Floats ivar;
    pool.getInvConv(g, ivar);
    return ivar;
}

template <class Pool>
std::string bytesOf(const Pool& pool) {
    return written([&](ObjectOutputStream* out) { pool.write(out); });
}

TEST(GaussPool, growsByWhatIsMissing) {
    GaussPoolDiag pool(4, 39);
    pool.add(3);
    pool.setMean(2, Floats(39));
    pool.setIvar(0, [] {
        Floats ivars(39);
        std::fill(ivars.begin(), ivars.end(), 2.0f);
        return ivars;
    }());
    EXPECT_EQ(pool.add(5), 3);
    EXPECT_EQ(pool.getCapacity(), 8);
    EXPECT_EQ(pool.add(0), 8);
    EXPECT_EQ(pool.add(), 8);
    EXPECT_EQ(pool.getCapacity(), 9);
    EXPECT_EQ(pool.getIvarScalar(0, 38), 2.0f);
    EXPECT_NEAR(pool.getNorm(8), 35.8386, 1e-4);
    EXPECT_NEAR(pool.getNorm(0), 35.8386 - 39 * std::log(2), 1e-4);
    EXPECT_THROW(pool.add(-1), IllegalArgumentException);
    EXPECT_THROW(pool.add(0x7FFFFFFF), OutOfMemoryError);
    EXPECT_THROW(pool.normFactor(9), IndexOutOfBoundsException);
    EXPECT_THROW(pool.initSingle(9), IndexOutOfBoundsException);
    EXPECT_THROW(pool.setMean(0, Floats(38)), IllegalArgumentException);
    EXPECT_EQ(pool.getSize(), 9);
    EXPECT_STREQ(pool.toString().utf8(), "Capacity: 9\nSize: 9\nDimN: 39\n");

    GaussPoolEuclid euclid(0, 39);
    euclid.add();
    EXPECT_NEAR(euclid.getNorm(0), 22.3222, 1e-4);
    GaussPoolFull full(0, 3);
    full.add(2);
    EXPECT_NEAR(full.getNorm(1), 1.5 * std::log(2 * GaussPool::pi_), 1e-5);
}

TEST(GaussPool, scoresLikeAPlainSum) {
    std::mt19937 random(11);
    for (const unsigned int dimN : {1u, 2u, 3u, 4u, 6u, 7u, 13u, 39u}) {
        const Ref<GaussPoolDiag> diag = randomPool(11, dimN);
        const Ref<GaussPoolRad> radial(new GaussPoolRad(diag.get()));
        const Ref<GaussPool> euclid = GaussAccuPoolEuclid(11, dimN).createGaussPool();
        const Ref<GaussPool> full(new GaussPoolFull(11, dimN));
        euclid->add(11);
        full->add(11);
        for (int g = 0; g < 11; ++g) {
            euclid->setMean(g, meanOf(*diag, g));
            full->setMean(g, meanOf(*diag, g));
        }
        const struct {
            const char* what;
            GaussPool* pool;
            double factor;
        } pools[] = {{"diagonal", diag.get(), 1},
                     {"radial", radial.get(), 1},
                     {"euclid", euclid.get(), 2},
                     {"full", full.get(), 1}};
        for (const auto& p : pools) {
            const Floats x = randomFloats(dimN, random);
            Doubles costs(9);
            p.pool->scoreN_(x, 1, costs);
            int best = 0;
            for (int k = 0; k < 9; ++k) {
                ASSERT_NEAR(costs[k], costOf(*p.pool, x, 1 + k, p.factor), 1e-4) << p.what << dimN;
                if (costs[k] < costs[best]) best = k;
            }
            unsigned short found = 99;
            p.pool->scoreCeiling = WORSTSCORE;
            const ModelScore score = p.pool->score1_(x, 1, 9, found);
            ASSERT_EQ(found, best) << p.what << dimN;
            ASSERT_NEAR(score.toFloat(), costs[best], 0.06) << p.what << dimN;
            p.pool->score1_(x, 1, 0, found);
            ASSERT_EQ(found, 0);
        }
    }
}

TEST(GaussPool, farGaussiansDontWin) {
    GaussPoolDiag pool(2, 39);
    pool.add(2);
    Floats narrow = ivarOf(pool, 0);
    narrow[0] = 0.5e5f;
    pool.setIvar(0, narrow);
    Floats x(39);
    x[0] = 13;
    unsigned short best = 9;
    EXPECT_NEAR(pool.score1_(x, 0, 2, best).toFloat(), 35.84 + 84.5, 0.1);
    EXPECT_EQ(best, 1);
}

TEST(GaussPool, cachesWhatBelongsToTheFrame) {
    const Ref<GaussPoolDiag> pool = randomPool(6, 5);
    std::mt19937 random(2);
    const Floats x = randomFloats(5, random);
    const auto score = [&](int first, int n, int frame) {
        Doubles costs(static_cast<unsigned>(n));
        pool->scoreN(x, frame, 0, first, Floats(static_cast<unsigned>(n)), costs, false);
        return costs;
    };
    const auto expectCosts = [&](const Doubles& costs, int first) {
        for (int k = 0; k < costs.size(); ++k) {
            EXPECT_NEAR(costs[k], costOf(*pool, x, first + k), 1e-4) << first + k;
        }
    };
    // The best cost of a range must not be taken for that of its first Gaussian, nor the other way
    // round.
    unsigned short best = 9;
    const ModelScore lowest = pool->score1(x, 7, 0, 4, best);
    expectCosts(score(0, 4, 7), 0);
    expectCosts(score(2, 4, 7), 2);
    EXPECT_EQ(pool->score1(x, 7, 0, 4, best), lowest);
    pool->score1(x, 7, 0, 1, best);
    EXPECT_EQ(best, 0);
    // A Gaussian that was changed must get a new cost.
    pool->setMean(1, randomFloats(5, random));
    expectCosts(score(0, 4, 7), 0);
    pool->remove(0);
    expectCosts(score(0, 4, 7), 0);
    EXPECT_THROW(score(3, 3, 7), IndexOutOfBoundsException);
    Doubles out(1);
    EXPECT_THROW(pool->scoreN(Floats(4), 7, 0, 0, Floats(1), out, false), IllegalArgumentException);
}

TEST(GaussPool, gathersSelectionStatistics) {
    const Ref<GaussPoolDiag> pool = randomPool(3, 2);
    pool->setGaussianSelectionTuning(true);
    EXPECT_EQ(pool->getGaussSelStat()[0], 0);
    EXPECT_EQ(pool->getGaussSelStat()[3], 4194304.0f);
    unsigned short best = 9;
    const Floats x = meanOf(*pool, 0);
    EXPECT_EQ(pool->score1_(x, 0, 3, best), WORSTSCORE);
    EXPECT_EQ(best, 0);
    pool->scoreCeiling = WORSTSCORE;
    pool->score1_(x, 0, 3, best);
    const Array<float> statistics = pool->getGaussSelStat();
    EXPECT_EQ(statistics[0], 2);
    EXPECT_EQ(statistics[1], 50);
    EXPECT_EQ(statistics[2], 50);
    EXPECT_NEAR(statistics[6], pool->getNorm(0), 0.01);
    EXPECT_NEAR(statistics[7], pool->getNorm(0), 0.01);
    const Ref<GaussPool> copy = pool->copy();
    EXPECT_NEAR(copy->score1_(x, 0, 3, best).toFloat(), pool->getNorm(0), 0.01);
}

TEST(GaussPool, editsGaussians) {
    const Ref<GaussPoolDiag> pool = randomPool(3, 2);
    const Ref<GaussPool> before = pool->copy();
    pool->remove(0);
    for (int g = 0; g < 2; ++g) {
        EXPECT_EQ(meanOf(*pool, g), meanOf(*before, g + 1));
        EXPECT_EQ(ivarOf(*pool, g), ivarOf(*before, g + 1));
        EXPECT_EQ(pool->getNorm(g), before->getNorm(g + 1));
    }
    pool->copyRange(1, before.get(), 0, 1);
    EXPECT_EQ(ivarOf(*pool, 1), ivarOf(*before, 0));
    pool->copyGauss(0, before);
    EXPECT_EQ(meanOf(*pool, 0), meanOf(*before, 0));

    const String text = pool->toString(0) + pool->toString(1);
    const Ref<GaussPoolRad> radial(new GaussPoolRad(pool.get()));
    EXPECT_THROW(pool->copyRange(0, radial.get(), 0, 1), Exception);
    EXPECT_THROW(pool->copyRange(1, before.get(), 0, 2), IndexOutOfBoundsException);
    EXPECT_THROW(pool->copyRange(0, randomPool(2, 3).get(), 0, 1), IllegalArgumentException);
    EXPECT_THROW(pool->copyGauss(2, before), IndexOutOfBoundsException);
    EXPECT_THROW(pool->setIvar(0, {1}), IllegalArgumentException);
    EXPECT_THROW(pool->setIvar(2, {1, 1}), IndexOutOfBoundsException);
    EXPECT_THROW(pool->setMean(-1, {1, 1}), IndexOutOfBoundsException);
    const Ref<GaussPool> full(new GaussPoolFull(2, 2));
    full->add(2);
    EXPECT_THROW(pool->copyGauss(0, full), Exception);
    EXPECT_EQ(pool->toString(0) + pool->toString(1), text);

    radial->setIvar(0, {1, 4});
    EXPECT_FLOAT_EQ(radial->getIvarScalar(0, 1), 1.6f);
    radial->setIvar(0, {1, 0});
    EXPECT_EQ(radial->getNorm(0), 0);
}

TEST(GaussPool, describesGaussians) {
    const auto fill = [](GaussPool* pool) {
        pool->add();
        pool->setMean(0, {1, -2});
        return std::string(pool->toString(0).utf8());
    };
    EXPECT_EQ(fill(Ref<GaussPool>(new GaussPoolEuclid(1, 2)).get()),
              "Norm factor: 1.144730\nMean vector:    1.00000    -2.00000  \n\n\n");
    EXPECT_EQ(
        fill(Ref<GaussPool>(new GaussPoolRad(1, 2)).get()),
        "Norm factor: 1.837877\nMean vector:    1.00000    -2.00000  \nIvar       : 0.500000\n\n");
    EXPECT_EQ(fill(Ref<GaussPool>(new GaussPoolDiag(1, 2)).get()),
              "Norm factor: 1.837877\nMean vector:    1.00000    -2.00000  \n"
              "Ivar vector:    0.50000     0.50000  \n");
    EXPECT_EQ(fill(Ref<GaussPool>(new GaussPoolFull(1, 2)).get()),
              "Norm factor: 1.837877\nMean vector:    1.00000    -2.00000  \n"
              "Ivar matrix:         0.50000          0.00000  \n"
              "        0.00000          0.50000  \n\nGamma:       1.000000\n");
    EXPECT_THROW(GaussPoolDiag(1, 2).toString(0), IndexOutOfBoundsException);
}

// Estimation

TEST(GaussPoolDiag, fitsStatistics) {
    GaussAccuPoolDiag accus(4, 2);
    accus.add(4);
    accus.accuMass = {4, 2, 0, 4};
    accus.accuMean.block() = {4, 8, 2, 2, 0, 0, 4, 4};
    accus.accuVar.block() = {8, 16, 9, 9, 0, 0, 4, 12};
    const Ref<GaussPool> pool = accus.createGaussPool();
    EXPECT_EQ(pool->getSize(), 4);
    LogCapture log;
    pool->mleModel(&accus, 0, 4, 0, 0.25);
    EXPECT_EQ(meanOf(*pool, 0), (Floats{1, 2}));
    EXPECT_EQ(ivarOf(*pool, 0), (Floats{0.5f, 2})) << "the second variance is the floor";
    EXPECT_EQ(meanOf(*pool, 2), (Floats{0, 0}));
    EXPECT_EQ(ivarOf(*pool, 2), (Floats{1e-10f, 1e-10f})) << "no frame, no Gaussian";
    EXPECT_EQ(ivarOf(*pool, 3), (Floats{2, 0.25f}));
    EXPECT_EQ(log.text(),
              "!!! WARNING: 1 Gaussians not updated due to small mass\n"
              "!!! WARNING: 2 component variances set to floor value.\n");

    const String before = pool->toString(0) + pool->toString(1);
    EXPECT_THROW(pool->mleModel(&accus, 3, 2, 0, 0), IndexOutOfBoundsException);
    GaussAccuPoolDiag other(3, 2);
    other.add(3);
    EXPECT_THROW(pool->mleModel(&other, 0, 1, 0, 0), IllegalArgumentException);
    GaussAccuPoolRad radial(4, 2);
    EXPECT_THROW(pool->mleModel(&radial, 0, 1, 0, 0), Exception);
    EXPECT_EQ(pool->toString(0) + pool->toString(1), before);
}

// The frames are 1 and 3, with the mean 2 and the variance 1. The old mean is 0 and the old
// variance 1.
TEST(GaussPool, adaptsToStatistics) {
    const auto withFrames = [](const Ref<GaussAccuPool>& accus) {
        accus->accu({1}, 0, 0, {1});
        accus->accu({3}, 0, 0, {1});
        return accus;
    };
    const struct {
        const char* what;
        double tauMean;
        double tauVar;
        double mean;
        double variance;
    } cases[] = {
        {"frames only", 0, 0, 2, 1},
        {"means only", 2, -1, 1, 1},
        {"as much of both", 2, 2, 1, (2 * 1 + 2 * 1 + 2 * 2 / 4.0 * 4) / 4},
    };
    const Ref<GaussPool> pools[] = {new GaussPoolRad(1, 1), new GaussPoolDiag(1, 1)};
    for (const auto& c : cases) {
        for (const Ref<GaussPool>& pool : pools) {
            if (pool->getSize() == 0) pool->add();
            pool->initSingle(0);
            const Ref<GaussAccuPool> accus = withFrames(pool->createAccus());
            EXPECT_EQ(pool->mapEstModel(accus.get(), 0, 1, 3, 0, c.tauMean, c.tauVar), 1);
            EXPECT_EQ(pool->getMeanScalar(0, 0), 0) << "too few frames";
            EXPECT_EQ(pool->mapEstModel(accus.get(), 0, 1, 2, 0, -1, 0), 0);
            EXPECT_EQ(pool->mapEstModel(accus.get(), 0, 1, 2, 0, c.tauMean, c.tauVar), 0);
            EXPECT_FLOAT_EQ(pool->getMeanScalar(0, 0), static_cast<float>(c.mean)) << c.what;
            EXPECT_FLOAT_EQ(pool->getIvarScalar(0, 0), static_cast<float>(0.5 / c.variance))
                << c.what;
            EXPECT_EQ(pool->getNorm(0), pool->normFactor(0));
        }
    }
    const Ref<GaussPool> euclid(new GaussPoolEuclid(1, 1));
    euclid->add();
    euclid->mapEstModel(withFrames(euclid->createAccus()).get(), 0, 1, 0, 0, 2, 0);
    EXPECT_EQ(euclid->getMeanScalar(0, 0), 1);
}

TEST(GaussPoolFull, adaptsToCorrelations) {
    const Ref<GaussPoolFull> pool(new GaussPoolFull(2, 2));
    pool->add(2);
    const Ref<GaussAccuPool> accus = pool->createAccus();
    // The frames have the covariances 2, 1 and 1 around (1, 1).
    const Floats frames[] = {{3, 2}, {-1, 0}, {1, 2}, {1, 0}};
    for (const Floats& x : frames) accus->accu(x, 0, 0, {1});
    EXPECT_EQ(pool->mapEstModel(accus.get(), 0, 2, 0, 1e-5, 0, 0), 1) << "the second saw nothing";
    EXPECT_EQ(meanOf(*pool, 0), (Floats{1, 1}));
    // The inverse has the values 1, -1 and 2.
    const Ref<FeatureFrame> frame = frameOf({2, 3});
    const double norm = std::log(2 * GaussPool::pi_) - 0.5 * std::log(2);
    EXPECT_NEAR(pool->scoreFrame(frame.get(), 0).toFloat(), norm + 0.5 * (1 - 2 * 2 + 2 * 4), 0.01);
    EXPECT_THROW(pool->scoreFrame(frameOf({1}).get(), 0), IndexOutOfBoundsException);
    EXPECT_THROW(pool->scoreFrame(frame.get(), 2), IndexOutOfBoundsException);

    // With the minimum number of frames, the mean changes, but not the covariance.
    const float ivar = pool->getIvarScalar(0, 0);
    accus->accu({5, 5}, 0, 0, {4});
    pool->mapEstModel(accus.get(), 0, 1, 8, 1e-5, 0, 0);
    EXPECT_EQ(pool->getMeanScalar(0, 0), 3);
    EXPECT_EQ(pool->getIvarScalar(0, 0), ivar);
}

TEST(GaussPool, namesWhatIsSwitchedOff) {
    GaussAccuPoolDiag accus(1, 1);
    accus.add();
    LogCapture log;
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(&accus, 0));
    EXPECT_EQ(pool->getSize(), 1);
    EXPECT_EQ(log.text(), "GaussPoolDiag::mle is disabled ");
    double unchanged = 7;
    EXPECT_EQ(pool->findDValue(0, 0, 0, 0, 0, unchanged), 1);
    EXPECT_EQ(unchanged, 7);
    GaussPoolFull full(1, 1);
    full.mleModel(nullptr, 0, 1, 0, 0);
    EXPECT_THROW(full.ebwEst(nullptr, 0, 0, 0, 0, nullptr), Exception);
}

// Splitting and merging

TEST(GaussPool, splitsInPlace) {
    const double seed = Random::useSeed(3);
    const Ref<GaussPoolDiag> before = randomPool(3, 2);
    const Ref<GaussPool> pool = before->copy();
    pool->split({0, 1, 0}, 4, 0.4, 0.6, false);
    ASSERT_EQ(pool->getSize(), 6);
    EXPECT_EQ(meanOf(*pool, 0), meanOf(*before, 0));
    EXPECT_EQ(meanOf(*pool, 5), meanOf(*before, 2));
    EXPECT_EQ(ivarOf(*pool, 5), ivarOf(*before, 2));
    for (int g = 1; g < 5; ++g) {
        EXPECT_EQ(ivarOf(*pool, g), ivarOf(*before, 1));
        EXPECT_EQ(pool->getNorm(g), before->getNorm(1));
        for (unsigned int d = 0; d < 2; ++d) {
            const double old = before->getMeanScalar(1, d);
            const double sigma = std::sqrt(0.5 / before->getIvarScalar(1, d));
            const double offset = std::abs(pool->getMeanScalar(g, d) - old) / sigma;
            EXPECT_GT(offset, 0.399);
            EXPECT_LT(offset, 0.601);
            const int partner = g % 2 ? g + 1 : g - 1;
            EXPECT_NEAR(pool->getMeanScalar(g, d) + pool->getMeanScalar(partner, d), 2 * old, 1e-5);
        }
    }

    // The Gaussian is only split along its broadest dimension.
    const Ref<GaussPoolDiag> single(new GaussPoolDiag(1, 3));
    single->add();
    single->setIvar(0, {0.5f, 0.125f, 0.125f});
    single->split({1}, 2, 0.2, 0.2, true);
    EXPECT_EQ(meanOf(*single, 0), (Floats{0, -0.4f, 0}));
    EXPECT_EQ(meanOf(*single, 1), (Floats{0, 0.4f, 0}));

    const Ref<GaussPool> euclid(new GaussPoolEuclid(2, 1));
    euclid->add(2);
    euclid->split({1, 0}, 2, 0.5, 0.5, false);
    EXPECT_EQ(std::abs(euclid->getMeanScalar(0, 0)), 0.5f);
    EXPECT_EQ(euclid->getMeanScalar(2, 0), 0);
    EXPECT_THROW(euclid->split({1, 0, 0}, 2, 0, 1, true), Exception);
    EXPECT_THROW(euclid->split({1, 0}, 2, 0, 1, false), IllegalArgumentException);
    EXPECT_THROW(euclid->split({1, 0, 0}, 3, 0, 1, false), IllegalArgumentException);
    EXPECT_EQ(euclid->getSize(), 3);
    Random::useSeed(seed);
}

TEST(GaussPoolDiag, mergesGaussians) {
    GaussAccuPoolDiag accus(3, 1);
    accus.add(3);
    accus.accuMass = {2, 2, 1};
    accus.accuMean.block() = {0, 4, 7};
    accus.accuVar.block() = {2, 10, 50};
    const Ref<GaussPool> pool = accus.createGaussPool();
    pool->mleModel(&accus, 0, 3, 0, 0.01);
    // The variances are 1 and 1, and 2 for both Gaussians together.
    EXPECT_NEAR(pool->GaussDistance(&accus, 0, 1), 2 * std::log(2), 1e-6);
    EXPECT_NEAR(pool->GaussDistance(&accus, 1, 1), 0, 1e-6);
    pool->merge(&accus, 0, 1);
    EXPECT_EQ(pool->getMeanScalar(0, 0), 1);
    EXPECT_FLOAT_EQ(pool->getIvarScalar(0, 0), 0.25f);
    EXPECT_EQ(accus.accuMass, (Doubles{4, 0, 1}));
    LogCapture log;
    pool->GaussDistance(&accus, 0, 1);
    EXPECT_EQ(log.text(), "Warning: calculated the distance of the removed gausse\n");
    pool->merge(&accus, 0, 2);
    EXPECT_FLOAT_EQ(pool->getMeanScalar(0, 0), 11 / 5.0f);
    EXPECT_THROW(pool->merge(&accus, 0, 0), IllegalArgumentException);
    EXPECT_THROW(pool->merge(&accus, 0, 3), IndexOutOfBoundsException);
}

TEST(GaussPoolDiag, narrowGaussiansStayGaussians) {
    std::mt19937 random(1);
    std::normal_distribution<float> normal(8, 0.002f);
    for (int round = 0; round < 100; ++round) {
        GaussAccuPoolDiag accus(2, 1);
        accus.add(2);
        for (int t = 0; t < 6; ++t) accus.accu({normal(random)}, 0, t % 2, {1});
        const Ref<GaussPool> pool = accus.createGaussPool();
        pool->mleModel(&accus, 0, 2, 0, 0);
        ASSERT_TRUE(std::isfinite(pool->GaussDistance(&accus, 0, 1)));
        pool->merge(&accus, 0, 1);
        ASSERT_GT(pool->getIvarScalar(0, 0), 0);
    }
}

// Storage

TEST(GaussPool, storesEveryKind) {
    const Ref<GaussPoolDiag> diag = randomPool(2, 3);
    diag->add(2);
    diag->remove(3);
    const Ref<GaussPoolRad> radial(new GaussPoolRad(diag.get()));
    const Ref<GaussPoolEuclid> euclid(new GaussPoolEuclid(2, 3));
    euclid->add();
    const Ref<GaussPoolFull> full(new GaussPoolFull(3, 2));
    full->add(2);
    const auto check = [](const auto& pool, const char* name) {
        using Pool = std::remove_reference_t<decltype(*pool)>;
        const std::string bytes = bytesOf(*pool);
        const Ref<Pool> read = Pool::readAndConstruct(streamOver(bytes).get());
        EXPECT_EQ(bytesOf(*read), bytes) << name;
        EXPECT_EQ(read->getCapacity(), pool->getCapacity()) << name;
        forEachDamage(bytes, [](const std::string& damaged) {
            const Ref<Pool> other = Pool::readAndConstruct(streamOver(damaged).get());
            Doubles costs(static_cast<unsigned>(other->getSize()));
            unsigned short best = 0;
            const Floats x(other->getDimN());
            other->scoreN(x, 1, 0, 0, Floats(static_cast<unsigned>(costs.size())), costs, false);
            other->score1(x, 1, 0, static_cast<unsigned>(costs.size()), best);
            other->add();
            for (int g = 0; g < other->getSize(); ++g) other->toString(g);
        });
    };
    check(diag, "diagonal");
    check(radial, "radial");
    check(euclid, "euclid");
    check(full, "full");

    EXPECT_EQ(bytesOf(GaussPoolDiag(0, 39)), streamBytes(0, 39, 0, 0, 0, 39, 0, 0, 39, 0));
    // The older form of full covariances has no gammas.
    const std::string old = streamBytes(1, 1, 1, 1, 0.5f, 1, 1, 1, 3.0f, 1, 1, 1, 0.25f);
    const std::string now =
        streamBytes(1, 100001, 1, 1, 1, 0.5f, 1, 1, 1, 3.0f, 1, 1.0f, 1, 1, 1, 0.25f);
    EXPECT_EQ(bytesOf(*GaussPoolFull::readAndConstruct(streamOver(old).get())), now);

    GaussPoolDiag::registerClassForDeserialization();
    const std::string reference =
        written([&](ObjectOutputStream* out) { out->writeReference(diag); });
    EXPECT_EQ(GaussPool::loadObject(streamOver(reference).get())->getSize(), 3);
}

}  // namespace
}  // namespace QEL
