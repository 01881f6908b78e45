#include <gtest/gtest.h>

#include <cmath>

#include "base/StreamBytes.h"
#include "modeler/GaussAccuPoolDiag.h"
#include "modeler/GaussAccuPoolFull.h"
#include "modeler/RandomModels.h"
#include "modeler/StcMap.h"

namespace QEL {
namespace {

using Floats = Vector<float>;
using Doubles = Vector<double>;

/// Makes a transform with these blocks.
Ref<StcMatrix> matrixOf(const Array<Matrix<float>>& blocks) {
    Array<int> sizes;
    for (const auto& block : blocks) sizes.pushBack(block.rows());
    const Ref<StcMatrix> matrix(new StcMatrix(Ref<StcAccu>(new StcAccu(sizes)).get()));
    for (int b = 0; b < blocks.size(); ++b) matrix->getBlocks()[b] = blocks[b];
    return matrix;
}

Matrix<float> square(int n, const Array<float>& values) {
    Matrix<float> m(n, n);
    m.block() = values;
    return m;
}

Ref<StcMatrix> example() { return matrixOf({square(2, {1, 2, 0, 1}), square(1, {3})}); }

Ref<StcMap> mapOf(const Array<Ref<StcMatrix>>& matrices) {
    const Ref<StcMap> map(new StcMap);
    for (int i = 0; i < matrices.size(); ++i) {
        const String name = String::valueOf(i);
        map->put(name, new StcItem(name, matrices[i].get()));
    }
    return map;
}

const StcMatrix& matrixAt(const StcMap& map, int i) { return *map.map().getValue(i)->getMatrix(); }

TEST(StcMatrix, transformsFrames) {
    const Ref<StcMatrix> matrix = example();
    Floats out;
    matrix->apply(out, {1, 1, 1, 9});
    EXPECT_EQ(out, (Floats{3, 1, 3, 0}));
    EXPECT_THROW(matrix->apply(out, {1, 1}), IllegalArgumentException);
    EXPECT_EQ(out, (Floats{3, 1, 3, 0}));

    StcItem item("x", matrix.get());
    Floats back;
    item.inverseTrf({3, 1, 3}, back);
    for (const float x : back) EXPECT_NEAR(x, 1, 1e-6);
    EXPECT_THROW(item.inverseTrf({3, 1}, back), IllegalArgumentException);
    EXPECT_EQ(item.transform({1, 1, 1}, 4), (Floats{3, 1, 3}));
    EXPECT_EQ(item.transform({0, 1, 1}, 4), (Floats{2, 1, 3})) << "another frame";

    matrix->transformWith(matrix.get());
    matrix->apply(out, {1, 1, 1});
    EXPECT_EQ(out, (Floats{5, 1, 9}));
    EXPECT_THROW(matrix->transformWith(matrixOf({square(1, {1})}).get()), IllegalArgumentException);

    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(1, 3));
    pool->add();
    pool->setMean(0, {1, 1, 1});
    matrix->applyTo(pool.get(), 0);
    EXPECT_EQ(pool->getMeanScalar(0, 0), 5);
    const Ref<GaussPoolDiag> wide(new GaussPoolDiag(1, 4));
    wide->add();
    EXPECT_THROW(matrix->applyTo(wide.get(), 0), Exception);
}

/// Returns the statistics of frames that belong to two Gaussians in turn.
std::string gathered(int cacheSize) {
    const Ref<StcMap> map = mapOf({example()});
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(2, 3));
    pool->add(2);
    pool->setIvar(1, {1, 2, 4});
    map->createAccus(pool.get(), cacheSize);
    for (int t = 0; t < 6; ++t) {
        map->accu({1, static_cast<float>(t), 2}, t, 0, t % 2, {t + 1.0});
    }
    map->flushAccus();
    return written([&](ObjectOutputStream* out) { map->saveAccus(out); });
}

TEST(StcMap, gathersTheSameWithASmallCache) {
    EXPECT_EQ(gathered(1), gathered(5));
    StcAccu::registerClassForDeserialization();
    const Ref<StcMap> map = mapOf({example()});
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(2, 3));
    pool->add(2);
    EXPECT_THROW(map->flushAccus(), NoSuchElementException);
    EXPECT_THROW(map->createAccus(pool.get(), 0), IllegalArgumentException);
    map->createAccus(pool.get(), 2);
    const std::string once = gathered(1);
    map->loadAccus(streamOver(once).get());
    const auto saved = [&] {
        return written([&](ObjectOutputStream* out) { map->saveAccus(out); });
    };
    EXPECT_EQ(saved(), once);
    forEachDamage(once, [&](const std::string& damaged) {
        try {
            map->loadAccus(streamOver(damaged).get());
        } catch (const Exception&) {
            EXPECT_EQ(saved(), once);
        }
        map->clearAccus();
        map->loadAccus(streamOver(once).get());
    });
    // After splitting, Gaussians have other numbers.
    map->accu({1, 1, 1}, 0, 0, 1, {1});
    pool->split({1, 0}, 2, 0.4, 0.6, false);
    EXPECT_THROW(map->accu({1, 1, 1}, 0, 0, 1, {1}), Exception);
    EXPECT_THROW(map->flushAccus(), Exception);
}

TEST(StcMap, takesThePosteriorsThatMatter) {
    const Ref<StcMap> map = mapOf({example()});
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(3, 3));
    pool->add(3);
    const auto massOf = [&](const Doubles& gamma) {
        const Ref<StcAccu> accu(new StcAccu(example().get()));
        const Ref<StcCacheAccu> cache(new StcCacheAccu(pool.get(), {accu}, 3));
        cache->accu({1, 1, 1}, gamma, 0, 0, gamma.size() == 2, 0.01);
        cache->flushAll();
        return accu->getMass();
    };
    EXPECT_EQ(massOf({0.5, 0.004, 0.3}), 0.8);
    const double sampled = massOf({0.2, 0.8});
    EXPECT_TRUE(sampled == 0.2 || sampled == 0.8);
}

double logDeterminant(Matrix<double> u) {
    Matrix<double> v;
    Doubles w;
    u.svd(w, v);
    double sum = 0;
    for (const double x : w) sum += std::log(x);
    return sum;
}

Matrix<double> widened(const Matrix<float>& m) {
    Matrix<double> wide(m.rows(), m.cols());
    for (int i = 0; i < m.block().size(); ++i) wide.block()[i] = m.block()[i];
    return wide;
}

// The Gaussians have many dimensions with the same correlations. With the transform, diagonal ones
// fit as well as full ones.
TEST(StcMap, findsSharedCorrelations) {
    constexpr int kDimN = 13;
    constexpr int kGaussN = 6;
    std::mt19937 random(4);
    std::normal_distribution<float> normal;
    Matrix<float> mixing(kDimN, kDimN);
    for (int r = 0; r < kDimN; ++r) {
        for (int c = 0; c < kDimN; ++c) mixing[r][c] = 0.5f * normal(random) + (r == c ? 1 : 0);
    }
    std::vector<std::pair<int, Floats>> frames;
    Floats sigmas[kGaussN];
    for (Floats& row : sigmas) {
        row = Floats(kDimN);
        for (float& sigma : row) sigma = std::exp(0.7f * normal(random));
    }
    for (int t = 0; t < 12000; ++t) {
        Floats source(kDimN);
        for (int d = 0; d < kDimN; ++d) source[d] = normal(random) * sigmas[t % kGaussN][d];
        frames.emplace_back(t % kGaussN, mixing * source);
    }

    // Two items that began with the same matrix get different transforms.
    const Ref<StcMatrix> identity(new StcMatrix(Ref<StcAccu>(new StcAccu({kDimN})).get()));
    const Ref<StcMap> map = mapOf({identity, identity});
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(kGaussN, kDimN));
    pool->add(kGaussN);
    // Returns half the logarithm of the covariance's determinant, on average.
    const auto fit = [&] {
        const Ref<GaussAccuPool> accus = pool->createAccus();
        for (const auto& [g, x] : frames) {
            Floats transformed;
            matrixAt(*map, 0).apply(transformed, x);
            accus->accu(transformed, 0, g, {1});
        }
        pool->mleModel(accus.get(), 0, kGaussN, 0, 0);
        double sum = 0;
        for (int g = 0; g < kGaussN; ++g) {
            for (int d = 0; d < kDimN; ++d) sum -= 0.5 * std::log(2.0 * pool->getIvarScalar(g, d));
        }
        return sum / kGaussN;
    };
    GaussAccuPoolFull full(kGaussN, kDimN);
    full.add(kGaussN);
    for (const auto& [g, x] : frames) full.accu(x, 0, g, {1});
    double expected = 0;
    for (int g = 0; g < kGaussN; ++g) {
        Matrix<double> covariance(kDimN, kDimN);
        for (int r = 0; r < kDimN; ++r) {
            for (int c = 0; c <= r; ++c) {
                covariance[r][c] = covariance[c][r] =
                    (full.accuVar[g][r][c] - full.accuMean[g][r] * full.accuMean[g][c] / 2000) /
                    2000;
            }
        }
        expected += 0.5 * logDeterminant(covariance) / kGaussN;
    }
    double found = fit();
    EXPECT_GT(found, expected + 1);
    // Transform and variances depend on each other, so several rounds are needed.
    for (const double tolerance : {0.3, 0.05}) {
        map->createAccus(pool.get(), 4);
        for (const auto& [g, x] : frames) map->accu(x, INDEXNULL, 0, g, {1});
        map->flushAccus();
        map->mle(Array<int>(kGaussN, 0), 100);
        found = fit();
        EXPECT_NEAR(found, expected, tolerance);
    }
    EXPECT_NEAR(logDeterminant(widened(matrixAt(*map, 0).getBlocks()[0])), 0, 1e-3);
    EXPECT_EQ(matrixAt(*map, 1).getBlocks(), identity->getBlocks()) << "it saw no frame";
    EXPECT_THROW(map->mle(Array<int>(2, 0), 100), Exception);
}

TEST(StcAccu, leavesOpenWhatNoFrameTells) {
    const Ref<StcAccu> accu(new StcAccu(Array<int>{2}));
    const Matrix<float> identity = square(2, {1, 0, 0, 1});
    EXPECT_EQ(accu->estimate(50, 0)->getBlocks()[0], identity);
    Matrix<double> scatter(2, 2);
    scatter[0][0] = scatter[1][1] = 2;
    accu->add(0, scatter, {1, 1});
    accu->addMass(4);
    EXPECT_EQ(accu->estimate(50, 5)->getBlocks()[0], identity);
    const String statistics = accu->toString();
    const Matrix<float> block = accu->estimate(50, 4)->getBlocks()[0];
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(block.block()[i], identity.block()[i], 1e-6);
    EXPECT_EQ(accu->toString(), statistics) << "it can be estimated again";
}

TEST(StcAccu, leavesConstantDimensionsAlone) {
    const Ref<StcAccu> accu(new StcAccu(Array<int>{3}));
    Matrix<double> scatter(3, 3);
    scatter[0][0] = scatter[2][2] = 2;
    scatter[0][2] = 1;
    accu->add(0, scatter, {1, 1e9f, 3});
    accu->addMass(4);
    const Matrix<float> block = accu->estimate(50, 1)->getBlocks()[0];
    for (int d = 0; d < 3; ++d) {
        EXPECT_NEAR(block[1][d], d == 1, 1e-6);
        EXPECT_NEAR(block[d][1], d == 1, 1e-6);
    }
    EXPECT_NEAR(block[0][0] * block[2][2] - block[0][2] * block[2][0], 1, 1e-5);
}

TEST(StcMap, storesTransforms) {
    StcMap::registerClassForDeserialization();
    StcItem::registerClassForDeserialization();
    StcMatrix::registerClassForDeserialization();
    const Ref<StcMatrix> shared = example();
    const Ref<StcMap> map = mapOf({shared, shared, matrixOf({square(1, {7})})});
    const auto bytesOf = [](const StcMap& m) {
        return written([&](ObjectOutputStream* out) { m.write(out); });
    };
    const std::string bytes = bytesOf(*map);
    const Ref<StcMap> read = StcMap::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(bytesOf(*read), bytes);
    EXPECT_EQ(&matrixAt(*read, 0), &matrixAt(*read, 1));
    EXPECT_EQ(written([&](ObjectOutputStream* out) { shared->write(out); }),
              streamBytes(2, 2, 1, 2, 2, 4, 1.0f, 2.0f, 0.0f, 1.0f, 1, 1, 1, 3.0f));
    EXPECT_STREQ(StcIterator(read.get(), 2).toString().utf8(), "2\n        7.00000  \n\n");
    EXPECT_STREQ(StcIterator(read.get(), 3).toString().utf8(), "(null)");
    forEachDamage(bytes, [](const std::string& damaged) {
        const Ref<StcMap> other = StcMap::readAndConstruct(streamOver(damaged).get());
        for (int i = 0; i < other->getSize(); ++i) {
            other->map().getValue(i)->transform(Floats(3), 0);
        }
    });
}

}  // namespace
}  // namespace QEL
