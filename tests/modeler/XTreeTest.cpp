#include <gtest/gtest.h>

#include "base/StreamBytes.h"
#include "modeler/RandomModels.h"
#include "modeler/XTree.h"

namespace QEL {
namespace {

constexpr float kWide = 1e6f;

std::vector<int> selected(const XTree8Linear& tree, const Vector<float>& x) {
    return activeOf(*tree.score(x), tree.getModelGaussN());
}

std::string bytesOf(const XTree8Linear& tree) {
    return written([&](ObjectOutputStream* out) { tree.write(out); });
}

/// The stored form of a tree with the depth 2 over one dimension from 0 to 255. The leaves are at
/// 0, 10, 20 and 30.
std::string smallTree(int version, int gaussN, const std::vector<int>& codes,
                      const std::vector<int>& starts, const std::vector<int>& sizes) {
    return written([&](ObjectOutputStream* out) {
        const auto writeAll = [&](const std::vector<int>& numbers) {
            out->write(static_cast<int>(numbers.size()));
            for (const int n : numbers) out->write(n);
        };
        if (version > 0) out->write(version);
        out->write(gaussN);
        out->write(2);
        out->write(1);
        writeAll({0, 0, 0, 0, 0, 0, 0, 0});
        for (const int n : {0, 1, 8, 8, 6}) out->write(n);
        for (const int mean : {0, 0, 5, 25, 0, 10, 20, 30}) {
            out->write(static_cast<unsigned char>(mean));
            out->write(static_cast<unsigned char>(1));
        }
        for (const float x : {0.0f, 255.0f, 63.0f}) out->write(x);
        out->write(static_cast<int>(codes.size()));
        out->write(static_cast<int>(codes.size()));
        for (const int code : codes) out->write(static_cast<unsigned short>(code));
        writeAll(starts);
        writeAll(sizes);
        if (version >= 1) out->write(1);
        if (version >= 3) out->write(9.0f);
    });
}

TEST(XTree, goesDownWithTheBestNodes) {
    const std::string bytes =
        smallTree(3, 50000, {1, 2, 0, 7232 | 0x8000, 1, 9}, {0, 1, 2, 5}, {1, 1, 2, 1});
    const Ref<XTree8Linear> tree = XTree8Linear::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(bytesOf(*tree), bytes);
    // A distance of 1 costs 1, and the beam is 9.
    EXPECT_EQ(selected(*tree, {0.0f}), (std::vector{1}));
    EXPECT_EQ(selected(*tree, {15.0f}), (std::vector{0, 2, 40000}));
    EXPECT_EQ(selected(*tree, {21.0f}), (std::vector{0, 40000}));
    EXPECT_EQ(selected(*tree, {26.0f}), (std::vector{9}));
    tree->setBeamWidth(kWide);
    EXPECT_EQ(selected(*tree, {0.0f}), (std::vector{0, 1, 2, 9, 40000}));
    tree->setBeamWidth(1);
    tree->setStartDepth(2);
    EXPECT_EQ(selected(*tree, {15.0f}), (std::vector{0, 2, 40000}));
    EXPECT_THROW(tree->setBeamWidth(0), IllegalArgumentException);
    EXPECT_THROW(tree->setStartDepth(3), IllegalArgumentException);
    EXPECT_THROW(tree->score({}), IllegalArgumentException);
    EXPECT_EQ(tree->toString(), "<XTreeTemplate depth=\"2\" dimN=\"1\" gaussN=\"50000\"/>");
    EXPECT_FALSE(tree->wouldSelectionSaveTime(12));
    EXPECT_TRUE(tree->wouldSelectionSaveTime(13));
}

// A node right at the threshold still counts as near, so it matters where adding up ends.
TEST(XTree, addsTheLastTwoDimensionsTogether) {
    const std::string bytes = written([](ObjectOutputStream* out) {
        for (const int n : {0, 3, 1, 8, 6}) out->write(n);
        for (const int code : {0, 1, 0, 1, 0, 1}) out->write(static_cast<unsigned char>(code));
        for (const float x : {0.0f, 255.0f, 63.0f}) out->write(x);
    });
    const GaussDiagArray8Linear gaussians(streamOver(bytes).get());
    const unsigned char frame[] = {3, 4, 5};
    EXPECT_EQ(gaussians.distance(frame, 0, 0, 9), 25);
    EXPECT_EQ(gaussians.distance(frame, 0, 0, 26), 50);
}

TEST(XTree, readsOldLeaves) {
    // A code above 65500 is no Gaussian: it moves the following ones on by 65500. Numbers behind
    // the last Gaussian are ignored.
    for (const int version : {0, 1}) {
        const std::string old =
            smallTree(version, 66000, {40000, 0, 65501, 7, 1000, 5}, {0, 2, 5, 5}, {2, 3, 0, 1});
        const Ref<XTree8Linear> tree = XTree8Linear::readAndConstruct(streamOver(old).get());
        tree->setBeamWidth(kWide);
        EXPECT_EQ(selected(*tree, {0.0f}), (std::vector{0, 5, 40000, 65507}));
        tree->setBeamWidth(9);
        EXPECT_EQ(bytesOf(*tree),
                  smallTree(3, 66000, {0, 7232 | 0x8000, 1, (65507 - 32768) | 0x8000, 1, 5},
                            {0, 3, 5, 5}, {2, 1, 0, 1}));
    }
}

TEST(XTree, refusesDamagedStreams) {
    const struct {
        const char* what;
        std::string bytes;
    } cases[] = {
        {"unknown version", smallTree(4, 20, {1}, {0, 0, 0, 0}, {1, 0, 0, 0})},
        {"Gaussian beyond the model", smallTree(3, 20, {20}, {0, 0, 0, 0}, {1, 0, 0, 0})},
        {"half of a long code", smallTree(3, 50000, {0x8001}, {0, 0, 0, 0}, {1, 0, 0, 0})},
        {"leaf beyond the codes", smallTree(3, 20, {1}, {0, 1, 0, 0}, {0, 1, 0, 0})},
        {"leaves missing", smallTree(3, 20, {1}, {0, 0}, {1, 0})},
    };
    for (const auto& c : cases) {
        EXPECT_THROW(XTree8Linear::readAndConstruct(streamOver(c.bytes).get()), Exception)
            << c.what;
    }
    forEachDamage(smallTree(3, 50000, {1, 2, 0, 40000, 1, 9}, {0, 1, 2, 5}, {1, 1, 2, 1}),
                  [](const std::string& damaged) {
                      const Ref<XTree8Linear> tree =
                          XTree8Linear::readAndConstruct(streamOver(damaged).get());
                      tree->score({15.0f});
                      bytesOf(*tree);
                  });
}

TEST(XTree, isBuiltOverAModel) {
    const Ref<MixGaussDiagMap32> map = randomMap(64, 8, 5);
    const Ref<XTree8Linear> tree(new XTree8Linear(map.get(), 5, 4, nullptr));
    tree->setBeamWidth(kWide);
    EXPECT_EQ(selected(*tree, {0, 0, 0, 0}).size(), 512u);

    // The nearest Gaussian must almost always be among the few that are selected.
    tree->setBeamWidth(1);
    int hitN = 0;
    std::size_t selectedN = 0;
    for (int g = 0; g < 512; ++g) {
        Vector<float> mean;
        map->getMean(g, mean);
        const std::vector<int> active = selected(*tree, mean);
        hitN += std::count(active.begin(), active.end(), g) > 0;
        selectedN += active.size();
    }
    EXPECT_GT(hitN, 480);
    EXPECT_LT(selectedN, 512u * 150u);

    map->attachGaussSelector(tree.get());
    const Ref<GaussSelector> clone = tree->cloneForDifferentModeler(map.get(), nullptr);
    EXPECT_EQ(bytesOf(*checkedCast<XTree8Linear>(clone.get())), bytesOf(*tree));
    EXPECT_THROW(XTree8Linear(map.get(), 10, 4, nullptr), Exception);
    EXPECT_THROW(XTree8Linear(map.get(), 40, 4, nullptr), Exception);
    EXPECT_THROW(XTree8Linear(map.get(), 1, 4, nullptr), IllegalArgumentException);
    EXPECT_THROW(XTree8Linear(map.get(), 5, 6, nullptr), IllegalArgumentException);
}

TEST(XTree, halvesWhatItCanNotSplit) {
    std::vector<build::GaussMixture> mixtures = {{"m", std::vector<build::Gauss>(9)}};
    for (build::Gauss& gauss : mixtures[0].gauss) gauss = {{1.0f}, {1.0f}, 0.0f};
    mixtures[0].gauss[3].precision[0] = 0;  // This Gaussian fits everywhere, so no leaf has it.
    const Ref<MixGaussDiagMap32> map = build::makeModels(mixtures, false);
    const Ref<XTree8Linear> tree(new XTree8Linear(map.get(), 2, 1, nullptr));
    const std::string bytes = bytesOf(*tree);
    const std::string leaves =
        streamBytes(8, 8) + fromHex("0000 0001 0002 0002 0005 0001 0007 0001");
    EXPECT_NE(bytes.find(leaves), std::string::npos);
}

}  // namespace
}  // namespace QEL
