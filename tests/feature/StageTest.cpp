/*
 * Puts hand-made samples or frames through short chains of stages and compares the results with
 * values worked out by hand, as integers in which kOne is 1.0. singleValues makes effects along
 * time easy to follow, and FrameVector supplies frames to a stage that reads those instead of
 * samples. A chain is reset with a stream and then pulled one frame at a time from its top, while
 * its stages look up frames in the caches of their sources. The last test joins many stages into
 * one graph and also stores it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "base/MessageOf.h"
#include "base/TempDir.h"
#include "feature/FeatAdc.h"
#include "feature/FeatDelta.h"
#include "feature/FeatDither.h"
#include "feature/FeatFeatureVector.h"
#include "feature/FeatFilter.h"
#include "feature/FeatGaussianize.h"
#include "feature/FeatLinear.h"
#include "feature/FeatMerge.h"
#include "feature/FeatNormMass.h"
#include "feature/FeatNormPower.h"
#include "feature/FeatPower.h"
#include "feature/FeatSelector.h"
#include "feature/Frames.h"

namespace QEL {
namespace {

/// Returns a feature in which each sample is a frame.
Ref<Feature> singleValues() { return new FeatAdc(8000, 1, 1); }

std::vector<int> valuesOf(Feature* top, const std::vector<short>& samples) {
    std::vector<int> values;
    for (const auto& frame : framesOf(top, samples, 8000)) values.push_back(frame[0]);
    return values;
}

// Fills the matrix row by row. The copy has no bounds check, so there must not be more values than
// rows * cols.
Matrix<float> matrixOf(int rows, int cols, std::initializer_list<float> values) {
    Matrix<float> m(rows, cols);
    std::copy(values.begin(), values.end(), m.block().begin());
    return m;
}

/// A stream of frames that come from a vector.
class FrameVector : public IDsrStream {
public:
    explicit FrameVector(std::vector<std::vector<float>> frames) : frames_(std::move(frames)) {}

    unsigned int available() const override {
        return static_cast<unsigned>(frames_.size() - position_);
    }
    bool isActive() const override { return available() > 0; }
    long long getStartTime() const override { return 0; }
    unsigned int getFrameRate() const override { return 100; }
    unsigned int skipFrames(unsigned int) override { return 0; }
    using IDsrStream::read;
    bool read(float* frame) override {
        if (available() == 0) return false;
        std::copy(frames_[position_].begin(), frames_[position_].end(), frame);
        ++position_;
        return true;
    }
    // The first frame decides the width, so there must be at least one frame, and the others need
    // the same length.
    unsigned int getDimension() const override { return static_cast<unsigned>(frames_[0].size()); }

private:
    std::vector<std::vector<float>> frames_;
    std::size_t position_ = 0;
};

TEST(FeatFilter, filtersAlongTime) {
    constexpr int kRoot = 46340;  // The root of 1/2.
    // The taps are scaled to an energy of 1, so {1, 1} becomes twice 0.7071, or 46340 / 65536. The
    // offset places the first tap relative to the current frame. For -1, the results are 1 + 1, 1
    // + 10 and 10 + 100, as the first frame stands in for the missing one before it. Taps of zero
    // must give 0 although they have no energy to divide by.
    const struct {
        std::vector<float> taps;
        int offset;
        bool dropMissing;
        std::vector<int> values;  // The results for 1, 10 and 100, as multiples of the first tap.
    } cases[] = {
        {{1, 1}, 0, false, {11, 110, 200}},  {{1, 1}, -1, false, {2, 11, 110}},
        {{1, 1}, -2, false, {2, 2, 11}},     {{1, 1}, 1, false, {110, 200, 200}},
        {{1, 1}, 2, false, {200, 200, 200}}, {{0, 0}, 0, false, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        const Ref<Feature> adc = singleValues();
        const Ref<FeatFilter> filter(
            new FeatFilter(adc.get(), {c.taps[0], c.taps[1]}, c.offset, c.dropMissing));
        const std::vector<int> values = valuesOf(filter.get(), {1, 10, 100});
        ASSERT_EQ(values.size(), 3u) << c.offset;
        for (std::size_t i = 0; i < 3; ++i) {
            EXPECT_EQ(values[i], c.values[i] * kRoot) << c.offset << " " << i;
        }
    }
    // At the edges, the rest of the filter is scaled so that its energy is 1 again.
    const Ref<FeatFilter> centred(new FeatFilter(singleValues().get(), {1, 1, 1}, -1, true));
    const std::vector<int> values = valuesOf(centred.get(), {100, 100, 100});
    EXPECT_NEAR(values[0] / 65536.0, 200 / std::sqrt(2.0), 0.02);
    EXPECT_NEAR(values[1] / 65536.0, 300 / std::sqrt(3.0), 0.02);
    EXPECT_NEAR(values[2] / 65536.0, 200 / std::sqrt(2.0), 0.02);
    EXPECT_THROW(FeatFilter(singleValues().get(), {1, 1, 1}, 4, true), IllegalArgumentException);
    EXPECT_THROW(FeatFilter(singleValues().get(), {1, 1, 1}, -4, true), IllegalArgumentException);
}

TEST(FeatGaussianize, turnsRanksIntoNormalValues) {
    const Ref<FeatGaussianize> stage(
        new FeatGaussianize(singleValues().get(), nullptr, 0.0f, 4, 2));
    // At first, the values 5, 9 and 7 are known; at the end, the last four.
    EXPECT_EQ(valuesOf(stage.get(), {5, 9, 7, 7, 1}),
              (std::vector<int>{-44171, 55224, -16623, -16623, -55224}));
}

TEST(FeatLinear, shiftsAndProjects) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 2, 2));
    const std::vector<short> samples{3, 4};
    const Ref<FeatLinear> plain(new FeatLinear(adc.get(), matrixOf(2, 2, {1, 2, 0.5, 0}), 2));
    EXPECT_EQ(framesOf(plain.get(), samples, 8000)[0], (std::vector<int>{11 * kOne, 3 * kOne / 2}));
    const Ref<FeatLinear> shifted(
        new FeatLinear(adc.get(), matrixOf(2, 3, {1, 2, -1, 0.5, 0, -4}), 1));
    // The last column is a shift that is added to the input before the product: (3 - 1, 4 - 4) =
    // (2, 0), and 1 * 2 + 2 * 0 = 2. Shifting afterwards would give 10. Just the first row counts,
    // because one output is asked for.
    EXPECT_EQ(framesOf(shifted.get(), samples, 8000)[0], (std::vector<int>{2 * kOne}));

    const TempDir dir;
    const std::string file = dir.write("matrix", written([](ObjectOutputStream* out) {
                                           write(out, matrixOf(1, 2, {1, 1}));
                                       }));
    const Ref<Feature> fromFile(new FeatLinear(adc.get(), String(file.c_str()), 1));
    EXPECT_EQ(framesOf(fromFile.get(), samples, 8000)[0], (std::vector<int>{7 * kOne}));

    EXPECT_THROW(FeatLinear(adc.get(), Matrix<float>(3, 2), 1), IllegalArgumentException);
    EXPECT_THROW(FeatLinear(adc.get(), Matrix<float>(2, 4), 1), IllegalArgumentException);
    EXPECT_THROW(FeatLinear(adc.get(), Matrix<float>(1, 3), 1), IllegalArgumentException);
    EXPECT_THROW(FeatLinear(adc.get(), Matrix<float>(2, 2), 3), IllegalArgumentException);
}

TEST(FeatMerge, joinsTheFirstValues) {
    const Ref<Feature> a(new FeatAdc(8000, 2, 2));
    const Ref<Feature> b(new FeatDelta(a.get(), 6, 1));
    const Ref<Feature> merge(new FeatMerge({b, a}, {3, 1}));
    // The requests are minimums. b needs the second frame of a for its first delta, so asking for
    // 1 must not leave a with too small a cache.
    a->requestMinCacheSize(1);
    merge->requestMinCacheSize(1);
    // The first three values come from b: the frame itself, 1 and 2, and then the delta 1 - 5 =
    // -4, earlier minus later. The last one is the first value of a.
    EXPECT_EQ(framesOf(merge.get(), {1, 2, 5, 6}, 8000)[0],
              (std::vector<int>{kOne, 2 * kOne, -4 * kOne, kOne}));
    EXPECT_EQ(FeatMerge({a, b}).getDimN(), 8u);
    EXPECT_THROW(FeatMerge({a, b}, {2}), IllegalArgumentException);
    EXPECT_THROW(FeatMerge({a, b}, {3, 0}), IllegalArgumentException);
    EXPECT_THROW(FeatMerge({a, b}, {2, -1}), IllegalArgumentException);
}

TEST(Feature, keepsItsLatestFrames) {
    const Ref<Feature> adc = singleValues();
    const auto message = [&](int frameX) {
        return messageOf([&] { adc->getCachedFrame(frameX); });
    };
    EXPECT_EQ(message(0), "Requested frame not yet computed");
    adc->requestMinCacheSize(3);
    const Ref<ISampleStream> stream(new training::SampleVector(counting(7), 8000));
    adc->reset(stream.get(), true);
    for (int i = 0; i < 5; ++i) adc->nextFrame();
    EXPECT_EQ(message(5), "Requested frame not yet computed");
    // Frames 0 to 4 have been computed and the cache holds the last three. The message names the
    // frame asked for and the newest one.
    EXPECT_EQ(message(1), "Requested frame no longer cached 1/4");
    // The larger ring must still have the newest frames.
    adc->requestMinCacheSize(5);
    // Frames 2 to 4 must survive the growth. Two more steps then fill all five places with frames
    // 2 to 6.
    for (int last : {4, 5, 6}) {
        for (int x = 2; x <= last; ++x) EXPECT_EQ((*adc->getCachedFrame(x))[0], (x + 1) * kOne);
        adc->nextFrame();
    }
}

TEST(Feature, handlesSourcesFirst) {
    const Ref<Feature> leaf = singleValues();
    const Ref<Feature> p(new FeatPower(leaf.get()));
    const Ref<Feature> q(new FeatDelta(leaf.get(), 1, 1));
    const Ref<Feature> top(new FeatMerge({leaf, p, q}));
    Array<Ref<Feature>> order;
    top->getFeatureDependencies(order);
    // A stage stands before its sources, and the shared leaf appears once, behind all its readers.
    // Going through the list backwards therefore meets each source before the stages that read it.
    EXPECT_EQ(order, (Array<Ref<Feature>>{top, p, q, leaf}));
}

TEST(Feature, keepsFramesForAllReaders) {
    // One stage reads frames that are far ahead, while the other one still needs old ones.
    const Ref<Feature> adc = singleValues();
    const Ref<Feature> delta(new FeatDelta(adc.get(), 3, 2));
    const Ref<Feature> norm(new FeatNormMass(adc.get(), 20));
    const Ref<Feature> merge(new FeatMerge({norm, delta}));
    merge->requestMinCacheSize(1);
    // A frame dropped too early would make getCachedFrame throw, so getting all 100 frames shows
    // that the cache of adc covers both readers.
    EXPECT_EQ(framesOf(merge.get(), counting(100), 8000).size(), 100u);
}

TEST(FeatSelector, followsTheKindOfStream) {
    const Ref<Feature> samples(new FeatAdc(8000, 80, 2));
    const Ref<Feature> frames(new FeatFeatureVector(2, 100));
    const Ref<Feature> selector(new FeatSelector({samples, frames}));
    EXPECT_EQ(selector->getFramesPerSecond(), 100.0f);

    // The frames are one value wider than the stage, which must ignore the 7s. In the results, 1.5
    // * 65536 = 98304, and 1e9 is cut to INT_MAX.
    const Ref<FrameVector> stream(new FrameVector({{1.5f, -0.25f, 7.0f}, {2.0f, 1e9f, 7.0f}}));
    EXPECT_EQ(selector->getSupportedFrameRate(stream.get()), 100u);
    selector->reset(stream.get(), true);
    bool ended = true;
    EXPECT_EQ(selector->getLastAvailableFrameX(ended), 1);
    EXPECT_FALSE(ended);
    ASSERT_TRUE(selector->nextFrame());
    EXPECT_EQ((*selector->getCurrentFrame())[0], 98304);
    EXPECT_EQ((*selector->getCurrentFrame())[1], -16384);
    ASSERT_TRUE(selector->nextFrame());
    EXPECT_EQ((*selector->getCurrentFrame())[1], INT_MAX);
    EXPECT_FALSE(selector->nextFrame());

    EXPECT_EQ(framesOf(selector.get(), {3, 4}, 8000)[0], (std::vector<int>{3 * kOne, 4 * kOne}));
    const Ref<FrameVector> narrow(new FrameVector(std::vector<std::vector<float>>{{1.0f}}));
    EXPECT_THROW(selector->reset(narrow.get(), true), IllegalArgumentException);
    EXPECT_THROW(FeatSelector({samples, singleValues()}), IllegalArgumentException);
    // Both sources take samples. That is accepted here, and the error comes when a stream of
    // samples has to pick one.
    const Ref<Feature> twice(new FeatSelector({samples, new FeatAdc(8000, 80, 2)}));
    EXPECT_THROW(framesOf(twice.get(), {3, 4, 5, 6}, 8000), Exception);
}

TEST(FeatDither, addsNoiseInProportionToTheLoudestSample) {
    const auto make = [](int leastWidth) -> Ref<Feature> {
        const Ref<Feature> adc(new FeatAdc(16000, 160, 400));
        return new FeatDither(adc.get(), leastWidth, 100);
    };
    /// Returns the loudest noise, in samples, in a window of complete silence.
    const auto noiseIn = [](const std::vector<int>& window) {
        return static_cast<double>(*std::max_element(window.begin(), window.end())) / kOne;
    };
    std::vector<short> samples(16000, 0);
    samples[2000] = -30000;  // This is a click.
    // Peaks one frame step of 160 apart count as sound, while the lone click doesn't. 20000 / 100
    // makes the noise 200 wide, or 100 to either side, and by the last window this has sunk to 88.
    // Before the peaks, the least width of 6 holds, 3 to either side. The peaks are negative so
    // that the maximum in noiseIn finds the noise and not them.
    for (const unsigned i : {5000, 5160, 5320, 5480}) samples[i] = -20000;
    const Ref<Feature> dither = make(6);
    const std::vector<std::vector<int>> windows = framesOf(dither.get(), samples, 16000);
    EXPECT_NEAR(noiseIn(windows[0]), 3, 0.2);
    EXPECT_NEAR(noiseIn(windows[2000 / 160 + 1]), 3, 0.2);
    EXPECT_NEAR(noiseIn(windows[5000 / 160 + 1]), 100, 5);
    EXPECT_NEAR(noiseIn(windows.back()), 88, 5);
    // The last recording must leave nothing behind. Otherwise, the same speech could give other
    // words.
    EXPECT_EQ(framesOf(dither.get(), samples, 16000), windows);
    EXPECT_EQ(framesOf(make(0).get(), std::vector<short>(400, 99), 16000)[0],
              std::vector<int>(400, 99 * kOne));

    FeatAdc::registerClassForDeserialization();
    FeatDither::registerClassForDeserialization();
    expectStoredAsItIs([&] { return make(6); });
    EXPECT_THROW(FeatDither(singleValues().get(), 6, 0), IllegalArgumentException);
}

TEST(FeatPower, takesTheLogarithmOfTheMeanPower) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 2, 2));
    const Ref<Feature> power(new FeatPower(adc.get()));
    // These are log10(1 + mean square): log10(1) = 0, log10(2) * 65536 = 19728 and log10(1 + 9) =
    // 1. Adding 1 keeps silence finite.
    EXPECT_EQ(framesOf(power.get(), {0, 0, 1, 1, 3, 3}, 8000),
              (std::vector<std::vector<int>>{{0}, {19728}, {kOne}}));
}

TEST(FeatNormPower, placesThePowerBetweenItsLimits) {
    const Ref<Feature> norm(new FeatNormPower(singleValues().get(), 100, 2.0f, 1.0f));
    const Ref<Properties> profile(new Properties);
    // The powers are about 2 and 4.
    std::vector<short> samples;
    for (int i = 0; i < 1200; ++i) samples.push_back(i % 4 == 0 ? 10 : i % 4 == 1 ? 32 : 100);
    const std::vector<int> values = valuesOf(norm.get(), samples);
    ASSERT_EQ(values.size(), 1200u);
    EXPECT_EQ(values[0], 0);
    // The powers are log10(1 + x * x): 2.004 for 10, 3.011 for 32 and 4.000 for 100. So 32 is
    // placed at 1.006 / 1.996 = 0.504, which the tolerance of 300 / 65536 just allows.
    EXPECT_NEAR(values[1], kOne / 2, 300);
    EXPECT_NEAR(values[2], kOne, 300);
    norm->updateProfile(profile.get());
    EXPECT_NEAR(profile->getFloat("minPower"), 2.0, 0.01);
    EXPECT_NEAR(profile->getFloat("maxPower"), 4.0, 0.01);
    // An empty profile puts the limits back to the initial 1 and 3, so nothing measured is carried
    // over. The NaN further down is ignored in favour of the same initial value.
    norm->setProfile(Ref<Properties>(new Properties).get());
    norm->updateProfile(profile.get());
    EXPECT_EQ(profile->getFloat("minPower"), 1.0f);
    EXPECT_EQ(profile->getFloat("maxPower"), 3.0f);
    profile->setProperty("minPower", NAN);
    norm->setProfile(profile.get());
    norm->updateProfile(profile.get());
    EXPECT_EQ(profile->getFloat("minPower"), 1.0f);
}

// merge takes 2 + 3 + 1 values at 16000 / 160 = 100 frames a second, which the
// FeatFeatureVector(6, 100) beside it in the selector has to match. The matrix has five columns
// for four inputs, so its last column is a shift.
Ref<Feature> graphOfAllStages() {
    const Ref<Feature> adc(new FeatAdc(16000, 160, 4));
    adc->setName("adc");
    const Ref<Feature> filter(new FeatFilter(adc.get(), {0.5f, 1.0f, 0.5f}, -1, true));
    const Ref<Feature> gauss(new FeatGaussianize(filter.get(), nullptr, 0.5f, 30, 5));
    const Ref<Feature> linear(new FeatLinear(
        adc.get(), matrixOf(4, 5, {1, 2, 0, 0, 1, 0, 1, 0, 3, 2, 1, 1, 1, 1, 3, 0, 0, 0, 1, 4}),
        3));
    const Ref<Feature> power(new FeatNormPower(adc.get(), 10, 1.0f, 2.0f));
    const Ref<Feature> merge(new FeatMerge({gauss, linear, power}, {2, 3, 1}));
    const Ref<Feature> selector(new FeatSelector({merge, new FeatFeatureVector(6, 100)}));
    selector->requestMinCacheSize(1);
    return selector;
}

TEST(Feature, storesAllStages) {
    // Every class in the graph is registered so that reading can create it again. A new kind of
    // stage in the graph needs a line here too.
    FeatAdc::registerClassForDeserialization();
    FeatFeatureVector::registerClassForDeserialization();
    FeatFilter::registerClassForDeserialization();
    FeatGaussianize::registerClassForDeserialization();
    FeatLinear::registerClassForDeserialization();
    FeatMerge::registerClassForDeserialization();
    FeatNormPower::registerClassForDeserialization();
    FeatSelector::registerClassForDeserialization();
    EXPECT_EQ(checksum(framesOf(graphOfAllStages().get(), babble(32000), 16000)), 2381878884u);
    expectStoredAsItIs(graphOfAllStages);
}

}  // namespace
}  // namespace QEL
