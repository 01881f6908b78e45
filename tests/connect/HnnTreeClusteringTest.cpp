#include <gmock/gmock.h>

#include <set>

#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/Random.h"
#include "connect/HnnTree.h"

namespace QEL {
namespace {

/// Makes a tree of n leaves with accumulators.
Ref<HnnTree> leaves(int n) {
    const Ref<HnnTree> tree =
        HnnTree::construct(2, Ref<HnnPredictorMap>(new HnnPredictorMap).get());
    for (int i = 0; i < n; ++i) {
        HnnLeaf::newInstance("l" + String::valueOf(i), INDEXNULL, tree.get());
    }
    tree->createAccus();
    return tree;
}

void see(HnnTree* tree, int leaf, double x, double y) {
    const Ref<FeatureFrame> frame(new FeatureFrame(2));
    frame->values()[0] = Fixed16(x).raw();
    frame->values()[1] = Fixed16(y).raw();
    tree->accu(frame.get(), 0, leaf, 1.0);
}

/// Returns the names of all leaves below an item. Fails when a leaf is there twice.
std::set<std::string> namesBelow(HnnTree* tree, int x) {
    std::set<std::string> names;
    auto* node = dynamicCast<HnnNode>(tree->getItem(x));
    if (!node) return {tree->nameOf(x).utf8()};
    for (const int child : node->childA) {
        for (const std::string& name : namesBelow(tree, child)) {
            EXPECT_TRUE(names.insert(name).second) << name;
        }
    }
    return names;
}

TEST(HnnTreeClustering, losesNoLeaf) {
    Random random(1.5);
    for (int round = 0; round < 60; ++round) {
        const int n = static_cast<int>(random.uniform(2, 40));
        const Ref<HnnTree> tree = leaves(n);
        std::set<std::string> seen;
        for (int i = 0; i < n; ++i) {
            // Some leaves have seen nothing, some a single frame, some the same frames.
            const int frameN = i < 2 ? 5 : static_cast<int>(random.uniform(0, 6));
            const bool isAlike = round % 3 == 0;
            for (int f = 0; f < frameN; ++f) {
                see(tree.get(), i, isAlike ? f : random.gauss(i, 1),
                    isAlike ? 1 : random.gauss(0, 1));
            }
            if (frameN > 0) seen.insert(tree->nameOf(i).utf8());
        }
        for (const char* prefix : {"a", "a", "l", "b"}) {
            tree->clusterBU(round % 2, 0, prefix);
            EXPECT_EQ(namesBelow(tree.get(), tree->getRootX()), seen);
            tree->clusterTD(2 + round % 3, round % 2, 0, prefix);
            EXPECT_EQ(namesBelow(tree.get(), tree->getRootX()), seen);
        }
    }
}

TEST(HnnTreeClustering, takesLeavesWithoutAccumulatorsForEmptyOnes) {
    const Ref<HnnTree> tree = leaves(6);
    for (int i = 0; i < 4; ++i) see(tree.get(), i, i, i);
    HnnLeaf::newInstance("late", INDEXNULL, tree.get());
    const int meanX = tree->getAccuPool()->add(4);
    int counter = 0;
    double minPrior = 1;
    const int top = tree->clusterTD({0, 1, 2, 3, 4, 5, 6}, meanX, 2, counter, 0, 0, minPrior, "n");
    EXPECT_EQ(namesBelow(tree.get(), top).size(), 7u);
}

TEST(HnnTreeClustering, joinsTheNearest) {
    const Ref<HnnTree> tree = leaves(4);
    // The distances of single frames are so large that the difference between 1 and 2 gets lost in
    // single precision.
    const double at[] = {2, 9, 11, 40};
    for (int i = 0; i < 4; ++i) see(tree.get(), i, at[i], 0);
    tree->clusterBU(0, 0, "n");
    EXPECT_EQ(namesBelow(tree.get(), tree->getIndex("n1")), (std::set<std::string>{"l1", "l2"}));
    EXPECT_EQ(tree->nameOf(tree->getRootX()), "n3");
}

TEST(HnnTreeClustering, refusesWhatItCannotUse) {
    const Ref<HnnTree> tree = leaves(3);
    for (int i = 0; i < 3; ++i) see(tree.get(), i, i, i);
    const Array<String> twice{"l0", "l1", "l0"};
    EXPECT_EQ(messageOf([&] { tree->clusterBU(twice, 0, 0, "n"); }), "The leaf l0 is given twice");
    EXPECT_EQ(messageOf([&] { tree->clusterTD(twice, 2, 0, 0, "n"); }),
              "The leaf l0 is given twice");
    EXPECT_EQ(messageOf([&] { tree->clusterBU(-1, 0, "n"); }), "Penalty value must be >= 0");
    EXPECT_EQ(messageOf([&] { tree->clusterBU(Array<int>{65536}, 0, 0, "n"); }),
              "Can not clusterBU more than 65535 leaf nodes");
    EXPECT_EQ(messageOf([&] { tree->clusterTD(1, 0, 0, "n"); }), "Arity value must be >= 2");
    EXPECT_EQ(messageOf([&] { tree->clusterBU(Array<String>{"x"}, 0, 0, "n"); }),
              "Can not find leaf node x");
    tree->clusterIterN = 0;
    EXPECT_EQ(messageOf([&] { tree->clusterTD(2, 0, 0, "n"); }), "clusterIterN must be >= 1");
    EXPECT_EQ(tree->getSize(), 3);
}

TEST(HnnTreeClustering, numbersLeavesAnewWhenTheyShareAnAccumulator) {
    const Ref<HnnTree> tree = leaves(2);
    dynamicCast<HnnLeaf>(tree->getItem(0))->gaussX = 1;
    tree->createAccus();
    see(tree.get(), 0, 1, 1);
    EXPECT_EQ(tree->getAccuPool()->accuMass[0], 1.0);
    EXPECT_EQ(tree->getAccuPool()->accuMass[1], 0.0);
}

}  // namespace
}  // namespace QEL
