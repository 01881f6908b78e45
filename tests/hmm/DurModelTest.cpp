/*
 * Checks duration models and the topologies that charge for them, mostly through exact raw scores,
 * of which 256 make one unit. storedMap writes a duration map as bytes and readMap turns it into a
 * DurModelMap, so the tests enter through the stored form. A TopoMap built over such a map hands
 * each TopoDur topology the penalties of the duration model with the same name. The cost of a path
 * is then measured by running the topology frame by frame over a score cache and comparing the sum
 * with one worked out by hand.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/StreamBytes.h"
#include "hmm/DurModel.h"
#include "hmm/ScoreCache.h"
#include "hmm/TopoDur.h"
#include "hmm/TopoMap.h"
#include "hmm/TrellisStep.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

struct Entry {
    const char* name;
    double mean, stddev;
};

// Builds the stored form by hand, so that a test can supply maps that DurModelMap itself would not
// write back, such as one with a repeated name.
std::string storedMap(double weight, std::initializer_list<Entry> models) {
    return written([&](ObjectOutputStream* out) {
        out->write(weight);
        out->write(static_cast<int>(models.size()));
        for (const Entry& model : models) {
            out->write('O');
            out->write("com/velmorantigrix/tessaron/hmm/DurModelExp");
            out->write(model.name);
            out->write(model.mean);
            out->write(model.stddev);
        }
    });
}

Ref<DurModelMap> readMap(const std::string& bytes) {
    // The stored models carry their class name, so the class has to be registered before the map
    // is read.
    DurModelExp::registerClassForDeserialization();
    return DurModelMap::readAndConstruct(streamOver(bytes).get());
}

// The base is weight * ln(2 * stddev) and the step is weight / stddev, both in raw units and cut
// toward zero. A stddev of 2 gives ln 4 * 256 = 354.9, hence 354, and 256 / 2 = 128. The mode is
// the rounded mean, so 3.4 gives 3 and 3.5 gives 4.
TEST(DurModelExp, chargesTheDistanceFromTheMean) {
    const struct {
        double mean, stddev, weight;
        int base, incr, mode;
    } cases[] = {
        {3.4, 1.0, 1.0, 177, 256, 3},
        {3.5, 1.0, 1.0, 177, 256, 4},
        {5.0, 2.0, 1.0, 354, 128, 5},
        {5.0, 0.25, 1.0, -177, 1024, 5},
    };
    for (const auto& c : cases) {
        const DurModelExp model("x", c.mean, c.stddev, c.weight);
        EXPECT_EQ(model.basePenalty().raw(), c.base);
        const auto mode = static_cast<unsigned char>(c.mode);
        EXPECT_EQ(model.incrPenalty(mode).raw(), 0);
        EXPECT_EQ(model.incrPenalty(mode + 1).raw(), c.incr);
        // Leaving early costs one step for each frame short of the mode. Beyond the mode leaving
        // is free, since incrPenalty has charged the extra frames already.
        EXPECT_EQ(model.exitPenalty(1).raw(), c.incr * (c.mode - 1));
        EXPECT_EQ(model.exitPenalty(mode).raw(), 0);
        EXPECT_EQ(model.exitPenalty(200).raw(), 0);
    }
    // A penalty too large for a score is capped instead of overflowing.
    EXPECT_EQ(DurModelExp("x", 1e300, 1e-6, 1.0).exitPenalty(0).raw(), 0x3FFFFFFF);
    EXPECT_THROW(DurModelExp("x", 3, 1e-7, 1), IllegalArgumentException);
    EXPECT_THROW(DurModelExp("x", 3, std::nan(""), 1), IllegalArgumentException);
}

TEST(DurModelMap, storesItsModels) {
    const std::string bytes = storedMap(0.3, {{"a", 10.0, 3.0}, {"b", 5.0, 2.0}, {"a", 1.0, 1.0}});
    const Ref<DurModelMap> map = readMap(bytes);
    // Of two models with the same name the first one stays, so "a" keeps its stddev of 3, and the
    // map is written back without the second.
    ASSERT_EQ(map->getSize(), 2);
    // The weight counts in 256ths here: 0.3 becomes 76, and ln 6 * 76 = 136.2.
    EXPECT_EQ(map->find("a")->getDurModel()->basePenalty().raw(), 136);
    EXPECT_EQ(map->find("a")->getDurModel()->incrPenalty(11).raw(), 25);
    EXPECT_STREQ(map->find("x")->toString().utf8(), "(null)");
    EXPECT_EQ(written([&](ObjectOutputStream* out) { map->write(out); }),
              storedMap(0.3, {{"a", 10.0, 3.0}, {"b", 5.0, 2.0}}));
    map->setDurWeight(0.15);
    EXPECT_EQ(map->find("a")->getDurModel()->basePenalty().raw(), 68);
    EXPECT_EQ(map->getDurWeight(), 0.15);
    // A map stored with weight zero can't be given another weight.
    EXPECT_THROW(readMap(storedMap(0, {}))->setDurWeight(1), Exception);
    forEachDamage(bytes, [](const std::string& damaged) { readMap(damaged)->toString(); });
}

TEST(TopoMap, givesTopologiesThePenaltiesOfTheirDurations) {
    const Ref<ImmutableInstMap> units = build::makeInstMap({{"s", {"x"}}}, {{"x", {0}}});
    const Ref<DurModelMap> durations =
        readMap(storedMap(1, {{"t", 3.4, 1.0}, {"plain", 3, 1}, {"bad", 5, 0.25}}));
    const Ref<TopoMap> map(new TopoMap(units.get(), durations.get()));
    const Array<unsigned short> states{0};
    TopoFwd::newInstance("plain", states, ModelScore(1), ModelScore(1), map.get());
    // A stddev of 0.25 gives a base of -177, and a topology refuses negative penalties. The size
    // below shows that the refused one didn't enter the map.
    EXPECT_THROW(TopoDurFwd::newInstance("bad", states, 1, 1, map.get()), IllegalArgumentException);
    EXPECT_EQ(map->getSize(), 1);

    // Runs a topology of one state over frameN frames that cost 10 each, and returns the raw score
    // of the token in that state. The scores of a frame have to be computed before evaluate asks
    // for them.
    const auto costOf = [&](const Topo& topo, int frameN) {
        const Ref<ModelerFeature> modeler(
            new build::FunctionModeler(1, [](int, int) { return ModelScore(10); }));
        const Ref<HmmSet> set(new HmmSet(map.get(), modeler.get()));
        const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(set.get(), 0));
        const Ref<FeatureFrame> frame(new FeatureFrame(1));
        const int model = 0;
        TrellisToken tokens[2];
        tokens[0].score = ModelScore(0);
        tokens[0].setDur(0);
        for (int t = 0; t < frameN; ++t) {
            cache->add(t, frame.get());
            cache->registerModel(0);
            cache->computeScores(t);
            topo.evaluate(&model, tokens, 2, *cache);
        }
        // The duration in a token stops at 255, however long the path gets.
        EXPECT_EQ(tokens[1].dur(), static_cast<unsigned>(std::min(frameN, 255)));
        return tokens[1].score.raw();
    };
    // The sum of the acoustic cost, the cost of staying, that of one step forward, and that of the
    // duration.
    const auto expected = [](int frameN, int base, int penalty) {
        // For three frames with base 177 this is 7680 + 512 + 512 + 177 + 0 = 8881.
        return frameN * 2560 + (frameN - 1) * 256 + 512 + base + penalty;
    };
    const Topo& timed = *TopoDurFwd::newInstance("t", states, 1, 2, map.get());
    // One frame is two short of the mode 3, hence 2 * 256 = 512.
    EXPECT_EQ(costOf(timed, 1), expected(1, 177, 512));
    EXPECT_EQ(costOf(timed, 3), expected(3, 177, 0));
    // The 297 frames after the third are charged in full, although the token stops counting at
    // 255.
    EXPECT_EQ(costOf(timed, 300), expected(300, 177, 297 * 256));
    // No duration model is called "u", so this topology has no duration costs.
    const Topo& skipping = *TopoDurSkip::newInstance("u", states, 1, 2, 3, map.get());
    EXPECT_EQ(costOf(skipping, 5), expected(5, 0, 0));

    TopoDurFwd::registerClassForDeserialization();
    TopoDurSkip::registerClassForDeserialization();
    TopoFwd::registerClassForDeserialization();
    DurModelMap::registerClassForDeserialization();
    ImmutableInstMap::registerClassForDeserialization();
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out); });
    const Ref<TopoMap> read = TopoMap::readAndConstruct(streamOver(bytes).get());
    EXPECT_TRUE(read->hasDurModelMap());
    EXPECT_EQ(read->toString(), map->toString());
    // Index 1 is "t", because "plain" was added first.
    EXPECT_EQ(costOf(*(*read)[1], 300), expected(300, 177, 297 * 256));

    // Topologies that exist already take the penalties of the new map: stddev 2 brings the base
    // 354, and five frames are just the mode.
    read->setDurModelMap(readMap(storedMap(1, {{"t", 5.0, 2.0}})).get());
    EXPECT_EQ(costOf(*(*read)[1], 5), expected(5, 354, 0));
    EXPECT_THROW(read->setDurModelMap(nullptr), IllegalArgumentException);
}

TEST(TopoDur, refusesNegativePenalties) {
    const auto stored = [](double incr17) {
        return written([&](ObjectOutputStream* out) {
            out->write("t");
            out->write('F');
            out->write(1);
            out->write(short{0});
            out->write(1.0f);
            out->write(2.0f);
            out->write(0.5);
            // The penalties are stored in pairs, so entry 34 = 2 * 17 is the first one for
            // duration 17.
            for (int i = 0; i < 512; ++i) out->write(i == 34 ? incr17 : 0.0);
        });
    };
    EXPECT_THROW(TopoDurFwd::readAndConstruct(streamOver(stored(-0.5)).get()),
                 IllegalArgumentException);
    // This is -0.256 in raw units, less than one step, so it doesn't count as negative.
    TopoDurFwd::readAndConstruct(streamOver(stored(-0.001)).get());
}

}  // namespace
}  // namespace QEL
