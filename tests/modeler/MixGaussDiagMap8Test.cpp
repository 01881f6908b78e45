#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "base/LogCapture.h"
#include "base/Random.h"
#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/GaussPoolDiag.h"
#include "modeler/MixGaussDiagMap8.h"
#include "modeler/NearestEntry.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

/// The stored form of 16 mixtures with two Gaussians at (1, 2) and (2, 4). Only the second Gaussian
/// is selected.
std::string storedMap(bool topAll) {
    return written([&](ObjectOutputStream* out) {
        const auto writeCodes = [&](std::initializer_list<int> codes) {
            for (const int n : {2, 2, 4}) out->write(n);
            for (const int code : codes) out->write(static_cast<unsigned char>(code));
        };
        out->write(123457);
        out->write(false);
        out->write(2);
        out->write(topAll);
        write(out, Vector<float>{5.0f, 5.0f});
        writeCodes({0, 1, 1, 2});
        writeCodes({0, 0, 0, 0});
        write(out, Vector<float>{1.0f, 2.0f, 4.0f});
        write(out, Vector<float>{0.5f});
        out->write(100.0f);
        out->write(16);
        for (int m = 0; m < 16; ++m) {
            out->write(String::valueOf(m));
            out->write(0);
            out->write(m == 0 ? 0 : 2);
        }
        const std::string tree = streamBytes(2, 0, 0.5, 1, 2);
        out->writeReference(BbiTree::readAndConstruct(streamOver(tree).get()));
    });
}

Ref<MixGaussDiagMap8> read(const std::string& bytes) {
    BbiTree::registerClassForDeserialization();
    return MixGaussDiagMap8::readAndConstruct(streamOver(bytes).get());
}

std::string bytesOf(const MixGaussDiagMap8& map) {
    return written([&](ObjectOutputStream* out) { map.write(out); });
}

TEST(MixGaussDiagMap8, selectsForManyMixturesOnly) {
    const Ref<MixGaussDiagMap8> map = read(storedMap(false));
    EXPECT_EQ(bytesOf(*map), storedMap(false));
    const Ref<FeatureFrame> frame = frameOf({1, 2});
    const std::vector<ModelScore> costs = scoresOf(*map, frame.get());
    EXPECT_EQ(costs[0], ModelScore(100));
    EXPECT_EQ(costs[15], ModelScore(7.5));
    int models[16];
    std::iota(models, models + 16, 0);
    ModelScore variant[16];
    map->scoreTopOne(frame.get(), 0, models, variant, 16);
    EXPECT_EQ(variant[15], ModelScore(5));
    map->scoreGaussSelectTopOne(frame.get(), 0, models, variant, 16);
    EXPECT_EQ(variant[15], ModelScore(7.5));
    map->scoreTopAll(frame.get(), 0, models, variant, 16);
    EXPECT_NEAR(variant[15].toFloat(), 5 - std::log(1 + std::exp(-2.5f)), 0.01f);
    map->scoreGaussSelectTopAll(frame.get(), 0, models, variant, 16);
    EXPECT_EQ(variant[15], ModelScore(7.5));

    const int model = 15;
    ModelScore cost;
    map->modelScore(frame.get(), 0, &model, &cost, 1);
    EXPECT_EQ(cost, ModelScore(5));
    map->setSpeedVsAccuracy(true, 0);
    map->modelScore(frame.get(), 0, &model, &cost, 1);
    EXPECT_EQ(cost, ModelScore(7.5));
    map->detachGaussSelector();
    map->modelScore(frame.get(), 0, &model, &cost, 1);
    EXPECT_NEAR(cost.toFloat(), 5 - std::log(1 + std::exp(-2.5f)), 0.01f);
    EXPECT_THROW(map->copy(), Exception);
}

TEST(MixGaussDiagMap8, takesTheNearestCode) {
    const Ref<MixGaussDiagMap8> map = read(storedMap(false));
    map->setMean(0, {1.5f, 3.5f});
    EXPECT_EQ(map->getMeanScalar(0, 0), 1.0f);
    EXPECT_EQ(map->getMeanScalar(0, 1), 4.0f);
    map->setMean(0, {NAN, 3.5f});
    EXPECT_EQ(map->getMeanScalar(0, 0), 1.0f);
    EXPECT_THROW(map->setMean(0, {1.5f}), IllegalArgumentException);
    forEachDamage(storedMap(false), [](const std::string& damaged) {
        const Ref<MixGaussDiagMap8> damagedMap = read(damaged);
        scoresOf(*damagedMap, frameOf({1, 2}).get());
        bytesOf(*damagedMap);
    });
}

/// Goes once over the values of one table. Returns the mean squared distance and the warnings.
std::pair<double, std::string> plainPass(std::vector<float>& table, const std::string& name,
                                         const std::vector<float>& values) {
    std::vector<double> sums(table.size());
    std::vector<int> counts(table.size());
    double error = 0.0;
    for (const float x : values) {
        std::size_t nearest = 0;
        const auto squareOf = [&](std::size_t i) { return (x - table[i]) * (x - table[i]); };
        for (std::size_t i = 1; i < table.size(); ++i) {
            if (squareOf(i) < squareOf(nearest)) nearest = i;
        }
        sums[nearest] += static_cast<double>(x);
        ++counts[nearest];
        error += static_cast<double>(squareOf(nearest));
    }
    std::string warnings;
    for (std::size_t i = 0; i < table.size(); ++i) {
        if (counts[i] > 0) {
            table[i] = static_cast<float>(sums[i] / counts[i]);
        } else {
            warnings += "WARNING: zero count for " + name + " entry " + std::to_string(i);
        }
    }
    return {error / static_cast<double>(values.size()), warnings};
}

TEST(MixGaussDiagMap8, clustersItsTables) {
    // The means have only two different values, so one of the three entries gets none.
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(5, 2));
    pool->add(5);
    std::vector<float> means;
    std::vector<float> ivars;
    for (int g = 0; g < 5; ++g) {
        pool->setMean(g, {static_cast<float>(g % 2), 1.0f});
        pool->setIvar(g, {1.0f + static_cast<float>(g), 9.0f});
        for (unsigned int d = 0; d < 2; ++d) {
            means.push_back(pool->getMeanScalar(g, d));
            ivars.push_back(pool->getIvarScalar(g, d));
        }
    }
    std::vector<float> meanTable(3);
    std::vector<float> ivarTable(1);
    Random random(0.0);
    const auto start = [&](std::vector<float>& table, const std::vector<float>& values) {
        for (float& entry : table) {
            const auto g = static_cast<std::size_t>(random.uniform(0.0, 4.0));
            const auto d = static_cast<std::size_t>(random.uniform(0.0, 1.0));
            entry = values[2 * g + d] + static_cast<float>(random.uniform(-1e-05, 1e-05));
        }
    };
    start(meanTable, means);
    start(ivarTable, ivars);
    std::string log;
    for (int pass = 1; pass <= MixGaussDiagMap8::iterN_; ++pass) {
        const auto [meanError, meanWarnings] = plainPass(meanTable, "meanCB", means);
        const auto [ivarError, ivarWarnings] = plainPass(ivarTable, "ivarCB", ivars);
        log += "    Iteration " + std::to_string(pass) +
               " meanMSE=" + String::valueOf(meanError).utf8() +
               " ivarMSE=" + String::valueOf(ivarError).utf8() + "\n" + meanWarnings + ivarWarnings;
    }
    EXPECT_NE(log.find("WARNING"), log.npos);

    const Ref<MixGaussDiagMap8> map = read(storedMap(false));
    const LogCapture capture;
    map->clusterCodebooks(pool.get());
    EXPECT_EQ(capture.text(), log);
    // The codes are 0 and 1, and 1 and 2.
    EXPECT_EQ(map->getMeanScalar(0, 0), meanTable[0]);
    EXPECT_EQ(map->getMeanScalar(0, 1), meanTable[1]);
    EXPECT_EQ(map->getMeanScalar(1, 1), meanTable[2]);
    EXPECT_EQ(map->getInvCovScalar(0, 0), ivarTable[0]);
}

TEST(NearestEntry, findsWhatAPlainSearchFinds) {
    std::mt19937 random(6);
    for (int round = 0; round < 300; ++round) {
        // Some tables have few different values, others have such large ones that their differences
        // are rounded to the same number.
        const float scale = round % 3 ? 1.0f : 1e-8f;
        const float offset = round % 2 ? 0.0f : 3.0f;
        const auto draw = [&] { return offset + scale * static_cast<float>(random() % 40); };
        Vector<float> table(random() % 20);
        for (float& x : table) x = draw();
        if (table.size() > 3) table[2] = round % 5 ? 1e30f : NAN;
        const NearestEntry nearest(table);
        for (int i = 0; i < 50; ++i) {
            const float x = i == 0 ? NAN : i == 1 ? 1e9f : draw() + scale / 2;
            float best = 1e10f;
            int index = 0;
            for (int k = 0; k < table.size(); ++k) {
                const float square = (x - table[k]) * (x - table[k]);
                if (!(square < best)) continue;
                best = square;
                index = k;
            }
            const NearestEntry::Found found = nearest.find(x);
            ASSERT_EQ(found.index, index) << x;
            ASSERT_EQ(found.square, best) << x;
        }
    }
}

}  // namespace
}  // namespace QEL
