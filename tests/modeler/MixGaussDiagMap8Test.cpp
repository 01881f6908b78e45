#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/MixGaussDiagMap8.h"
#include "modeler/NearestEntry.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

/// Two Gaussians at (1, 2) and (2, 4), of which only the second one is selected, in 16 mixtures.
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

TEST(NearestEntry, findsWhatAPlainSearchFinds) {
    std::mt19937 random(6);
    for (int round = 0; round < 300; ++round) {
        // Few different values, and large ones, whose differences round to the same.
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
