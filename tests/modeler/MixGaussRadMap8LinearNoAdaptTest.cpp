/*
 * Checks integer costs of Gaussian mixtures against values worked out by hand. smallModel supplies
 * the parameters, a map is built from them, and costs scores one fixed frame, so 42 and 771 can be
 * expected again after writing and reading, and 771 in a subset. Further tests install a Gaussian
 * selector, rewrite the name table at the end of the stored bytes, send a map without names
 * through FastMatch, and change single parameters that the constructor has to refuse.
 */
#include <gtest/gtest.h>

#include "base/IndexSetSerializer.h"
#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/FastMatch.h"
#include "modeler/MixGaussRadMap8LinearNoAdapt.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

/// A model for values from 0 to 255 in 5 dimensions, of which the last one isn't used. The mixtures
/// have one Gaussian, two, a disabled one, and none.
MixGaussRadMap8Linear smallModel() {
    MixGaussRadMap8Linear model;
    const float means[4][5] = {{10, 10, 10, 10, 0}, {20, 20, 20, 20, 0}, {0, 255, 0, 0, 0}, {}};
    Matrix<float> matrix(4, 5);
    for (int g = 0; g < 4; ++g) std::copy_n(means[g], 5, matrix[g]);
    model.gaussians = GaussEuclidArray8Linear(matrix, 0.0f);
    // A pair holds the factor for the squared distance and then the weight, which is shifted left
    // by weightShift: {1, 3} adds 3 * 16 = 48 to the plain distance.
    model.weightAndIvar = {{1, 3}, {2, 1}, {1, 0}, {0, 0}};
    model.featureScale = {1, 1, 1, 2};
    model.weightShift = 4;
    model.scoreOffset = -7;
    // An entry gives the name, the first Gaussian and the count. The ranges follow one another
    // without gaps, and the empty mixture starts at 4, just past the last Gaussian.
    model.mixtures = {{"a", 0, 1}, {"b", 1, 2}, {"off", 3, 1}, {"none", 4, 0}};
    return model;
}

// Only the 11 differs from the first mean, by 1: the 5 is doubled to 10 by its feature scale, and
// the 99 falls in the unused dimension.
std::vector<ModelScore> costs(MixGaussRadMap8LinearNoAdapt& map) {
    return scoresOf(map, frameOf({10, 11, 10, 5, 99}).get());
}

TEST(MixGaussRadMap8LinearNoAdapt, costsTheNearestGaussian) {
    const Ref<MixGaussRadMap8LinearNoAdapt> map(new MixGaussRadMap8LinearNoAdapt(smallModel()));
    // The costs are 3 * 16 + 1 - 7 and 1 * 16 + 2 * (100 + 81 + 100 + 100) - 7.
    const std::vector<ModelScore> expected = {ModelScore(42), ModelScore(771), WORSTSCORE,
                                              WORSTSCORE};
    // Mixture b takes its first Gaussian, since the other one is at a squared distance of 244 *
    // 244 + 300 = 59836.
    EXPECT_EQ(costs(*map), expected);
    EXPECT_EQ(map->indexOf("b"), 1);
    EXPECT_THROW(scoresOf(*map, frameOf({1, 2, 3}).get()), IllegalArgumentException);
    EXPECT_THROW(map->copy(), Exception);
    EXPECT_THROW(map->modelAccu(nullptr, 0, 0, ModelScore(1)), Exception);

    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    EXPECT_EQ(costs(*MixGaussRadMap8LinearNoAdapt::readAndConstruct(streamOver(bytes).get())),
              expected);
    // Scoring follows reading, so that damage which the reader accepts is tried out too.
    forEachDamage(bytes, [](const std::string& damaged) {
        costs(*MixGaussRadMap8LinearNoAdapt::readAndConstruct(streamOver(damaged).get()));
    });

    // The subset follows the order of the list: "off" moves from 2 to 0, and "b" comes to stand at
    // 1.
    const Ref<MixGaussRadMap8LinearNoAdapt> part = map->cloneSubset({2, 1});
    EXPECT_EQ(costs(*part), (std::vector{WORSTSCORE, ModelScore(771)}));
    EXPECT_EQ(part->nameOf(1), "b");
    part->eraseNames();
    EXPECT_THROW(part->nameOf(1), Exception);
    EXPECT_THROW(map->cloneSubset({4}), IndexOutOfBoundsException);
}

TEST(MixGaussRadMap8LinearNoAdapt, scoresSelectedGaussians) {
    const Ref<MixGaussRadMap8LinearNoAdapt> map(new MixGaussRadMap8LinearNoAdapt(smallModel()));
    EXPECT_THROW(map->setGaussSelector(Ref<BbiTree>(new BbiTree(5, 0, 0.5)).get()),
                 IllegalArgumentException);
    // Selects the second and the last Gaussian. It is only used when at least five Gaussians are to
    // be scored.
    const std::string bytes = streamBytes(4, 0, 0.5, 1, 0xA);
    map->setGaussSelector(BbiTree::readAndConstruct(streamOver(bytes).get()).get());
    const Ref<FeatureFrame> frame = frameOf({10, 11, 10, 5, 99});
    // These mixtures have 1 + 2 + 1 + 0 + 1 Gaussians. The repeated first one brings the total to
    // the five that the selector needs.
    const int models[] = {0, 1, 2, 3, 0};
    ModelScore scores[5];
    map->modelScore(frame.get(), 0, models, scores, 5);
    // The first Gaussian isn't selected, so its mixture gets 100 in place of 42, while b still
    // finds its nearest Gaussian among the selected ones.
    EXPECT_EQ(scores[0], ModelScore(100));
    EXPECT_EQ(scores[1], ModelScore(771));
    EXPECT_EQ(scores[2], WORSTSCORE);
    EXPECT_EQ(costs(*map)[0], ModelScore(42));
    map->scoreTopOne(frame.get(), 0, models, scores, 5);
    EXPECT_EQ(scores[0], ModelScore(42));
    map->scoreGaussSelectTopOne(frame.get(), 0, models, scores, 5);
    EXPECT_EQ(scores[0], ModelScore(100));
}

TEST(MixGaussRadMap8LinearNoAdapt, readsErasedNames) {
    const Ref<MixGaussRadMap8LinearNoAdapt> map(new MixGaussRadMap8LinearNoAdapt(smallModel()));
    std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    IndexSet<int, String> names;
    for (int i = 0; i < 4; ++i) names.put(map->nameOf(i));
    const auto stored = [&] {
        return written([&](ObjectOutputStream* out) {
            detail::IndexSetSerializer<int, String>::write(out, names);
        });
    };
    bytes.resize(bytes.size() - stored().size());  // Removes the names, which come last.
    // This has to wait until the bytes are cut, because the cut uses the size of the complete
    // table. The other names keep their numbers, which leaves a hole at 1.
    names.remove("b");
    const Ref<MixGaussRadMap8LinearNoAdapt> read =
        MixGaussRadMap8LinearNoAdapt::readAndConstruct(streamOver(bytes + stored()).get());
    EXPECT_EQ(costs(*read), costs(*map));
    EXPECT_EQ(read->indexOf("b"), INDEXNULL);
    EXPECT_EQ(read->nameOf(2), "off");
    EXPECT_THROW(read->nameOf(1), IndexOutOfBoundsException);

    names.put("c");
    names.put("d");
    const auto isRefused = [&] {
        const Ref<ObjectInputStream> in = streamOver(bytes + stored());
        EXPECT_THROW(MixGaussRadMap8LinearNoAdapt::readAndConstruct(in.get()), IOException);
    };
    isRefused();
    names.remove("c");
    SCOPED_TRACE("As many names as mixtures, but one has a higher number.");
    isRefused();
}

TEST(FastMatch, isReadWithModelsWithoutNames) {
    MixGaussRadMap8LinearNoAdapt::registerClassForDeserialization();
    const Ref<MixGaussRadMap8LinearNoAdapt> map(new MixGaussRadMap8LinearNoAdapt(smallModel()));
    const Ref<FastMatch> match(new FastMatch(map.get(), map.get()));
    match->map("a", "a");
    match->map("b", "b");
    // The names are needed for connecting the mixtures above, but the stored match has to work by
    // number alone.
    map->eraseNames();
    const std::string bytes = written([&](ObjectOutputStream* out) { match->write(out); });
    const Ref<FastMatch> read = FastMatch::readAndConstruct(streamOver(bytes).get());
    read->process(frameOf({10, 11, 10, 5, 99}).get(), 0);
    EXPECT_EQ(read->costOf(1), ModelScore(771 - 42));
}

TEST(MixGaussRadMap8LinearNoAdapt, refusesModelsThatDoNotFit) {
    // A change is made to a fresh valid model, so a refusal comes from that change alone.
    const auto isRefused = [](auto change) {
        MixGaussRadMap8Linear model = smallModel();
        change(model);
        EXPECT_THROW(MixGaussRadMap8LinearNoAdapt{model}, Exception);
    };
    // Mixture b would cover Gaussians 2 and 3, which leaves 1 without a mixture and overlaps the
    // range of "off".
    isRefused([](auto& model) { model.mixtures[1].firstGauss = 2; });
    // This range would reach Gaussian 4, while the last one is 3.
    isRefused([](auto& model) { model.mixtures[3].gaussCount = 1; });
    isRefused([](auto& model) { model.mixtures[0].gaussCount = 0; });
    isRefused([](auto& model) { model.weightShift = 24; });
    isRefused([](auto& model) { model.weightAndIvar.pushBack({1, 1}); });
}

}  // namespace
}  // namespace QEL
