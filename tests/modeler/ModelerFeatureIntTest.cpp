#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "modeler/ModelerFeatureInt.h"
#include "modeler/RandomModels.h"

namespace QEL {
namespace {

Ref<MixGaussDiagMap32> mapOf(const std::vector<std::pair<std::string, float>>& costs) {
    std::vector<build::GaussMixture> mixtures;
    for (const auto& [name, cost] : costs) mixtures.push_back({name, {{{0.0f}, {0.0f}, cost}}});
    return build::makeModels(mixtures, false);
}

TEST(ModelerFeatureInt, addsWeightedCostsByName) {
    const Ref<MixGaussDiagMap32> first = mapOf({{"a", 4.0f}, {"b", 8.0f}, {"c", 1.0f}});
    const Ref<MixGaussDiagMap32> second = mapOf({{"b", 6.0f}, {"a", -1.0f}});
    const Ref<ModelerFeatureInt> both(new ModelerFeatureInt({first, second}, {1.0, 0.5}));
    EXPECT_EQ(both->toString(), "<ModelerFeatureInt>\n</ModelerFeatureInt>");
    EXPECT_EQ(both->indexOf("b"), 0);
    EXPECT_EQ(both->indexOf("a"), 1);
    EXPECT_EQ(both->indexOf("b"), 0);
    EXPECT_EQ(both->nameOf(0), "b");
    EXPECT_EQ(messageOf([&] { both->indexOf("c"); }), "Model c not defined in Modeler 1");
    EXPECT_EQ(scoresOf(*both, frameOf({0}).get()),
              (std::vector{ModelScore(11.0), ModelScore(3.5)}));
    EXPECT_EQ(both->toString(),
              "<ModelerFeatureInt>\n<IntItem b 1 0 >\n<IntItem a 0 1 >\n</ModelerFeatureInt>");
    EXPECT_THROW(scoresOf(*both, frameOf({}).get()), IllegalArgumentException);
    EXPECT_THROW(both->nameOf(2), IndexOutOfBoundsException);
    EXPECT_THROW(both->write(nullptr), Exception);
    EXPECT_THROW(ModelerFeatureInt({first}, {1.0, 0.5}), IllegalArgumentException);
    EXPECT_THROW(ModelerFeatureInt({}, {}), IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
