/*
 * Checks the resampler against a slow second computation of the same filter, which must agree in
 * each bit, and then checks lengths, tones, clipping, the count of available samples and refused
 * arguments. The helper resampled reads a whole vector through the stream in blocks of a chosen
 * size. The helper slowlyResampled uses the same integer steps without any blocks, so its
 * roundings and shifts have to stay as they are.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "audio/SampleStreamBuffer.h"
#include "audio/SampleStreamResampler.h"
#include "audio/SampleStreamTools.h"
#include "audio/Samples.h"
#include "base/Exception.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

using Samples = std::vector<short>;

Samples resampled(const Samples& samples, int from, int to, unsigned blockSize = 1000) {
    const Ref<ISampleStream> stream = SampleStreamTools::resample(
        new training::SampleVector(samples, static_cast<unsigned>(from)), to);
    return readAll(*stream, blockSize);
}

/// Computes each output sample by itself, by going through the filter in both directions.
Samples slowlyResampled(const Samples& samples, int from, int to) {
    constexpr double kRolloff = 0.95;
    constexpr double kBeta = 5.658;
    constexpr int kLength = 4993;
    // The modified Bessel function of order zero as a power series, where each term is the one
    // before times (x / 2 / k) squared. It shapes the Kaiser window below.
    const auto i0 = [](double x) {
        double sum = 1;
        double term = 1;
        for (int k = 1; k < 60; ++k) sum += term *= x / 2 / k * (x / 2 / k);
        return sum;
    };
    // The first entry is the limit of sin(x * kRolloff) / x at zero, where the formula in the loop
    // would divide by zero.
    std::vector<double> c{kRolloff};
    for (int i = 1; i < kLength; ++i) {
        const double x = 3.1415926535897922 * i / 256;
        const double r = static_cast<double>(i) / kLength;
        c.push_back(std::sin(x * kRolloff) / x * i0(kBeta * std::sqrt(1 - r * r)) / i0(kBeta));
    }
    std::vector<int> table;
    // Scales the middle of the filter to 32767. The cast cuts toward zero, so a negative entry of
    // -3.7 becomes -3, not -4.
    for (const double x : c) table.push_back(static_cast<int>(x * (32767 / kRolloff) + 0.5));
    // The interpolation reads table[i + 1], which for the last entry of the filter is this zero.
    table.push_back(0);

    const double factor = static_cast<double>(to) / from;
    // When the rate falls, the filter spreads over more input samples and their sum grows, so the
    // scale shrinks with the factor: 7783 for a factor of 0.5.
    const int scale = factor < 1 ? static_cast<int>(15565 * factor + 0.5) : 15565;
    const int reach = static_cast<int>(std::max(1.0, 1 / factor) * 19 + 10);
    // The way through the table for one input sample, with 7 bits of fraction. It is 32768, or 256
    // entries, when the rate rises, and 16384 when it is halved.
    const int step = static_cast<int>(std::min(256.0, factor * 256) * 128 + 0.5);
    // Sums one side of the filter, from the sample at outwards. The phase is the distance to that
    // sample, in units of 1/32768 of a sample.
    const auto wing = [&](long long at, int phase, int direction) {
        int sum = 0;
        long long position = (static_cast<long long>(phase) * step) >> 15;
        // With phase 0 the left side already used the middle of the filter. The first sample on
        // the right is a whole sample away, so it starts one step further on.
        if (direction > 0 && phase == 0) position += step;
        for (; position >> 7 < kLength - (direction > 0); position += step, at += direction) {
            const auto i = static_cast<std::size_t>(position >> 7);
            const int coefficient =
                table[i] + ((table[i + 1] - table[i]) * static_cast<int>(position & 127) >> 7);
            const bool isInside = at >= 0 && at < static_cast<long long>(samples.size());
            int product = isInside ? coefficient * samples[static_cast<std::size_t>(at)] : 0;
            // Rounds to the nearest whole number before the shift by 14 bits: 24576 is 1.5 and
            // becomes 2, while 20000 is about 1.2 and becomes 1.
            if (product & 1 << 13) product += 1 << 13;
            sum += product >> 14;
        }
        return sum;
    };
    Samples result;
    // Time runs in input samples with 15 bits of fraction. From 44100 to 16000 the step is 90317,
    // or about 2.756 samples.
    const auto timeStep = static_cast<long long>(32768 / factor + 0.5);
    for (long long t = 0; t < static_cast<long long>(samples.size()) << 15; t += timeStep) {
        const int phase = static_cast<int>(t & 32767);
        // The distances to the left and right neighbour add up to one sample: a phase of 8192
        // leaves 24576 for the right side.
        const int sum = wing(t >> 15, phase, -1) + wing((t >> 15) + 1, -phase & 32767, 1);
        const int value = std::clamp((sum >> 2) * scale >> 13, -32768, 32767);
        // The output starts with zeros for as long as the filter reaches back before the first
        // sample. At half the rate reach is 48, which makes 24 zeros.
        const bool isMasked = static_cast<int>(result.size()) < static_cast<int>(reach * factor);
        result.push_back(isMasked ? short{0} : static_cast<short>(value));
    }
    return result;
}

TEST(SampleStreamResampler, equalsTheFilterTakenSampleBySample) {
    std::minstd_rand random(1);
    Samples samples;
    for (int i = 0; i < 5000; ++i) samples.push_back(static_cast<short>(random()));
    for (const auto& [from, to] : {std::pair{16000, 8000},
                                   {8000, 16000},
                                   {48000, 16000},
                                   {44100, 16000},
                                   {11025, 16000},
                                   {8000, 64000}}) {
        const Samples expected = slowlyResampled(samples, from, to);
        // The size of the reads must not change the result, whether they take single samples or
        // everything at once.
        for (const unsigned blockSize : {1u, 333u, 100000u}) {
            const Samples found = resampled(samples, from, to, blockSize);
            // The resampler may make one sample more, when the last block begins between two
            // samples.
            ASSERT_LE(found.size() - expected.size(), 1u) << from << " " << to;
            EXPECT_TRUE(std::equal(expected.begin(), expected.end(), found.begin()))
                << from << " " << to;
        }
    }
}

TEST(SampleStreamResampler, losesNoSampleOfAnyLength) {
    // The lengths lie around the filter's reach of 48 samples and the block of 800. At half the
    // rate an odd length rounds up, so 49 samples give 25.
    for (const unsigned n : {0u, 1u, 48u, 49u, 70u, 94u, 95u, 800u, 801u, 16000u}) {
        const Samples samples(n, 1000);
        EXPECT_EQ(resampled(samples, 16000, 8000).size(), (n + 1) / 2) << n;
        EXPECT_EQ(resampled(samples, 8000, 16000).size(), 2 * n) << n;
    }
    for (const int rate : {200, 400, 1000}) {
        const Samples found = resampled(Samples(32000, 1000), 16000, rate);
        EXPECT_EQ(found.size(), 2u * static_cast<unsigned>(rate));
        // Looks at the middle, far from the start and the end, where the filter lacks input.
        EXPECT_NEAR(found[found.size() / 2], 1000, 30) << rate;
    }
}

TEST(SampleStreamResampler, keepsTonesAndClipsLoudOnes) {
    const auto tone = [](double frequency, double amplitude, int rate) {
        Samples samples;
        for (int i = 0; i < rate; ++i) {
            const double x = amplitude * std::sin(2 * 3.14159265358979 * frequency * i / rate);
            samples.push_back(static_cast<short>(std::clamp(x, -32768.0, 32767.0)));
        }
        return samples;
    };
    for (const auto& [from, to] : {std::pair{16000, 8000}, {8000, 16000}, {44100, 16000}}) {
        const Samples found = resampled(tone(440, 10000, from), from, to);
        const Samples expected = tone(440, 10000, to);
        // Comparing equal positions also shows that the output isn't delayed. The 200 samples at
        // each end are left out, because the filter has no full input there.
        for (std::size_t i = 200; i < expected.size() - 200; ++i) {
            ASSERT_NEAR(found[i], expected[i], 120) << from << " " << to << " " << i;
        }
    }
    // The tone is cut off at the 16-bit limits, and filtering it can overshoot them. A result that
    // wrapped around instead of being clipped would have the wrong sign.
    const Samples loud = resampled(tone(300, 100000, 16000), 16000, 8000);
    const Samples expected = tone(300, 100000, 8000);
    for (std::size_t i = 200; i < expected.size() - 200; ++i) {
        if (std::abs(expected[i]) > 30000) {
            ASSERT_GT(loud[i] * expected[i], 0) << i;
        }
    }
}

TEST(SampleStreamResampler, tellsWhatIsAvailable) {
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 250);
    const Ref<ISampleStream> stream = SampleStreamTools::resample(buffer.get(), 8000);
    EXPECT_EQ(stream->getFrameRate(), 8000u);
    EXPECT_EQ(stream->getStartTime(), 250);
    const Samples samples(1700, 1);
    buffer->writeBlocking(samples.data(), 1700);
    // At half the rate 1700 samples make 850, but 150 of these are held back while the source is
    // active.
    EXPECT_EQ(stream->available(), 700u);
    Samples block(10);
    stream->read(block.data(), 10);  // Takes a block of 800 samples, of which 704 are converted.
    // The first block gave 376 samples, of which 10 are read. The 900 still in the source would
    // make 450, less the 150 held back. Once the source has ended, all 450 count.
    EXPECT_EQ(stream->available(), 376u - 10u + 300u);
    buffer->deactivate();
    EXPECT_EQ(stream->available(), 376u - 10u + 450u);
}

TEST(SampleStreamResampler, refusesWhatItCannotDo) {
    const Ref<ISampleStream> source = new training::SampleVector({}, 8000);
    // With equal rates there is nothing to convert, and the source itself comes back.
    EXPECT_EQ(SampleStreamTools::resample(source.get(), 8000), source);
    // Each case breaks one rule. A rate of 64000 works in the test above, so the limit lies
    // between 8 and 8.5 times the source's rate. A negative rate is answered like one that is too
    // high.
    const struct {
        int rate;
        double rolloff, beta;
        const char* message;
    } cases[] = {
        {68000, 0.95, 5, "Maximum up-sampling factor exceeded."},
        {-1, 0.95, 5, "Maximum up-sampling factor exceeded."},
        {16000, 0.005, 5, "Rolloff needs to be in range [0.01, 1.0]"},
        {16000, 1.5, 5, "Rolloff needs to be in range [0.01, 1.0]"},
        {16000, 0.95, 0.5, "beta has to be >= 1.0"},
        {50, 0.95, 5, "IBUFFSIZE (or downsampling factor) is too small"},
        {0, 0.95, 5, "IBUFFSIZE (or downsampling factor) is too small"},
    };
    for (const auto& c : cases) {
        try {
            SampleStreamResampler::resample(source.get(), c.rate, c.rolloff, c.beta);
            ADD_FAILURE() << c.message;
        } catch (const IllegalArgumentException& e) {
            EXPECT_STREQ(e.message(), c.message);
        }
    }
}

}  // namespace
}  // namespace QEL
