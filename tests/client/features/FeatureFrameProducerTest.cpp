#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "client/features/FeatureFrameProducer.h"
#include "client/link/OrvDsrcTools.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

std::vector<short> noise(int count, int amplitude) {
    std::minstd_rand random(3);
    std::vector<short> samples;
    for (int i = 0; i < count; ++i) {
        samples.push_back(static_cast<short>(
            static_cast<int>(random() % static_cast<unsigned>(2 * amplitude)) - amplitude));
    }
    return samples;
}

float readFloat(const char* p) {
    std::uint32_t bits = 0;
    for (int i = 0; i < 4; ++i) bits = bits << 8 | static_cast<unsigned char>(p[i]);
    return std::bit_cast<float>(bits);
}

/// Computes the cepstrum of a window in floating point, with the client's tables.
std::vector<double> expectedCepstrum(const short* x, int length, int fftSize, double maxFrequency,
                                     double lower, double upper) {
    using namespace std::numbers;
    const int binCount = fftSize / 2 + 1;
    double mean = 0;
    for (int i = 0; i < length; ++i) mean += x[i] / static_cast<double>(length);
    std::vector<double> power;
    for (int k = 0; k < binCount; ++k) {
        std::complex<double> sum = 0;
        for (int i = 0; i < length; ++i) {
            const double window = 0.54 - 0.46 * std::cos(2 * pi * i / (length - 1));
            sum += std::polar((x[i] - mean) * window, -2 * pi * k * i / fftSize);
        }
        power.push_back(std::norm(sum));
    }
    power.back() = power[power.size() - 2];

    const QEL::MelBank bank(30, binCount, maxFrequency / binCount, lower, upper - lower);
    std::vector<double> logs(30);
    for (int b = 0; b < 30; ++b) {
        auto bin = power.begin() + bank[b].first;
        for (const int weight : bank[b].weights)
            logs[static_cast<std::size_t>(b)] += *bin++ * weight / 32;
    }
    std::vector<double> cepstrum(12);
    for (int k = 0; k < 12; ++k) {
        for (int j = 0; j < 30; ++j) {
            // Values are rounded up to 1/512. The second half of the bands mirrors the first one.
            const double angle = pi * k * (std::min(j, 29 - j) + 0.5) / 30;
            const double sign = j >= 15 && k % 2 ? -1 : 1;
            const double cosine = sign * std::trunc(512 * std::cos(angle) + 0.5) / 512;
            cepstrum[static_cast<std::size_t>(k)] +=
                cosine * std::log(logs[static_cast<std::size_t>(j)]);
        }
    }
    return cepstrum;
}

TEST(FeatureFrameProducer, computesMelCepstra) {
    const struct {
        int rate, window, fftSize, maxFrequency, lower, upper;
    } cases[] = {{8000, 160, 256, 4000, 125, 3750},
                 {16000, 320, 512, 8000, 125, 7500},
                 {44100, 882, 1024, 22050, 125, 7500}};
    for (const auto& c : cases) {
        FeatureFrameProducer producer(c.rate, true, false);
        producer.resetFrames(false, 0);
        const std::vector<short> samples = noise(c.window, 12000);
        char record[50];
        ASSERT_EQ(producer.nextFrames(samples.data(), c.window, record), 48);
        const std::vector<double> expected =
            expectedCepstrum(samples.data(), c.window, c.fftSize, c.maxFrequency, c.lower, c.upper);
        for (int k = 0; k < 12; ++k) {
            EXPECT_NEAR(readFloat(record + 4 * k), expected[static_cast<std::size_t>(k)], 0.2)
                << c.rate << ' ' << k;
        }
    }
}

TEST(FeatureFrameProducer, makesTheSameRecordsEverywhere) {
    // The server must get the same for real speech, whatever pieces the audio comes in.
    const std::vector<short> speech = recordedSpeech(20);
    for (const int piece : {1, 77, 100000}) {
        FeatureFrameProducer producer(8000, true, false);
        producer.setDither(5);
        producer.resetFrames(true, 2);
        std::string records;
        for (int i = 0; i < static_cast<int>(speech.size()); i += piece) {
            const int n = std::min(piece, static_cast<int>(speech.size()) - i);
            std::vector<char> out(static_cast<std::size_t>(48 + 9 * (n / 80 + 1)));
            const int size = producer.nextFrames(speech.data() + i, n, out.data());
            records.append(out.data(), static_cast<std::size_t>(size));
        }
        EXPECT_EQ(records.size(), 48u + 9 * 689);
        char digest[16], text[33];
        OrvDsrcTools::md5_data(records.data(), static_cast<int>(records.size()), digest);
        EXPECT_STREQ(OrvDsrcTools::md5_data2string(digest, 16, text, 33),
                     "3867e1600b8132caf00a752818816d85")
            << piece;
    }
}

TEST(FeatureFrameProducer, beginsWithOneWindow) {
    const std::vector<short> samples = noise(20000, 1000);
    // Each case has the shift, the samples that the first frame needs, and those that the next one
    // needs.
    const int cases[][2] = {{160, 320}, {100, 320}, {320, 320}, {500, 320}, {1, 320}};
    for (const auto& [shift, first] : cases) {
        FeatureFrameProducer producer(16000, true, false);
        producer.setShiftN(shift);
        char out[64];
        for (int utterance = 0; utterance < 2; ++utterance) {
            producer.resetFrames(false, 0);
            EXPECT_EQ(producer.nextFrames(samples.data(), first - 1, out), 0) << shift;
            EXPECT_EQ(producer.nextFrames(samples.data() + first - 1, 1, out), 48) << shift;
            EXPECT_EQ(producer.nextFrames(samples.data() + first, shift - 1, out), 0) << shift;
            EXPECT_EQ(producer.nextFrames(samples.data() + first, 1, out), 48) << shift;
        }
    }
}

TEST(FeatureFrameProducer, survivesSettingsOfAServer) {
    const std::vector<short> samples = noise(16000, 30000);
    std::vector<char> expected(50 * 110), out(expected.size());
    FeatureFrameProducer untouched(16000, true, false);
    untouched.resetFrames(false, 0);
    const int size = untouched.nextFrames(samples.data(), 16000, expected.data());

    const int ignored[][4] = {{0, -1, 7000, 100}, {-5, 0, 500, 500}, {16001, 0, -7, -1}};
    for (const auto& [shift, maxFrequency, lower, upper] : ignored) {
        FeatureFrameProducer producer(16000, true, false);
        producer.setShiftN(shift);
        producer.setMelParameters(maxFrequency, lower, upper);
        producer.resetFrames(false, 0);
        EXPECT_EQ(producer.nextFrames(samples.data(), 16000, out.data()), size);
        EXPECT_EQ(out, expected) << shift;
    }
    const int extremes[][3] = {{-1, 0, 2147483647}, {1, 0, 1}, {8000, 7999, 8000}};
    for (const auto& [maxFrequency, lower, upper] : extremes) {
        FeatureFrameProducer producer(16000, true, true);
        producer.setMelParameters(maxFrequency, lower, upper);
        producer.setDither(2147483647);
        producer.resetFrames(true, 2);
        EXPECT_GT(producer.nextFrames(samples.data(), 16000, out.data()), 0);
        // This takes effect only at the next reset.
        producer.setShiftN(16000);
        EXPECT_GT(producer.nextFrames(samples.data(), 1600, out.data()), 0);
    }
}

/// Short pulses at a regular distance, like those of vocal cords.
std::vector<short> pulses(int count, int period, int rate) {
    std::vector<short> samples(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) {
        const double t = i % period * 16000.0 / rate;
        samples[static_cast<std::size_t>(i)] =
            static_cast<short>(8000 * std::exp(-t / 12.0) * std::cos(t * 0.3));
    }
    return samples;
}

TEST(PitchTracker, findsThePeriodOfVoices) {
    for (const int rate : {8000, 11025, 16000, 44100}) {
        for (const int hertz : {100, 150, 200, 300}) {
            const int shift = rate / 100;
            const int period = rate / hertz;
            const std::vector<short> samples = pulses(rate, period, rate);
            PitchTracker tracker(rate, shift, 0);
            tracker.lookAheadMs = 250;
            tracker.exactSearch = true;
            for (int utterance = 0; utterance < 2; ++utterance) {
                tracker.resetFrames();
                int call = 0;
                for (; call < 27; ++call) {
                    ASSERT_LT(tracker.nextFrame(samples.data() + call * shift), 0);
                    ASSERT_GT(tracker.getCorrelation(), 1e30f);
                }
                int matches = 0;
                for (; call < 100; ++call) {
                    const int found = tracker.nextFrame(samples.data() + call * shift);
                    ASSERT_GE(found, 0);
                    matches += std::abs(found - period) <= std::max(period / 20, 3);
                }
                EXPECT_GT(matches, 60) << rate << ' ' << hertz;
                EXPECT_GT(tracker.getCorrelation(), 0.2f) << rate << ' ' << hertz;
            }
        }
    }
}

TEST(PitchTracker, looksOnlyAmongItsCandidates) {
    const std::vector<short> samples = pulses(16000, 100, 16000);
    PitchTracker tracker(16000, 160, 0);
    tracker.exactSearch = true;
    tracker.nextFrame(samples.data());
    tracker.setCandidates(15, 25);
    for (int call = 0; call < 100; ++call) {
        const int found = tracker.nextFrame(samples.data() + call * 160);
        EXPECT_TRUE(found < 0 || found >= 145) << found;
    }
}

TEST(PitchTracker, canCorrelateAtOnce) {
    const std::vector<short> samples = pulses(16000, 100, 16000);
    for (const bool half : {false, true}) {
        PitchTracker tracker(16000, 160, 0);
        tracker.exactSearch = true;
        for (int call = 0; call < 100; ++call) {
            const short* shift = samples.data() + call * 160;
            const int found = half ? tracker.nextFrame_LX_half(shift) : tracker.nextFrame_LX(shift);
            if (call < 3) {
                EXPECT_LT(found, 0);
            } else {
                EXPECT_EQ(found, 100);
            }
        }
        EXPECT_GT(tracker.getCorrelation(), 0.95f);
    }
}

}  // namespace
}  // namespace ORV
