#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "audio/SampleStreamScaled.h"
#include "audio/SampleStreamTools.h"
#include "audio/SpeechModifierVocoder.h"
#include "audio/SpeechModifierWSOLA.h"
#include "base/Exception.h"
#include "base/MessageOf.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

constexpr int kRate = 16000;

/// A tone of 200 Hz with overtones, like a voice.
std::vector<short> voice(int ms) {
    std::vector<short> samples;
    for (int i = 0; i < ms * kRate / 1000; ++i) {
        const double t = 2 * 3.14159265358979 * 200 * i / kRate;
        samples.push_back(static_cast<short>(6000 * std::sin(t) + 3000 * std::sin(2 * t) +
                                             1000 * std::sin(3 * t)));
    }
    return samples;
}

Ref<ISampleStream> voiceStream(int ms) { return new training::SampleVector(voice(ms), kRate); }

/// Returns the shortest period, in samples, at which the middle of the stream repeats itself.
int periodOf(const Array<short>& samples) {
    std::vector<double> scores(200);
    for (std::size_t lag = 20; lag < scores.size(); ++lag) {
        for (const short* x = &samples[samples.size() / 2]; x < samples.end() - 2000; ++x) {
            scores[lag] += x[0] * x[lag];
        }
    }
    const double enough = 0.8 * *std::max_element(scores.begin(), scores.end());
    const auto first =
        std::find_if(scores.begin(), scores.end(), [&](double x) { return x > enough; });
    return static_cast<int>(std::max_element(first, std::min(first + 30, scores.end())) -
                            scores.begin());
}

TEST(SpeechModifier, changesTheTempoAndKeepsThePitch) {
    for (const bool isVocoder : {false, true}) {
        for (const float speed : {0.4f, 0.8f, 1.0f, 1.5f, 2.0f}) {
            Ref<ISpeechModifier> modifier;
            if (isVocoder) {
                modifier = new SpeechModifierVocoder(512, 128);
            } else {
                modifier = new SpeechModifierWSOLA(512);
            }
            const Ref<ISampleStream> output = modifier->reset(voiceStream(2000).get());
            while (modifier->process(speed)) {
            }
            EXPECT_FALSE(output->isActive());
            const Array<short> samples = output->read(200000);
            // The length is less exact, since a steady sound can be cut one period earlier just as
            // well.
            EXPECT_NEAR(samples.size(), 32000 / speed, 32000 / speed * 0.12) << speed;
            EXPECT_NEAR(periodOf(samples), 80, 1) << speed << isVocoder;
            // The vocoder's phases drift apart, so its loudness isn't compared.
            if (isVocoder && speed != 1) continue;
            const short loudest = *std::max_element(samples.begin() + samples.size() / 4,
                                                    samples.end() - samples.size() / 4);
            EXPECT_NEAR(loudest, 7900, 600) << speed << isVocoder;
        }
    }
}

TEST(SpeechModifier, passesInputThroughAtItsOwnTempo) {
    const Ref<SpeechModifierWSOLA> modifier = new SpeechModifierWSOLA(1024);
    const Ref<ISampleStream> output = modifier->reset(voiceStream(1000).get());
    EXPECT_EQ(modifier->outputTime2inputTime(10), -1);
    while (modifier->process(1)) {
    }
    const Array<short> samples = output->read(20000);
    const std::vector<short> expected = voice(1000);
    ASSERT_EQ(samples.size(), 14848);
    // Begins after the first half of a window, which is lost.
    for (int i = 512; i < samples.size(); ++i) {
        ASSERT_NEAR(samples[i], expected[static_cast<std::size_t>(i) + 512], 40) << i;
    }
    EXPECT_EQ(modifier->getCurrentOutputTime(), 928);
    EXPECT_EQ(modifier->outputTime2inputTime(0), 0);
    EXPECT_EQ(modifier->outputTime2inputTime(33), 64);
    EXPECT_EQ(modifier->outputTime2inputTime(5000), 928);
}

TEST(SpeechModifier, survivesAnySizeSpeedAndEnd) {
    std::minstd_rand random(1);
    for (int round = 0; round < 300; ++round) {
        std::vector<short> samples(random() % 5000);
        for (short& x : samples) x = static_cast<short>(random());
        const unsigned rate = round % 3 ? 16000 : 1 + random() % 100000;
        const int size = 4 << random() % 8;
        const Ref<SpeechModifierWSOLA> modifier = new SpeechModifierWSOLA(size);
        modifier->reset(new training::SampleVector(samples, rate));
        while (
            modifier->process(0.1f + static_cast<float>(random() % 500) / (round % 2 ? 10 : 200))) {
        }
        if (size < 8 || samples.size() < static_cast<std::size_t>(size)) continue;
        const int hop = 1 + static_cast<int>(random()) % (size / 2 - 1);
        const Ref<SpeechModifierVocoder> vocoder = new SpeechModifierVocoder(size, hop);
        vocoder->reset(new training::SampleVector(samples, rate));
        for (int i = 0; i < 50 && vocoder->process(0.34f + static_cast<float>(random() % 26) / 10);
             ++i) {
        }
    }
}

TEST(SpeechModifier, refusesWhatItCannotDo) {
    EXPECT_EQ(messageOf([] { new SpeechModifierWSOLA(1000); }),
              "window size needs to be power of 2");
    EXPECT_EQ(messageOf([] { new SpeechModifierWSOLA(1); }), "window size needs to be power of 2");
    EXPECT_EQ(messageOf([] { new SpeechModifierVocoder(512, 256); }),
              "hop size too big for given window size\n");
    EXPECT_EQ(messageOf([] { new SpeechModifierVocoder(500, 100); }),
              "window size needs to be power of 2");
    const Ref<SpeechModifierWSOLA> wsola = new SpeechModifierWSOLA(512);
    const Ref<SpeechModifierVocoder> vocoder = new SpeechModifierVocoder(512, 128);
    EXPECT_EQ(messageOf([&] { wsola->process(1); }), "SpeechModifierWSOLA needs to be reset first");
    EXPECT_EQ(messageOf([&] { vocoder->process(1); }),
              "SpeechModifierVocoder needs to be reset first");
    wsola->reset(voiceStream(10).get());
    vocoder->reset(voiceStream(10).get());
    EXPECT_EQ(messageOf([&] { wsola->process(0.05f); }), "Speed value is too small");
    EXPECT_EQ(messageOf([&] { wsola->process(60); }), "Speed value is too big");
    EXPECT_EQ(messageOf([&] { vocoder->process(0.3f); }), "Speed value is too small");
    EXPECT_EQ(messageOf([&] { vocoder->process(1); }), "Reached premature end of stream");
    EXPECT_EQ(messageOf([&] { vocoder->getAnalysisShift(); }), "(null)");
    EXPECT_FALSE(wsola->process(50));
}

TEST(SampleStreamScaled, changesSpeedAlongTheSource) {
    const Ref<SampleStreamScaled> stream =
        SampleStreamScaled::construct(voiceStream(3000).get(), {0, 1000}, {8, 1}, 1);
    const struct {
        long long afterMs;
        float speed;
    } ramp[] = {{0, 8}, {880, 4}, {940, 2}, {1001, 1}};
    for (const auto& step : ramp) {
        stream->skipToTime(step.afterMs);
        EXPECT_EQ(stream->getSpeed(), step.speed) << step.afterMs;
    }
    EXPECT_EQ(stream->available(), 0u);
    EXPECT_NEAR(static_cast<double>(stream->getCurrentTime()), 1001, 20);
    EXPECT_NEAR(stream->skipFrames(100000), 31000, 2000);
    EXPECT_FALSE(stream->isActive());

    const auto speedOf = [](float speed, float factor) {
        return SampleStreamScaled::construct(voiceStream(1).get(), {0, 5}, {speed, -1}, factor)
            ->getSpeed();
    };
    EXPECT_EQ(speedOf(0.1f, 1), 0.3f);
    EXPECT_EQ(speedOf(80, 1), 50);
    EXPECT_EQ(speedOf(HUGE_VALF, 1), 50);
    EXPECT_EQ(speedOf(2, 1.5f), 3);
    EXPECT_EQ(messageOf([] { SampleStreamScaled::construct(voiceStream(1).get(), {0}, {}, 1); }),
              "Length of time-stamp and speed arrays have to match.");

    const Ref<SampleStreamScaled> closed =
        SampleStreamScaled::construct(voiceStream(1000).get(), {}, {}, 1);
    EXPECT_EQ(closed->read(500).size(), 500);
    closed->close();
    EXPECT_EQ(closed->read(500).size(), 0);

    const Ref<ISampleStream> part = SampleStreamTools::cut(
        SampleStreamTools::rescale(voiceStream(3000).get(), {0}, {2}).get(), 500, 1000);
    EXPECT_EQ(part->skipFrames(100000), 8000u);
}

TEST(SampleStreamWarped, changesThePitchAndKeepsTheDuration) {
    for (const float factor : {0.5f, 1.0f, 1.25f, 2.0f}) {
        const Array<short> samples =
            SampleStreamTools::warp(voiceStream(2000).get(), factor)->read(100000);
        EXPECT_NEAR(samples.size(), 32000, 2000) << factor;
        EXPECT_NEAR(periodOf(samples), 80 / factor, 2) << factor;
    }
    const Array<short> samples =
        SampleStreamTools::warp(voiceStream(4000).get(), {0, 1000}, {1, 2})->read(100000);
    EXPECT_NEAR(periodOf(samples), 40, 1);
    EXPECT_EQ(messageOf([] { SampleStreamTools::warp(voiceStream(1).get(), {0}, {}); }),
              "array size mismatch");
    EXPECT_EQ(messageOf([] { SampleStreamTools::warp(voiceStream(1).get(), {}, {}); }),
              "need at least one pair of time/warp settings");
    EXPECT_EQ(messageOf([] { SampleStreamTools::warp(voiceStream(1).get(), 3.5f); }),
              "Illegal warping factor");
    const Ref<SampleStreamWarped> warped = new SampleStreamWarped(1024);
    EXPECT_EQ(messageOf([&] { warped->process(1); }), "Currently inactive");
}

}  // namespace
}  // namespace QEL
