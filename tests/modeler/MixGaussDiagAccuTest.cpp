/*
 * Checks how frames are summed for each Gaussian of a mixture model, weighted by their posteriors,
 * and how these sums are scaled, merged, stored and read back. The tests mostly start from a small
 * model, feed frames through `add`, and compare mass, mean sums and variance sums with numbers
 * worked out by hand. Gaussians are numbered across the mixtures, so that 0 and 1 belong to
 * mixture 0 and 2 to mixture 1. For storage, `bytesOf` and `readFrom` turn an accumulator into
 * bytes and back, and hand-made streams stand for old or unusual contents.
 */
#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "modeler/AdaptationModels.h"
#include "modeler/MixGaussDiagAccu.h"
#include "modeler/MixGaussDiagMap8Linear.h"

namespace QEL {
namespace {

using Doubles = Vector<double>;

Array<Fixed16> fixed(const Point& values) {
    Array<Fixed16> numbers;
    for (const float x : values) numbers.pushBack(Fixed16(x));
    return numbers;
}

// `posteriors` needs one weight for each Gaussian of `mixture`. The array behind the raw pointer
// is a temporary that lives until the call returns.
void add(MixGaussDiagAccu& accu, const Point& frame, int mixture, const Point& posteriors) {
    accu.accu(fixed(frame).data(), static_cast<int>(frame.size()), mixture, fixed(posteriors));
}

std::string bytesOf(const MixGaussDiagAccu& accu) {
    return written([&](ObjectOutputStream* out) { accu.write(out); });
}

Ref<MixGaussDiagAccu> readFrom(const std::string& bytes) {
    return MixGaussDiagAccu::readAndConstruct(streamOver(bytes).get());
}

/// Makes a model in two dimensions. Its mixtures have two Gaussians and one.
Ref<MixGaussDiagMap32> smallModel() { return modelWith({{{0, 0}, {1, 1}}, {{2, 2}}}); }

Ref<MixGaussDiagAccu> emptyAccu(bool vars = true, int bitN = 32) {
    return new MixGaussDiagAccu(smallModel().get(), vars, bitN);
}

TEST(MixGaussDiagAccu, sumsFramesByTheirPosteriors) {
    const Ref<MixGaussDiagAccu> accu = emptyAccu();
    add(*accu, {2.0f, -1.5f}, 0, {0.5f, 0.003f});  // The second weight is below 1/256.
    add(*accu, {2.0f, 0.5f}, 0, {0.25f, 0.75f});
    EXPECT_EQ(accu->getAccuMass(0), 0.75);
    // The sums are weighted but not divided by the mass: 0.5 * 2 + 0.25 * 2 = 1.5 and 0.5 * -1.5 +
    // 0.25 * 0.5 = -0.625. The variance sums hold plain squares, without the mean taken off: 0.5 *
    // 4 + 0.25 * 4 = 3.
    EXPECT_EQ(accu->getAccuMean(0), (Doubles{1.5, -0.625}));
    EXPECT_EQ(accu->getAccuVar(0), (Doubles{3.0, 1.1875}));
    EXPECT_EQ(accu->getAccuWeights(0), (Doubles{0.75, 0.75}));
    EXPECT_EQ(accu->getAccuMass(1), 0.75);
    // Scores count in steps of 1/256, so a mass of 0.75 + 0.75 has the raw value 384.
    EXPECT_EQ(accu->getTotalMass().raw(), 384);

    // The frame must have the two dimensions of the model, and mixture 1 takes a single weight.
    EXPECT_THROW(add(*accu, {1.0f}, 0, {1, 0}), IllegalArgumentException);
    EXPECT_THROW(add(*accu, {1, 1}, 1, {1, 0}), IllegalArgumentException);
    EXPECT_THROW(emptyAccu(false)->getAccuVar(0), Exception);

    // Clearing one Gaussian drops its own sums, while the weights of its mixture stay.
    accu->clearAccu(0);
    EXPECT_EQ(accu->getAccuMean(0), (Doubles{0, 0}));
    EXPECT_EQ(accu->getAccuWeights(0), (Doubles{0.75, 0.75}));
    accu->clear();
    EXPECT_EQ(accu->getTotalMass().raw(), 0);
}

TEST(MixGaussDiagAccu, holdsSomeMixturesOnly) {
    const Ref<MixGaussDiagMap32> model = smallModel();
    const Ref<MixGaussDiagAccu> accu(new MixGaussDiagAccu(model.get(), true, 32, {1}));
    // Frames for a mixture that isn't held are ignored without an error, so only the next frame
    // counts.
    add(*accu, {1, 2}, 0, {1, 0});
    add(*accu, {1, 2}, 1, {1});
    EXPECT_EQ(accu->getTotalMass(), ModelScore(1));
    EXPECT_EQ(accu->getAccuMean(2), (Doubles{1, 2}));
    EXPECT_EQ(accu->getAccuMass(0), 0.0);
    EXPECT_EQ(accu->getAccuWeights(0).size(), 0);
    // A Gaussian that isn't held reports mass 0 and may be cleared, but asking for its sums is an
    // error.
    EXPECT_THROW(accu->getAccuMean(0), IllegalArgumentException);
    accu->clearAccu(0);
    EXPECT_EQ(bytesOf(*readFrom(bytesOf(*accu))), bytesOf(*accu));
    EXPECT_EQ(bytesOf(*accu->copy()), bytesOf(*accu));
    EXPECT_THROW(accu->addAccu(emptyAccu().get()), IllegalArgumentException);

    // This model has the same size, but other Gaussians.
    const Ref<MixGaussDiagMap32> even = modelWith({{{0, 0}}, {{1, 1}}});
    // Each of the two holds a single Gaussian. If only the sizes were compared, the sums of
    // Gaussian 1 would end up in those of Gaussian 0.
    const Ref<MixGaussDiagAccu> first(new MixGaussDiagAccu(even.get(), true, 32, {0}));
    const Ref<MixGaussDiagAccu> second(new MixGaussDiagAccu(even.get(), true, 32, {1}));
    EXPECT_THROW(first->addAccu(second.get()), IllegalArgumentException);
    EXPECT_THROW(MixGaussDiagAccu(model.get(), true, 32, {2}), IndexOutOfBoundsException);
}

TEST(MixGaussDiagAccu, keepsRatiosWhenSumsAreFull) {
    const Ref<MixGaussDiagAccu> accu = emptyAccu();
    // In full, the squares of the second dimension would add up to 100000 * 10000 = 1e9. The mass
    // may stay far below the number of frames, so only the ratios of the sums to the mass are
    // checked.
    for (int i = 0; i < 100000; ++i) add(*accu, {50, -100}, 1, {1});
    const auto expectRatios = [&] {
        const double mass = accu->getAccuMass(2);
        EXPECT_GT(mass, 200);
        EXPECT_NEAR(accu->getAccuMean(2)[0] / mass, 50, 0.01);
        EXPECT_NEAR(accu->getAccuMean(2)[1] / mass, -100, 0.01);
        EXPECT_NEAR(accu->getAccuVar(2)[0] / mass, 2500, 1);
        EXPECT_NEAR(accu->getAccuVar(2)[1] / mass, 10000, 1);
    };
    expectRatios();
    const Ref<MixGaussDiagAccu> other = accu->copy();
    for (int i = 0; i < 5; ++i) accu->addAccu(other.get());
    expectRatios();
    const double before = accu->getAccuMass(2);
    // The argument is the mass to reach, not a factor.
    accu->scale(static_cast<float>(before / 2));
    EXPECT_NEAR(accu->getAccuMass(2), before / 2, 0.01 * before);
    expectRatios();
    // A target far above the present mass must not push the sums out of proportion.
    accu->scale(1e9f);
    expectRatios();
}

TEST(MixGaussDiagAccu, countsNoGaussianMoreThanItIsTold) {
    const Ref<MixGaussDiagAccu> accu = emptyAccu();
    for (int i = 0; i < 8; ++i) add(*accu, {2.0f, -1.5f}, 0, {1.0f, 0.25f});
    const Ref<MixGaussDiagAccu> copy = accu->copy();
    // Gaussian 0 has mass 8 and is brought down to 2, so all its sums shrink to a quarter: the
    // means from 16 and -12 to 4 and -3. Gaussian 1 has mass 8 * 0.25 = 2 already and stays as it
    // is.
    copy->scaleEach(2);
    EXPECT_EQ(copy->getAccuMass(0), 2);
    EXPECT_EQ(copy->getAccuMean(0), (Doubles{4, -3}));
    EXPECT_EQ(copy->getAccuVar(0), (Doubles{8, 4.5}));
    EXPECT_EQ(copy->getAccuMean(1), accu->getAccuMean(1));
    EXPECT_EQ(accu->getAccuMass(0), 8);
}

TEST(MixGaussDiagAccu, hasVariancesOnlyForAllItsFrames) {
    const Ref<MixGaussDiagAccu> with = emptyAccu(true);
    const Ref<MixGaussDiagAccu> without = emptyAccu(false);
    for (const auto& accu : {with, without}) {
        add(*accu, {1, 2}, 1, {1});
        // This has no effect on the accumulator that has already taken a frame without its
        // squares, as they can't be recovered.
        accu->setShallAccuVars(true);
    }
    EXPECT_EQ(with->getAccuVar(2), (Doubles{1, 4}));
    EXPECT_FALSE(without->getShallAccuVars());
    // Merging an accumulator without variances does no harm while it is empty. Once it has frames,
    // the merged squares would lack them, so the variances are given up and only the mean sums go
    // on.
    with->addAccu(emptyAccu(false).get());
    EXPECT_TRUE(with->getShallAccuVars());
    with->addAccu(without.get());
    EXPECT_FALSE(with->getShallAccuVars());
    EXPECT_EQ(with->getAccuMean(2), (Doubles{2, 4}));
    without->clear();
    without->setShallAccuVars(true);
    EXPECT_EQ(without->getAccuVar(2), (Doubles{0, 0}));
}

/// The beginning of a stored set with one mixture of one Gaussian in three dimensions.
template <class... Items>
std::string stored(const Items&... items) {
    return streamBytes(5, 1, 1, 3, false, true, 1, 2.0f, 1, 0, 0.0f, items...);
}

TEST(MixGaussDiagAccu, storesMeansInFewBits) {
    const char codes[] = {0x23, 0x7A};  // The codes are 3, 17 and 30.
    // Five bits give codes from 0 to 31, spread here over means from 0 to 31, so each code is its
    // own mean. Multiplied by the mass of 2, the codes become the sums 6, 34 and 60.
    const std::string bytes = stored(1, 0.0f, 31.0f, 5, 0, 2.0f, codes[0], codes[1], false, 0, 0);
    EXPECT_EQ(readFrom(bytes)->getAccuMean(0), (Doubles{6, 34, 60}));
    EXPECT_EQ(readFrom(bytes)->getMeanQuantBitN(), 5);
    EXPECT_THROW(readFrom(stored(1, 0.0f, 31.0f, 32, 0, 2.0f)), IOException);

    for (const int bitN : {8, 13, 31}) {
        const Ref<MixGaussDiagAccu> accu = emptyAccu(false, bitN);
        EXPECT_EQ(readFrom(bytesOf(*accu))->getTotalMass().raw(), 0);
        for (int i = 0; i < 8; ++i) {
            add(*accu, {-3, 7}, 0, {1, 0});
            add(*accu, {7, -3}, 0, {0, 1});
            add(*accu, {1, 2}, 1, {1});
        }
        const Ref<MixGaussDiagAccu> back = readFrom(bytesOf(*accu));
        EXPECT_EQ(back->getAccuMass(0), 8);
        // The means -3 and 7 are the ends of the range and come back almost exactly. The mean 1
        // lies between two codes: with 8 bits they are 10/255 apart, and the error grows with the
        // mass of 8, hence the wider tolerance below.
        EXPECT_NEAR(back->getAccuMean(0)[0], -24, 0.01);
        EXPECT_NEAR(back->getAccuMean(0)[1], 56, 0.01);
        EXPECT_NEAR(back->getAccuMean(2)[0], 8, 0.5);
    }
}

TEST(MixGaussDiagAccu, storesOnlyGaussiansAboveTheThreshold) {
    const Ref<MixGaussDiagAccu> accu = emptyAccu();
    add(*accu, {1, 2}, 0, {0.5f, 1});
    // Gaussian 0 has exactly the threshold as its mass and is left out, so its mass is 0 after
    // reading. Gaussian 1 with mass 1 is stored.
    accu->massThreshold = ModelScore(0.5f);
    const std::string bytes =
        streamBytes(5, 2, 3, 2, true, false, 2, 0.5f, 1.0f, 1, 0.0f, 2, 0, 2, 0.5f,  //
                    1, 1, 1.0f, 1.0f, 1.0f, 2.0f, 4.0f, false, 0, 0);
    EXPECT_EQ(bytesOf(*accu), bytes);
    const Ref<MixGaussDiagAccu> back = readFrom(bytes);
    EXPECT_EQ(back->getAccuMass(0), 0);
    EXPECT_EQ(back->getAccuVar(1), (Doubles{1, 4}));
    EXPECT_EQ(bytesOf(*back), bytes);
}

TEST(MixGaussDiagAccu, takesNoRoomThatItsMixturesCantFill) {
    for (const int dimN : {16, 1 << 20}) {
        // Both streams announce 16777216 values in all, once as many Gaussians of 16 dimensions
        // and once as 16 Gaussians of many, but their only mixture has one Gaussian.
        EXPECT_THROW(readFrom(streamBytes(5, 1, (1 << 24) / dimN, dimN, true, false, 1, 2.0f, 1, 0,
                                          0.0f, 0, false, 0, 0)),
                     IOException);
    }
}

TEST(MixGaussDiagAccu, readsOldForms) {
    const std::string begin = streamBytes(1, 1, 2);
    const std::string sums = streamBytes(1, 3.0f, 1, 0);
    const std::string tables =
        streamBytes(1, 3.0f, 1, 2, 2, 6.0f, 9.0f, 1, 2, 2, 12.0f, 27.0f, false, 0, 0);
    // The tables give the mean sums 6 and 9, then the variance sums 12 and 27. The list gives both
    // sums of one dimension before those of the next.
    const std::string list = streamBytes(1, 0, 3.0f, 6.0f, 12.0f, 9.0f, 27.0f, false, 0, 0);
    for (const std::string& bytes : {
             // The first number selects the form. Form 3 adds a float that is 0 before tables and
             // above 0 before a list, and form 4 also puts a flag before the sums.
             streamBytes(2) + begin + sums + tables,
             streamBytes(3) + begin + sums + streamBytes(0.0f) + tables,
             streamBytes(3) + begin + sums + streamBytes(0.5f) + list,
             streamBytes(4) + begin + streamBytes(true) + sums + streamBytes(0.0f) + tables,
             streamBytes(4) + begin + streamBytes(true) + sums + streamBytes(0.5f) + list,
         }) {
        const Ref<MixGaussDiagAccu> accu = readFrom(bytes);
        EXPECT_EQ(accu->getAccuMass(0), 3);
        EXPECT_EQ(accu->getAccuMean(0), (Doubles{6, 9}));
        EXPECT_EQ(accu->getAccuVar(0), (Doubles{12, 27}));
    }
    EXPECT_THROW(readFrom(streamBytes(1) + begin + sums + tables), IOException);
    EXPECT_THROW(readFrom(streamBytes(6) + begin + sums + tables), IOException);
}

TEST(MixGaussDiagAccu, survivesDamage) {
    const Ref<MixGaussDiagMap32> model = smallModel();
    for (const bool isSparse : {false, true}) {
        for (const bool vars : {false, true}) {
            Ref<MixGaussDiagAccu> accu(new MixGaussDiagAccu(model.get(), vars, 7));
            if (isSparse) accu = new MixGaussDiagAccu(model.get(), vars, 7, {0});
            add(*accu, {1, 2}, 0, {0.5f, 0.5f});
            forEachDamage(bytesOf(*accu), [&](const std::string& damaged) {
                const Ref<MixGaussDiagAccu> read = readFrom(damaged);
                bytesOf(*read);
                // Whatever could be read must also work in a model, through more frames and an
                // estimation. Each round estimates on its own copy, so that `model` stays the same
                // for the next one.
                const Ref<MixGaussMap> map = dynamicCast<MixGaussMap>(model->copy());
                map->setAccus(read.get());
                map->modelAccu(frameOf({1, 1}).get(), 0, 0, ModelScore(1));
                map->mapEst(0.1, 1e-5, 4, 20, 4, nullptr);
                bytesOf(*read);
            });
        }
    }
}

}  // namespace
}  // namespace QEL
