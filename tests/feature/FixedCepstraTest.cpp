/*
 * Runs made-up samples through the stages between the sound and the normalized cepstra and
 * compares the frames with numbers worked out by hand, with a slow calculation beside them, or
 * with a checksum. A stage takes its frames from the one before it, so framesOf on the last stage
 * resets and drives the whole chain. Values are in 16.16 format, and tests with whole numbers
 * divide by kOne. Before a stored stage is read, its classes have to be registered.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <random>
#include <vector>

#include "feature/FeatAdc.h"
#include "feature/FeatClearCep.h"
#include "feature/FeatDelta.h"
#include "feature/FeatFixedCep.h"
#include "feature/FeatNormMass.h"
#include "feature/Frames.h"

namespace QEL {
namespace {

TEST(FeatAdc, cutsWindows) {
    // Nine samples give (9 - window) / shift + 1 frames: with shift 2 and window 4 that is 5 / 2 +
    // 1 = 3, and samples left over give none. With an emphasis of -1 each value loses the sample
    // before it, also across the start of a window: the second window begins with 3 - 2 = 1. The
    // very first sample has nothing before it and stays 1.
    const struct {
        unsigned shift, window;
        float emphasis;
        std::vector<std::vector<int>> frames;
    } cases[] = {
        {4, 4, 0.0f, {{1, 2, 3, 4}, {5, 6, 7, 8}}},
        {2, 4, 0.0f, {{1, 2, 3, 4}, {3, 4, 5, 6}, {5, 6, 7, 8}}},
        {2, 4, -1.0f, {{1, 1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}}},
        {6, 2, 0.0f, {{1, 2}, {7, 8}}},
        {3, 4, 0.0f, {{1, 2, 3, 4}, {4, 5, 6, 7}}},
    };
    for (const auto& c : cases) {
        const Ref<FeatAdc> adc(new FeatAdc(8000, c.shift, c.window));
        adc->setPreEmphasis(c.emphasis);
        auto frames = framesOf(adc.get(), counting(9), 8000);
        for (auto& frame : frames) {
            for (int& value : frame) value /= kOne;
        }
        EXPECT_EQ(frames, c.frames) << c.shift << "/" << c.window;
    }
}

TEST(FeatAdc, removesTheMeanWithoutWrapping) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 4, 4));
    adc->setRemoveMean(true);
    EXPECT_EQ(framesOf(adc.get(), {1, 2, 3, 5}, 8000)[0],
              (std::vector<int>{-kOne, 0, kOne, 3 * kOne}));
    // The mean is 65533 / 4 = 16383, and -32768 - 16383 is below what 16.16 can hold, so the value
    // stops at INT_MIN.
    EXPECT_EQ(framesOf(adc.get(), {-32768, 32767, 32767, 32767}, 8000)[0][0], INT_MIN);
    adc->setRemoveMean(false);
    adc->setNoiseLevel(2);
    const auto loud = framesOf(adc.get(), {-32768, -32768, -32768, -32768}, 8000);
    // The samples are already at INT_MIN, and noise of level 2 moves them by at most 1. A sum that
    // wrapped round would come out large and positive.
    for (int value : loud[0]) {
        EXPECT_LT(value, -32766 * kOne);
    }
    EXPECT_THROW(framesOf(adc.get(), counting(8), 16000), IllegalArgumentException);
}

/// Each value is compared with that of a window computed on its own.
TEST(FeatAdc, givesEachWindowTheValuesOfItsSamples) {
    std::mt19937 random(3);
    const struct {
        unsigned shift, window;
        float emphasis;
        bool removesMean;
        int noise;
        int loudness = 65536;
    } cases[] = {
        {160, 400, -0.97f, true, 0, 3},    {160, 400, -0.97f, true, 0, 300},
        {160, 400, -0.97f, true, 0, 6000}, {160, 400, -0.97f, true, 2},
        {160, 400, -0.97f, false, 999},    {160, 410, 0.0f, true, 0},
        {410, 160, -0.97f, true, 1001},
    };
    for (const auto& c : cases) {
        std::vector<short> samples(10000);
        for (short& x : samples)
            x = static_cast<short>(static_cast<int>(random() % unsigned(c.loudness)) -
                                   c.loudness / 2);
        const Ref<FeatAdc> adc(new FeatAdc(8000, c.shift, c.window));
        adc->setPreEmphasis(c.emphasis);
        adc->setRemoveMean(c.removesMean);
        adc->setNoiseLevel(c.noise);
        adc->setRandomSeed(12.3456);
        // Begins with the same seed as the stage, so the loop below must draw once for each value
        // and in the same order, frame by frame.
        Random noise(12.3456);
        const auto frames = framesOf(adc.get(), samples, 8000);
        ASSERT_EQ(frames.size(), (samples.size() - c.window) / c.shift + 1);
        for (std::size_t t = 0; t < frames.size(); ++t) {
            const short* from = samples.data() + t * c.shift;
            std::vector<double> expected(c.window);
            int sum = 0;
            for (std::size_t i = 0; i < c.window; ++i) {
                // The sample before the window counts if there is one and the windows leave no
                // gaps. With a shift of 410 and a window of 160, each window starts from 0. For t
                // = 0 this also prevents a read in front of the vector.
                const bool hasBefore = i > 0 || (t > 0 && c.shift <= c.window);
                const float before = hasBefore ? from[static_cast<std::ptrdiff_t>(i) - 1] : 0;
                const float x = (from[i] + c.emphasis * before) * 65536.0f;
                // With an emphasis of -0.97, a 32767 after a -32768 gives about 64552, nearly
                // twice what 16.16 can hold.
                expected[i] = saturate<int>(x);
                // The sum is in whole samples and goes back to int after each addition, so the
                // result depends on the order and must follow the samples.
                sum =
                    saturate<int>(static_cast<float>(sum) + static_cast<float>(expected[i]) / kOne);
            }
            // Without emphasis the values are whole and the mean is divided as an int: 11 / 4
            // would be 2. With emphasis the fraction stays, as in 2.75.
            const double mean =
                c.emphasis == 0.0f
                    ? sum / static_cast<int>(c.window)
                    : static_cast<double>(static_cast<float>(double(sum) / c.window));
            for (std::size_t i = 0; i < c.window; ++i) {
                if (c.removesMean) {
                    const double highest = c.emphasis == 0.0f ? 32767.0 * kOne : INT_MAX;
                    expected[i] =
                        std::clamp<double>(expected[i] - std::trunc(mean * kOne), INT_MIN, highest);
                }
                if (c.noise > 0) {
                    const double half = c.noise / 2.0;
                    expected[i] += std::trunc(noise.uniformFast(-half, half) * kOne);
                }
                ASSERT_EQ(frames[t][i], std::clamp<double>(expected[i], INT_MIN, INT_MAX))
                    << c.shift << "/" << c.window << " frame " << t << " value " << i;
            }
        }
    }
}

// Transforms the same samples in two ways, which must agree bit for bit, and then holds the
// results against a fixed checksum, so that a change in the rounding is noticed on whichever
// processor it appears.
TEST(FixedFft, givesTheSameOnEveryMachine) {
    std::mt19937 random(2);
    std::uint32_t checksum = 0;
    for (int round = 0; round < 400; ++round) {
        const int n = (const int[]){64, 256, 512, 1024}[round % 4];
        std::vector<std::int16_t> x(static_cast<std::size_t>(n));
        // Makes loud and quiet inputs: a shift by 0 leaves the full range, a shift by 15 only 0
        // and -1.
        const unsigned bits = random() % 16;
        for (auto& v : x) {
            v = static_cast<std::int16_t>(static_cast<std::int16_t>(random()) >> bits);
            if (round % 7 == 0) v = v < 0 ? -32768 : 32767;
        }
        std::vector<ComplexFreqPoint> a(static_cast<std::size_t>(n / 2));
        std::vector<ComplexFreqPoint> b(a);
        std::int8_t exponentA = 0;
        std::int8_t exponentB = 0;
        EXPECT_EQ(FixedFft::transform(x.data(), a.data(), exponentA, n),
                  FixedFft::transformPairs(x.data(), b.data(), exponentB, n));
        EXPECT_EQ(exponentA, exponentB);
        for (std::size_t k = 0; k < a.size(); ++k) {
            ASSERT_EQ(a[k].re, b[k].re) << n << " " << k;
            ASSERT_EQ(a[k].im, b[k].im) << n << " " << k;
            // The cast to 16 bits comes first so that a negative value isn't widened with its
            // sign: -1 adds 65535.
            checksum = checksum * 31 + static_cast<std::uint16_t>(a[k].re);
            checksum = checksum * 31 + static_cast<std::uint16_t>(a[k].im);
        }
    }
    EXPECT_EQ(checksum, 1045943872u);
}

TEST(FixedFft, agreesWithAPlainTransform) {
    std::mt19937 random(1);
    for (int n : {64, 256, 512, 1024}) {
        std::vector<std::int16_t> x(static_cast<std::size_t>(n));
        for (auto& v : x) v = static_cast<std::int16_t>(static_cast<int>(random() % 20000) - 10000);
        auto work = x;
        std::vector<ComplexFreqPoint> points(static_cast<std::size_t>(n / 2));
        std::int8_t exponent = 0;
        FixedFft::transform(work.data(), points.data(), exponent, n);
        for (int k = 0; k < n / 2; k += 5) {
            std::complex<double> sum;
            for (int i = 0; i < n; ++i) {
                sum += double(x[static_cast<std::size_t>(i)]) *
                       std::polar(1.0, -2 * std::numbers::pi * k * i / n);
            }
            // The points are scaled down by 2 to the power of the exponent, so the sum has to be
            // brought to the same scale.
            sum /= 1 << exponent;
            EXPECT_NEAR(points[static_cast<std::size_t>(k)].re, sum.real(), 8) << n << " " << k;
            EXPECT_NEAR(points[static_cast<std::size_t>(k)].im, sum.imag(), 8) << n << " " << k;
        }
    }
}

TEST(FixedFft, staysInItsLimits) {
    std::vector<std::int16_t> square(512);
    // A period of 32 fits 16 times into 512 samples, so the strongest part falls on point 16. The
    // wave begins with its upper half, like a sine, which puts it in the imaginary part.
    for (std::size_t i = 0; i < 512; ++i) square[i] = i % 32 < 16 ? 32767 : -32768;
    std::vector<ComplexFreqPoint> points(256);
    std::int8_t exponent = 0;
    FixedFft::transform(square.data(), points.data(), exponent, 512);
    EXPECT_EQ(exponent, 8);
    EXPECT_GT(std::abs(points[16].im), 20000);
    std::vector<std::int16_t> silence(512);
    // Set back so that the 8 below must come from this call. Silence gets the same exponent as the
    // loudest wave, so here it doesn't follow the loudness.
    exponent = 0;
    FixedFft::transform(silence.data(), points.data(), exponent, 512);
    EXPECT_EQ(exponent, 8);
    EXPECT_EQ(points[7].re, 0);
    // A Hamming window begins at 0.08, and 0.08 * 32768 is 2621.4.
    EXPECT_EQ(FixedFft::hamming(160)[0], 2621);
}

TEST(FixedFft, takesLogarithms) {
    // The results are natural logarithms times 4096. Zero has none and gets the value for 1/256,
    // the negative of the one for 256.
    EXPECT_EQ(FixedFft::logInt12(0), -22713);
    EXPECT_EQ(FixedFft::logInt12(1), 0);
    EXPECT_EQ(FixedFft::logInt12(2), 2840);
    EXPECT_EQ(FixedFft::logInt12(256), 22713);
    for (std::uint32_t x : {3u, 1000u, 123456789u, 4000000000u, 4294967295u}) {
        EXPECT_NEAR(FixedFft::logInt12(x), 4096 * std::log(double(x)), 33) << x;
    }
}

TEST(MinimaTracker, followsTheLowestEnergies) {
    MinimaTracker tracker(0.2f, 4, 1);
    for (float x : {5.f, 3.f, 7.f, 9.f, 6.f}) tracker.addSample(x);
    EXPECT_FLOAT_EQ(tracker.getNoiseEstimate(), 4.8f);
    MinimaTracker other(0.2f, 4, 1);
    for (float x : {9.f, 8.f, 7.f, 2.f, 5.f}) other.addSample(x);
    EXPECT_FLOAT_EQ(other.getNoiseEstimate(), 1.6f);
}

TEST(FeatDelta, takesDifferencesAndStandInsAtTheEdges) {
    const auto differences = [](int dimN) {
        const Ref<FeatAdc> adc(new FeatAdc(8000, 1, 1));
        const Ref<FeatDelta> delta(new FeatDelta(adc.get(), dimN, 2));
        std::vector<short> squares;
        for (int i = 0; i < 10; ++i) squares.push_back(static_cast<short>(i * i));
        auto frames = framesOf(delta.get(), squares, 8000);
        for (auto& frame : frames) {
            for (int& value : frame) value /= kOne;
        }
        return frames;
    };
    // Each frame holds the square of its number. The second value is the frame 2 before minus the
    // one 2 after. The third is the frame 4 before, minus twice this one, plus the one 4 after.
    // Where a frame is missing, the next nearer one in steps of 2 stands in: frame 3 has no frame
    // -1 and takes frame 1, for 1 - 18 + 49, and frame 8 has neither 12 nor 10 and takes itself,
    // 64.
    const auto frames = differences(3);
    ASSERT_EQ(frames.size(), 10u);
    EXPECT_EQ(frames[0], (std::vector<int>{0, -4, 16}));
    EXPECT_EQ(frames[3], (std::vector<int>{9, 1 - 25, 1 - 18 + 49}));
    EXPECT_EQ(frames[7], (std::vector<int>{49, 25 - 81, 9 - 98 + 81}));
    EXPECT_EQ(frames[8], (std::vector<int>{64, 36 - 64, 16 - 128 + 64}));
    EXPECT_EQ(differences(2)[3], (std::vector<int>{9, -24}));
    EXPECT_THROW(differences(4), IllegalArgumentException);
}

TEST(FeatNormMass, keepsItsStatisticsInTheProfile) {
    const Ref<FeatAdc> adc(new FeatAdc(8000, 1, 1));
    const Ref<FeatNormMass> norm(new FeatNormMass(adc.get(), 0));
    const Ref<Properties> profile(new Properties);
    // Nothing has been counted yet, so the profile stays empty and update refuses to work.
    norm->updateFeatureProfile(profile.get());
    EXPECT_EQ(profile->getKeys().size(), 0);
    EXPECT_THROW(norm->update(), Exception);
    framesOf(norm.get(), {2, 4, 6}, 8000);
    norm->updateProfile(profile.get());
    EXPECT_EQ(profile->getInt("meanFrameN"), 3);
    EXPECT_EQ(profile->get<PropertyVectorFloat>("mean")->getValue(), (Vector<float>{4.0f}));
    norm->setProfile(profile.get());
    EXPECT_EQ(framesOf(norm.get(), {10}, 8000)[0][0], 6 * kOne);
    EXPECT_THROW(norm->setMeanIsd({0.0f}, {1.0f}, 1.0f), IllegalArgumentException);
}

TEST(FeatNormMass, beginsAnewAfterADamagedProfile) {
    const float infinity = std::numeric_limits<float>::infinity();
    const struct {
        float mean;
        float isd;
    } cases[] = {{NAN, 1}, {infinity, 1}, {-1e9f, 1}, {1, NAN}, {1, infinity}, {1, -1}};
    // One bad number discards both: with {1, NAN} the first frame stays 2 and doesn't become 1.
    // The new frames are still counted, so after update the mean is 4 and 10 becomes 6.
    for (const auto& c : cases) {
        const Ref<FeatNormMass> norm(new FeatNormMass(Ref(new FeatAdc(8000, 1, 1)).get(), 0));
        norm->setMeanIsd({c.mean}, {c.isd}, 2);
        EXPECT_EQ(framesOf(norm.get(), {2, 4, 6}, 8000)[0][0], 2 * kOne) << c.mean << " " << c.isd;
        norm->update();
        EXPECT_EQ(framesOf(norm.get(), {10}, 8000)[0][0], 6 * kOne) << c.mean << " " << c.isd;
    }
    const Ref<FeatNormMass> norm(new FeatNormMass(Ref(new FeatAdc(8000, 1, 1)).get(), 0));
    const Ref<Properties> profile(new Properties);
    profile->setProperty(new PropertyVectorFloat("mean", {NAN}));
    norm->setProfile(profile.get());
    EXPECT_EQ(framesOf(norm.get(), {2}, 8000)[0][0], 2 * kOne);
}

TEST(FeatNormMass, followsTheFramesAhead) {
    FeatAdc::registerClassForDeserialization();
    const struct {
        int lookahead;
        bool variance;
        std::vector<double> values;
    } cases[] = {
        {0, false, {2, 1, 3, 3}},      // The means are 0, 3, 3, 5.
        {0, true, {2, 1, 3, 1.3416}},  // The deviations are 1, 1, 1 and the root of 5.
        // The look-ahead becomes smaller at the end, with every second frame.
        {2, false, {-1, 1, 1, 3}},
    };
    // With a look-ahead of 2 the mean is 3 from the first frame on, taken from 2 and 4, and 5 from
    // the third on, taken from all four: 2 - 3 = -1 and 8 - 5 = 3.
    for (const auto& c : cases) {
        // Written by hand in the order in which readAndConstruct reads it. The second vector is
        // there only if the flag before it is true.
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->writeReference(Ref<Feature>(new FeatAdc(8000, 1, 1)));
            for (int x : {3, c.lookahead, 0}) out->write(x);
            for (float mass : {1000.0f, 1000.0f, 0.0f}) out->write(mass);
            out->write(2);  // The mean is updated every second frame.
            write(out, Vector<float>(1));
            out->write(c.variance);
            if (c.variance) write(out, Vector<float>(1));
            out->write(String());
        });
        const Ref<Feature> norm = FeatNormMass::readAndConstruct(streamOver(bytes).get());
        const auto frames = framesOf(norm.get(), {2, 4, 6, 8}, 8000);
        ASSERT_EQ(frames.size(), 4u);
        for (std::size_t i = 0; i < 4; ++i) {
            EXPECT_NEAR(frames[i][0] / 65536.0, c.values[i], 0.001) << c.lookahead << " " << i;
        }
    }
}

TEST(FeatNormMass, isReadAfterASingleFrame) {
    FeatAdc::registerClassForDeserialization();
    const auto stored = [](float mass, float mean) {
        return written([&](ObjectOutputStream* out) {
            out->writeReference(Ref<Feature>(new FeatAdc(8000, 1, 1)));
            for (int x : {3, 0, 0}) out->write(x);
            for (float m : {1000.0f, 1000.0f, mass}) out->write(m);
            out->write(0);
            write(out, Vector<float>{mean});
            out->write(true);
            write(out, Vector<float>{1.0f});
            out->write(String());
        });
    };
    const Ref<Feature> read = FeatNormMass::readAndConstruct(streamOver(stored(0, 0)).get());
    FeatNormMass& norm = *checkedCast<FeatNormMass>(read.get());
    framesOf(&norm, {6}, 8000);
    norm.update();
    const std::string bytes = written([&](ObjectOutputStream* out) { norm.write(out); });
    // One frame of 6 gives mass 1 and mean 6. A single frame has no spread, so the last vector
    // stays 1.
    EXPECT_EQ(bytes, stored(1, 6));
    const Ref<Feature> again = FeatNormMass::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(framesOf(again.get(), {10}, 8000)[0][0], 4 * kOne);
    norm.clear();
    // clear doesn't take back the mean in use: 10 - 6 is still 4.
    EXPECT_EQ(framesOf(&norm, {10}, 8000)[0][0], 4 * kOne);
}

/// The stages of the shipped recognizer.
Ref<Feature> wholeGraph() {
    // At 16000 samples a second this is a window of 25 ms every 10 ms.
    const Ref<FeatAdc> adc(new FeatAdc(16000, 160, 400));
    adc->setPreEmphasis(-0.97f);
    adc->setRemoveMean(true);
    adc->setNoiseLevel(2);
    const Ref<FeatFixedCep> cep(new FeatFixedCep(adc.get(), 512, 26, 8000, 100, 7600, 13, false));
    const Ref<FeatDelta> delta(new FeatDelta(cep.get(), 39, 2));
    // The local references end here, so each stage has to keep its source alive itself.
    return new FeatNormMass(delta.get(), 0);
}

TEST(FeatFixedCep, givesTheSameValuesEverywhere) {
    const Ref<Feature> top = wholeGraph();
    const auto frames = framesOf(top.get(), babble(32000), 16000);
    ASSERT_EQ(frames.size(), 198u);
    EXPECT_EQ(checksum(frames), 1557002043u);

    FeatAdc::registerClassForDeserialization();
    FeatFixedCep::registerClassForDeserialization();
    FeatDelta::registerClassForDeserialization();
    FeatNormMass::registerClassForDeserialization();
    expectStoredAsItIs(wholeGraph);
}

/// Half a second of noise, and then a second with a tone that goes on and off.
std::vector<short> tonesIn(double noise) {
    std::vector<short> samples;
    unsigned random = 1;
    for (int i = 0; i < 24000; ++i) {
        random = random * 1664525 + 1013904223;
        const double chance = random / 2147483648.0 - 1;
        // From sample 8000 on, the tone is on for 2000 samples and then off for 2000: on from
        // 8000, off from 10000.
        const bool isOn = i >= 8000 && i / 2000 % 2 == 0;
        const double tone = isOn ? 8000 * std::sin(i * 0.4) : 0;
        samples.push_back(static_cast<short>(tone + noise * chance));
    }
    return samples;
}

TEST(FeatClearCep, takesOffSteadyNoise) {
    const FeatFixedCep::Bands bands{512, 26, 8000, 100, 7600, 13};
    const auto makeClear = [&]() -> Ref<Feature> {
        return new FeatClearCep(Ref(new FeatAdc(16000, 160, 400)).get(), bands,
                                {1.5f, 0.1f, 1e-4f});
    };
    const auto loudnesses = [](const Ref<Feature>& cepstra, double noise) {
        std::vector<double> values;
        // The mean logarithm of the energies in each frame.
        for (const auto& frame : framesOf(cepstra.get(), tonesIn(noise), 16000)) {
            values.push_back(frame[0] / 65536.0 / 26);
        }
        return values;
    };
    const Ref<Feature> clear = makeClear();
    const Ref<Feature> plain(
        new FeatFixedCep(Ref(new FeatAdc(16000, 160, 400)).get(), bands, false));
    // Frame 45 covers samples 7200 to 7599, before the first tone. Frame 85 covers 13600 to 13999,
    // all within a tone.
    constexpr std::size_t kPause = 45;
    constexpr std::size_t kTone = 85;
    // The same stage takes the quiet recording below, where a noise estimate left over from this
    // one would show.
    const auto noisy = loudnesses(clear, 1000);
    const auto noisyPlain = loudnesses(plain, 1000);
    EXPECT_LT(noisy[kPause], noisyPlain[kPause] - 1.5);
    EXPECT_GT(noisy[kTone], noisyPlain[kTone] - 1);
    // Nothing is left of the last recording, and quiet recordings aren't changed.
    const auto quiet = loudnesses(clear, 10);
    const auto quietPlain = loudnesses(plain, 10);
    for (std::size_t t = 0; t < quiet.size(); ++t) EXPECT_NEAR(quiet[t], quietPlain[t], 0.01) << t;

    EXPECT_EQ(checksum(framesOf(makeClear().get(), tonesIn(1000), 16000)), 1356072471u);
    FeatAdc::registerClassForDeserialization();
    FeatClearCep::registerClassForDeserialization();
    expectStoredAsItIs(makeClear);
    EXPECT_THROW(FeatClearCep(plain.get(), bands, {1.5f, 2, 1e-4f}), IllegalArgumentException);
}

}  // namespace
}  // namespace QEL
