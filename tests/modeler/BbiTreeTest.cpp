#include <gtest/gtest.h>

#include "base/StreamBytes.h"
#include "modeler/BbiTree.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

std::vector<int> selected(const BbiTree& tree, const Vector<float>& x) {
    return activeOf(*tree.score(x), tree.getModelGaussN());
}

/// Makes Gaussians in one dimension. With a threshold of 1 / e, their boxes reach from mean - 1 to
/// mean + 1.
Ref<MixGaussDiagMap32> mapAt(const std::vector<float>& means) {
    std::vector<build::GaussMixture> mixtures = {{"m", {}}};
    for (const float mean : means) mixtures[0].gauss.push_back({{mean}, {1.0f}, 0.0f});
    return build::makeModels(mixtures, false);
}

const double kThreshold = std::exp(-1.0);

TEST(BbiTree, keepsTheGaussiansWhoseBoxesReachIn) {
    const Ref<MixGaussDiagMap32> map = mapAt({0, 10, 5, 20, 30});
    const Ref<BbiTree> tree(new BbiTree(map.get(), 1, kThreshold, nullptr));
    // The split is at the fifth edge, which is the lower one of the Gaussian at 10, so it cuts this
    // Gaussian.
    EXPECT_EQ(tree->getNodeDesc(1), "SplitDimX: 0 SplitPos: 10.000000");
    EXPECT_EQ(selected(*tree, {9.9f}), (std::vector{0, 1, 2}));
    EXPECT_EQ(selected(*tree, {10.0f}), (std::vector{1, 3, 4}));
    EXPECT_THROW(tree->getNodeDesc(2), IllegalArgumentException);
    EXPECT_THROW(tree->score({}), IllegalArgumentException);
    EXPECT_THROW(BbiTree(map.get(), 1, 1.0, nullptr), IllegalArgumentException);
    EXPECT_THROW(BbiTree(map.get(), -1, 0.5, nullptr), IllegalArgumentException);
    EXPECT_EQ(selected(*Ref<BbiTree>(new BbiTree(map.get(), 0, 0.5, nullptr)), {0}).size(), 5u);
}

TEST(BbiTree, passesNodesWithoutSplit) {
    const Ref<MixGaussDiagMap32> map = mapAt({0, 0.1f, 0.2f});
    const Ref<BbiTree> tree(new BbiTree(map.get(), 3, kThreshold, nullptr));
    EXPECT_EQ(tree->getNodeDesc(1), "SplitDimX: -1 SplitPos: 0.000000");
    for (const float x : {-5.0f, 0.1f, 5.0f}) EXPECT_EQ(selected(*tree, {x}).size(), 3u);
}

TEST(BbiTree, mayHaveEmptyLeaves) {
    const Ref<MixGaussDiagMap32> map = randomMap(20, 2, 1);
    map->backoffScore = ModelScore(7);
    const std::string bytes = written(
        [](ObjectOutputStream* out) { Ref<BbiTree>(new BbiTree(40, 1, kThreshold))->write(out); });
    EXPECT_EQ(bytes, streamBytes(40, 1, kThreshold, -1, 0.0f, 0, 0));
    map->attachGaussSelector(BbiTree::readAndConstruct(streamOver(bytes).get()).get());
    EXPECT_EQ(scoresOf(*map, frameOf({0}).get()), std::vector(20, ModelScore(7)));
}

TEST(BbiTree, findsWhatIsNear) {
    const Ref<MixGaussDiagMap32> map = randomMap(40, 5, 6);
    const Ref<BbiTree> tree(new BbiTree(map.get(), 6, 0.5, nullptr));
    std::size_t selectedN = 0;
    for (int g = 0; g < 200; ++g) {
        Vector<float> mean;
        map->getMean(g, mean);
        const std::vector<int> active = selected(*tree, mean);
        EXPECT_EQ(std::count(active.begin(), active.end(), g), 1) << g;
        selectedN += active.size();
    }
    EXPECT_LT(selectedN, 200u * 150u);
    map->attachGaussSelector(tree.get());

    const auto bytesOf = [](const BbiTree& t) {
        return written([&](ObjectOutputStream* out) { t.write(out); });
    };
    const std::string bytes = bytesOf(*tree);
    EXPECT_EQ(bytes.size(), 4u + 4 + 8 + 63 * 8 + 64 * (4 + 7 * 4));
    EXPECT_EQ(bytesOf(*BbiTree::readAndConstruct(streamOver(bytes).get())), bytes);
    const Ref<GaussSelector> clone = tree->cloneForDifferentModeler(map.get(), nullptr);
    EXPECT_EQ(bytesOf(*checkedCast<BbiTree>(clone.get())), bytes);
}

TEST(BbiTree, refusesDamagedStreams) {
    const Ref<BbiTree> tree(new BbiTree(mapAt({0, 10, 5, 20, 30}).get(), 2, 0.5, nullptr));
    forEachDamage(written([&](ObjectOutputStream* out) { tree->write(out); }),
                  [](const std::string& damaged) {
                      const Ref<BbiTree> read =
                          BbiTree::readAndConstruct(streamOver(damaged).get());
                      activeOf(*read->score({7}), read->getModelGaussN());
                      written([&](ObjectOutputStream* out) { read->write(out); });
                  });
    const std::string huge = written([](ObjectOutputStream* out) {
        out->write(8);
        out->write(30);
        out->write(0.5);
    });
    EXPECT_THROW(BbiTree::readAndConstruct(streamOver(huge).get()), IOException);
}

}  // namespace
}  // namespace QEL
