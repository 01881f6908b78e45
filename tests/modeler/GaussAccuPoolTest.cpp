#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "modeler/GaussAccuPoolDiagDT.h"
#include "modeler/GaussAccuPoolEuclid.h"
#include "modeler/GaussAccuPoolFull.h"
#include "modeler/GaussAccuPoolRad.h"
#include "modeler/GaussPoolEuclid.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

using Doubles = Vector<double>;

Doubles rowOf(const SimpleMatrix<double>& m, int r) {
    Doubles row(static_cast<unsigned>(m.cols()));
    std::copy_n(m[r], m.cols(), row.begin());
    return row;
}

/// Makes statistics of Gaussians. Each has seen `frameN` random frames.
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
    // The means are 0 and 2, the variances 1 and 4.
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

TEST(GaussAccuPool, sumsWhatTheKindNeeds) {
    GaussAccuPoolEuclid euclid(1, 2);
    GaussAccuPoolRad radial(1, 2);
    GaussAccuPoolFull full(1, 2);
    for (GaussAccuPool* pool :
         {static_cast<GaussAccuPool*>(&euclid), static_cast<GaussAccuPool*>(&radial),
          static_cast<GaussAccuPool*>(&full)}) {
        pool->add();
        pool->accu({1, 2}, 0, 0, {1e-11});
        EXPECT_EQ(pool->accuMass[0], 1e-11) << "only diagonal kinds skip it";
        pool->initSingle(0);
        pool->accu({1, 2}, 0, 0, {1});
        pool->modelAccu(frameOf({3, 1}).get(), 0, 0, ModelScore(2));
        EXPECT_EQ(rowOf(pool->accuMean, 0), (Doubles{7, 4}));
        EXPECT_EQ(pool->addFrom(0, 0), 1);
        EXPECT_EQ(pool->accuMass, (Doubles{3, 6}));
        pool->remove(0);
        pool->scale(0.5);
        EXPECT_EQ(pool->accuMass[0], 3);
        EXPECT_THROW(pool->copyRange(0, pool, 0, 1), Exception);
    }
    EXPECT_EQ(radial.accuVar[0], 25);
    EXPECT_EQ(radial.getAccuVar(0), (Doubles{12.5, 12.5}));
    radial.setAccuVar(0, {1, 2});
    EXPECT_EQ(radial.getAccuVarScalar(0, 0), 1.5);
    EXPECT_EQ(full.accuVar[0].block(), (Array<double>{19, 0, 8, 6}));
    EXPECT_THROW(full.getAccuVar(0), Exception);
    EXPECT_THROW(radial.accuFrom(&full, 0, 0), Exception);
    full.split({1}, 2);
    EXPECT_THROW(full.split({1, 0}, 2), Exception) << "it can't move the second one";
    EXPECT_EQ(full.accuMass, (Doubles{0, 0}));
    EXPECT_THROW(full.split({0, 0}, 2), IllegalArgumentException);
    EXPECT_EQ(full.size, 2);
    radial.split({1}, 2);
    EXPECT_EQ(radial.size, 2);

    const Ref<GaussPoolEuclid> empty(new GaussPoolEuclid(3, 2));
    EXPECT_THROW(empty->createAccus(), IllegalArgumentException);
}

TEST(GaussAccuPool, measuresLossOfMergingOtherKinds) {
    GaussAccuPoolEuclid euclid(3, 1);
    GaussAccuPoolRad radial(3, 1);
    for (GaussAccuPool* pool :
         {static_cast<GaussAccuPool*>(&euclid), static_cast<GaussAccuPool*>(&radial)}) {
        pool->add(3);
        pool->accuMass = {2, 2, 0};
        pool->accuMean.block() = {0, 4, 0};
        EXPECT_THROW(pool->dist(0, 2), IllegalArgumentException);
        EXPECT_THROW(pool->dist(0, 3), IndexOutOfBoundsException);
    }
    radial.accuVar = {2, 10, 0};
    EXPECT_NEAR(radial.dist(0, 1), 4 * std::log(2), 1e-12);
    EXPECT_NEAR(euclid.dist({0, 2}, {1}), 4, 1e-12);
}

TEST(GaussAccuPoolFull, measuresDivergence) {
    // The same statistics as in the diagonal case, and a dimension that contains nothing.
    GaussAccuPoolFull pool(3, 2);
    pool.add(3);
    pool.accuMass = {4, 4, 0};
    pool.accuMean.block() = {0, 0, 8, 0, 0, 0};
    pool.accuVar[0].block() = {4, 0, 0, 4};
    pool.accuVar[1].block() = {32, 0, 0, 4};
    EXPECT_NEAR(pool.klDist(0, 1, 1, 1e-5), 0.5 * ((4 + 1) * 4 + 9) / 4.0, 1e-9);
    EXPECT_EQ(pool.klDist(0, 2, 0, 1e-5), 0);
    // Below the floor only the variances count, and they are raised to the floor.
    EXPECT_NEAR(pool.klDist(0, 1, 1, 100), 0.5 * 0.02 * 4, 1e-9);
}

TEST(GaussAccuPoolDiagDT, cancelsWhatMeetsInAFrame) {
    const struct {
        const char* what;
        bool cancels;
        int frames[2];
        double weights[2];
        double before;
        double after;
    } cases[] = {
        {"for, then against", true, {7, 7}, {0.6, -0.4}, 0.4, 0},
        {"against, then for", true, {7, 7}, {-0.4, 0.6}, 0.4, 0.4},
        {"in other frames", true, {1, 2}, {0.6, -0.4}, 0.4, 0.4},
        {"without cancelling", false, {7, 7}, {0.6, -0.4}, 0.4, 0.4},
    };
    for (const auto& c : cases) {
        const Ref<GaussPoolDiag> gauss(new GaussPoolDiag(4, 1));
        gauss->add(4);
        const Ref<GaussAccuPool> accus = gauss->createAccusForDT(c.cancels);
        auto& pool = *checkedCast<GaussAccuPoolDiagDT>(accus.get());
        for (int i = 0; i < 2; ++i) pool.accu({1}, c.frames[i], 3, {c.weights[i]});
        EXPECT_NEAR(pool.accuMass[3], 0.2, 1e-12) << c.what;
        EXPECT_EQ(pool.accuGenMass[3], c.before) << c.what;
        // When a Gaussian is moved to another place, its statistics must move, too.
        pool.remove(0);
        EXPECT_EQ(pool.frameMass.getSize(), 0) << c.what;
        EXPECT_EQ(pool.accuGenMass[2], c.after) << c.what;
    }
}

TEST(GaussAccuPoolDiagDT, carriesNegativeMasses) {
    const Ref<GaussPoolDiag> gauss(new GaussPoolDiag(2, 1));
    gauss->add(2);
    GaussAccuPoolDiagDT pool(gauss, false);
    pool.accu({1}, 0, 0, {-1, -2});
    EXPECT_EQ(pool.addFrom(0, 1), 2);
    EXPECT_EQ(pool.accuGenMass, (Doubles{1, 2, 3}));
    const Ref<GaussAccuPool> other(new GaussAccuPoolDiagDT(gauss, false));
    other->accu({1}, 0, 1, {-5});
    pool.accuFrom(other.get(), 1, 0);
    EXPECT_EQ(pool.accuGenMass[0], 1) << "the common form knows none";
    pool.accuFrom(other, 1, 0);
    EXPECT_EQ(pool.accuGenMass[0], 6);
    EXPECT_EQ(pool.accuMass[0], -11);
    pool.copyRange(2, other.get(), 1, 1);
    EXPECT_EQ(pool.accuGenMass[2], 5);
    pool.copyRange(2, randomAccus(1, 1, 4).get(), 0, 1);
    EXPECT_EQ(pool.accuGenMass[2], 5);
    EXPECT_EQ(pool.accuMass[2], 4);
    pool.scale(2);
    pool.split({0, 0, 1}, 2);
    EXPECT_EQ(pool.accuGenMass, (Doubles{12, 4, 0, 0}));
}

TEST(GaussAccuPool, storesEveryKind) {
    GaussAccuPoolEuclid::registerClassForDeserialization();
    GaussAccuPoolRad::registerClassForDeserialization();
    GaussAccuPoolDiag::registerClassForDeserialization();
    GaussAccuPoolFull::registerClassForDeserialization();
    GaussAccuPoolDiagDT::registerClassForDeserialization();
    const Ref<GaussPoolDiag> gauss(new GaussPoolDiag(3, 2));
    gauss->add(2);
    const Ref<GaussAccuPool> pools[] = {new GaussAccuPoolEuclid(3, 2), new GaussAccuPoolRad(3, 2),
                                        new GaussAccuPoolDiag(3, 2), new GaussAccuPoolFull(3, 2),
                                        new GaussAccuPoolDiagDT(gauss, true)};
    const auto referenceTo = [](const Ref<GaussAccuPool>& pool) {
        return written([&](ObjectOutputStream* out) { out->writeReference(pool); });
    };
    for (const Ref<GaussAccuPool>& pool : pools) {
        const char* name = pool->getClass()->name;
        if (pool->size == 0) pool->add(2);
        pool->accu({1, 2}, 3, 0, {1, -2});
        pool->accuWLH[1] = 5;
        const std::string bytes = referenceTo(pool);
        const auto read = [](const std::string& stored) {
            Ref<GaussAccuPool> other;
            readNonNull(streamOver(stored).get(), other);
            return other;
        };
        EXPECT_EQ(referenceTo(read(bytes)), bytes) << name;
        pool->loadObjectAdd(streamOver(bytes).get());
        EXPECT_EQ(pool->accuMass[1], -4) << name;
        EXPECT_EQ(pool->accuWLH[1], 10) << name;
        const String before = pool->toString(0) + pool->toString(1);
        pool->scale(0.5);
        EXPECT_EQ(referenceTo(pool), bytes) << name;
        pool->scale(2);

        const Ref<GaussAccuPool> larger = read(bytes);
        larger->add();
        EXPECT_THROW(pool->loadObjectAdd(streamOver(referenceTo(larger)).get()),
                     IllegalArgumentException);
        EXPECT_THROW(pool->loadObjectAdd(streamOver("N").get()), IOException);
        EXPECT_EQ(pool->toString(0) + pool->toString(1), before) << name;
        forEachDamage(bytes, [&](const std::string& damaged) {
            const Ref<GaussAccuPool> other = read(damaged);
            other->add();
            other->scale(2);
            for (int g = 0; g < other->size; ++g) other->toString(g);
        });
    }
    // Diagonal statistics take discriminative ones, but not the other way round.
    pools[2]->loadObjectAdd(streamOver(referenceTo(pools[4])).get());
    EXPECT_THROW(pools[4]->loadObjectAdd(streamOver(referenceTo(pools[2])).get()), Exception);

    const Ref<GaussAccuPool> diag(new GaussAccuPoolDiag(1, 1));
    diag->add();
    diag->accu({3}, 0, 0, {2});
    EXPECT_EQ(written([&](ObjectOutputStream* out) { diag->write(out); }),
              streamBytes(1, 1, 1, 1, 0.0, 1, 2.0, 1, 1, 1, 6.0, 1, 1, 1, 18.0));
    EXPECT_STREQ(
        diag->toString(0).utf8(),
        "AccuWLH : 0.000000e+00\nAccuMass: 2.000000e+00\nAccuMean:         6.0000000000  \n"
        "AccuVar :        18.0000000000  \n");
}

}  // namespace
}  // namespace QEL
