#include <gtest/gtest.h>

#include <cmath>

#include "base/StreamBytes.h"
#include "modeler/MixtureAccuPoolLinear.h"
#include "modeler/MixturePoolLinear.h"

namespace QEL {
namespace {

using Floats = Vector<float>;
using Doubles = Vector<double>;
using Pairs = Array<Pair<int, int>>;

template <class Pool>
std::string bytesOf(const Pool& pool) {
    return written([&](ObjectOutputStream* out) { pool.write(out); });
}

void expectNear(const Floats& found, const Floats& expected, const char* what) {
    ASSERT_EQ(found.size(), expected.size()) << what;
    for (int k = 0; k < found.size(); ++k) EXPECT_NEAR(found[k], expected[k], 1e-6) << what << k;
}

TEST(MixturePoolLinear, beginsWithEqualWeights) {
    MixturePoolLinear pool;
    EXPECT_STREQ(pool.toString().utf8(), "Capacity: 0\nSize: 0\n");
    EXPECT_EQ(pool.add(3), 0);
    EXPECT_EQ(pool.getCapacity(), 1);
    EXPECT_EQ(pool.getAt(0), (Floats{std::log(3.0f), std::log(3.0f), std::log(3.0f)}));
    EXPECT_THROW(pool.add(0), Exception);
    EXPECT_EQ(pool.getSize(), 1);
    EXPECT_THROW(pool.getAt(1), IndexOutOfBoundsException);
    EXPECT_THROW(pool.getWeights({}, -1), IndexOutOfBoundsException);

    const Ref<MixtureAccuPool> accus = pool.createAccus();
    EXPECT_EQ(accus->getComponentN(0), 3);
    const Ref<MixturePool> other = accus->createMixturePool();
    EXPECT_TRUE(pool.isCompatible(other.get()));
    other->add(4);
    EXPECT_FALSE(pool.isCompatible(other.get()));
    EXPECT_FALSE(pool.isCompatible(nullptr));
    EXPECT_THROW(other->copyWeights(1, accus->createMixturePool()), IndexOutOfBoundsException);
}

TEST(MixturePoolLinear, estimatesWeights) {
    const float half = std::log(2.0f);
    const struct {
        const char* what;
        Doubles counts;
        double minCount;
        double tau;
        Floats expected;
    } cases[] = {
        {"both", {3, 1}, 0.5, -1, {0.2876821f, 1.3862944f}},
        {"one is rare", {3, 0.1}, 0.5, -1, {0.0327898f, 33.3f}},
        {"too few in all", {0.2, 0.1}, 0.5, -1, {half, half}},
        {"none at all", {0, 0}, 0, -1, {half, half}},
        {"one has none", {3, 0}, 0, -1, {0, 33.3f}},
        {"counts alone", {3, 1}, 0.5, 0, {0.2876821f, 1.3862944f}},
        {"with a prior", {3, 1}, 0.5, 4, {std::log(8 / 5.0f), std::log(8 / 3.0f)}},
        {"a prior alone", {3, 0}, 0, 1, {std::log(4 / 3.5f), std::log(4 / 0.5f)}},
        {"nothing to adapt to", {0, 0}, 0, 4, {half, half}},
    };
    for (const auto& c : cases) {
        MixturePoolLinear pool;
        pool.add(2);
        const Ref<MixtureAccuPool> accus(new MixtureAccuPoolLinear);
        accus->addVector(c.counts);
        if (c.tau < 0) {
            EXPECT_EQ(pool.mapEstMixture(accus.get(), 0, c.minCount, c.tau), 0) << c.what;
            pool.mleMixture(accus.get(), 0, c.minCount);
        } else {
            const int kept = pool.mapEstMixture(accus.get(), 0, c.minCount, c.tau);
            EXPECT_EQ(kept, accus->getCount(0) == 0) << c.what;
        }
        expectNear(pool.getAt(0), c.expected, c.what);
    }
    MixturePoolLinear pool;
    pool.add(2);
    const Ref<MixtureAccuPool> accus(new MixtureAccuPoolLinear);
    EXPECT_THROW(pool.mleMixture(accus.get(), 0, 0), IllegalArgumentException);
    accus->add(3);
    EXPECT_THROW(pool.mleMixture(accus.get(), 0, 0), IllegalArgumentException);
    EXPECT_THROW(pool.mleMixture(accus.get(), 1, 0), IndexOutOfBoundsException);
}

TEST(MixturePoolLinear, splitsAndMergesComponents) {
    const float half = std::log(2.0f);
    MixturePoolLinear pool;
    pool.addVector({1, 2, 0});
    pool.splitByFlag(0, {0, 0, 0}, 2);
    pool.splitByFlag(0, {0, 1, 0}, 2);
    expectNear(pool.getAt(0), {1, 2 + half, 2 + half, 0}, "one in two");
    pool.split(0, {0, 0}, 3);
    expectNear(pool.getAt(0),
               {1 + std::log(3.0f), 1 + std::log(3.0f), 1 + std::log(3.0f), 2 + half, 2 + half, 0},
               "listed twice");
    // The last mixture has a single Gaussian with the weight 1.
    pool.merge(0, {{0, 1}, {0, 2}, {3, 4}});
    expectNear(pool.getAt(0), {1, 2, 0}, "back again");
    for (const Pairs& pairs : {Pairs{{0, 1}, {2, 1}}, Pairs{{0, 1}, {1, 2}}, Pairs{{0, 0}},
                               Pairs{{0, 3}}, Pairs{{-1, 0}}}) {
        EXPECT_THROW(pool.merge(0, pairs), Exception);
    }
    EXPECT_THROW(pool.splitByFlag(0, {1}, 2), Exception);
    EXPECT_THROW(pool.splitByFlag(0, {1, 1, 1}, 0), IllegalArgumentException);
    expectNear(pool.getAt(0), {1, 2, 0}, "refused");
}

TEST(MixtureAccuPoolLinear, countsComponents) {
    MixtureAccuPoolLinear pool;
    pool.addVector({0.1, 0.2});
    EXPECT_EQ(pool.getCount(0), 0.30000001f);
    pool.accu({}, 0, {3.9, 5.8});
    EXPECT_THROW(pool.accu({}, 0, {1}), IllegalArgumentException);
    pool.split(0, {1, 0}, 3);
    EXPECT_EQ(pool.getCounts(0), (Doubles{2, 2, 2, 6}));
    pool.merge(0, {{0, 2}});
    EXPECT_EQ(pool.getCounts(0), (Doubles{4, 2, 6}));
    EXPECT_THROW(pool.merge(0, {{0, 2}, {1, 2}}), Exception);
    EXPECT_EQ(pool.getCounts(0), (Doubles{4, 2, 6}));
    EXPECT_EQ(pool.addModel(&pool, 0), 1);
    pool.scale(0.5);
    EXPECT_EQ(pool.getCounts(1), (Doubles{2, 1, 3}));
    pool.initSingle(1);
    EXPECT_EQ(pool.getCounts(1), (Doubles{0, 0, 0}));
}

TEST(MixturePools, areStored) {
    MixturePoolLinear::registerClassForDeserialization();
    MixtureAccuPoolLinear::registerClassForDeserialization();
    MixturePoolLinear single;
    single.add(1);
    EXPECT_EQ(bytesOf(single), streamBytes(1, 1, 1, 0.0f));

    const Ref<MixturePoolLinear> weights(new MixturePoolLinear);
    weights->incrCapacity(7);
    weights->add(2);
    weights->add(3);
    const Ref<MixtureAccuPool> counts = weights->createAccus();
    weights->addVector({});
    counts->accu({}, 0, {1, 2});
    const auto check = [](const auto& pool, auto readAndConstruct) {
        const std::string bytes = bytesOf(*pool);
        const auto read = readAndConstruct(streamOver(bytes).get());
        EXPECT_EQ(bytesOf(*read), bytes);
        EXPECT_EQ(read->getCapacity(), 7);
        forEachDamage(bytes, [&](const std::string& damaged) {
            const auto other = readAndConstruct(streamOver(damaged).get());
            other->add(2);
            other->toString(other->getSize() - 1);
        });
    };
    check(weights, MixturePoolLinear::readAndConstruct);
    check(counts, MixtureAccuPoolLinear::readAndConstruct);
}

TEST(MixtureAccuPoolLinear, addsStoredCounts) {
    MixtureAccuPoolLinear::registerClassForDeserialization();
    const Ref<MixtureAccuPool> pool(new MixtureAccuPoolLinear);
    pool->addVector({1, 2});
    pool->addVector({3});
    const auto referenceTo = [](const Ref<MixtureAccuPool>& p) {
        return written([&](ObjectOutputStream* out) { out->writeReference(p); });
    };
    const std::string bytes = referenceTo(pool);
    pool->loadObjectAdd(streamOver(bytes).get());
    EXPECT_EQ(pool->getCount(0), 6);
    EXPECT_EQ(pool->getCount(1), 6);
    const std::string twice = referenceTo(pool);
    const Ref<MixtureAccuPool> other(new MixtureAccuPoolLinear);
    other->addVector({1, 2});
    other->addVector({3, 4});
    EXPECT_THROW(pool->loadObjectAdd(streamOver(referenceTo(other)).get()),
                 IllegalArgumentException);
    EXPECT_THROW(pool->loadObjectAdd(streamOver("N").get()), IOException);
    EXPECT_EQ(referenceTo(pool), twice);
}

TEST(MixtureLinearPartition, judgesGroups) {
    const Ref<MixtureAccuPool> pool(new MixtureAccuPoolLinear);
    for (const Doubles& counts : {Doubles{5, 5}, Doubles{5, 5}, Doubles{0, 10}, Doubles{1, 1, 1}}) {
        pool->addVector(counts);
    }
    const IntegerMap<int, int, int> same;
    const auto entropyOf = [&](const Array<Array<int>>& groups) {
        const Ref<MixturePartition> partition = pool->createMixturePartition(groups, same);
        return checkedCast<MixtureLinearPartition>(partition.get())->getEntropy();
    };
    EXPECT_NEAR(entropyOf({{0, 1}, {2}}), 13.9059089, 1e-6);
    EXPECT_NEAR(entropyOf({{}, {2}}), 0.0429653, 1e-6);
    EXPECT_EQ(entropyOf({}), 0);
    EXPECT_THROW(entropyOf({{0}, {3}}), IllegalArgumentException);
    EXPECT_THROW(entropyOf({{4}}), IndexOutOfBoundsException);
}

TEST(MixtureAccuPoolLinear, clustersCounts) {
    Matrix<double> data(3, 2);
    data.block() = {10, 0, 0, 10, 9, 1};
    Matrix<double> centers(2, 2);
    centers.block() = {1, 0, 0, 1};
    Array<unsigned int> assignment;
    EXPECT_NEAR(MixtureAccuPoolLinear::kmeans(data, 0, false, centers, assignment), 4.0265029,
                1e-6);
    EXPECT_EQ(assignment, (Array<unsigned int>{0, 1, 0}));
    EXPECT_EQ(centers.block(), (Array<double>{19, 1, 0, 10}));
    Matrix<double> none(0, 2);
    EXPECT_THROW(MixtureAccuPoolLinear::kmeans(data, 0, false, none, assignment),
                 IllegalArgumentException);

    // The start is random, and some columns have no values in any row.
    Matrix<double> many(60, 6);
    for (int r = 0; r < 60; ++r) many[r][r % 3] = 20;
    for (int round = 0; round < 20; ++round) {
        Matrix<double> clusters(8, 6);
        assignment.removeAllElements();
        const double entropy = MixtureAccuPoolLinear::kmeans(many, 10, true, clusters, assignment);
        ASSERT_LT(entropy, 20 * 60 * std::log(3));
        double sum = 0;
        for (const double x : clusters.block()) sum += x;
        ASSERT_NEAR(sum, 20 * 60, 1e-6);
    }
}

}  // namespace
}  // namespace QEL
