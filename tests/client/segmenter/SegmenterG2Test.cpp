/*
 * Feeds synthetic tones, noise and recorded speech to a SegmenterG2 and checks which utterances it
 * reports, where they lie and which audio it hands out. Samples are encoded to bytes and passed to
 * segment(), which collects the utterances and a string of events: S for a start, E for an end, L
 * for an utterance over maxTime, l for a clipped one. Tests that look into a running segmenter, or
 * react in a listener, call resume() and then feed() instead. Settings come before resume(),
 * because a running segmenter refuses them. Times are in milliseconds.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

/// A tone at 8 kHz whose loudness changes like that of speech. It begins with a louder wave, so
/// that the rest doesn't count as clipped.
std::string voice(int ms, int amplitude) {
    // Eight samples make a millisecond, so 1000 ms are 8000 samples. An amplitude of 0 gives pure
    // silence of the wanted length.
    std::vector<short> samples(static_cast<std::size_t>(ms * 8));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const auto t = static_cast<double>(i);
        // A wave of sin(t * 0.7) lasts about nine samples, so just the first wave gets the factor
        // 1.1. After it, the factor swings between 0.05 and 1 with a period of 2000 samples, which
        // makes four syllables a second. Even an amplitude of 30000 fits into a short: the highest
        // product is 33000 * sin(1.4), about 32520.
        const double syllable =
            i < 9 ? 1.1 : 0.05 + 0.95 * std::abs(std::cos(t / 8000 * 3.14159 * 4));
        samples[i] = static_cast<short>(amplitude * syllable * std::sin(t * 0.7));
    }
    return encode(samples, 1);
}

TEST(SegmenterG2, cutsSpeechAtItsPauses) {
    for (const int noise : {0, 40, 200}) {
        SegmenterG2 segmenter(8000, 1, nullptr);
        const Utterances heard = segment(segmenter, encode(recordedSpeech(noise), 1));
        ASSERT_EQ(heard.events, "SESE") << noise;
        const int borders[][2] = {{1055, 2021}, {3666, 5523}};
        for (int i = 0; i < 2; ++i) {
            // The start is expected 200 ms before the speech, which is the default preForcedTime.
            // For the first utterance, 705 to 1005 ms will do. The end may be late because a pause
            // has to last for postTime, by default 600 ms, before it counts.
            EXPECT_NEAR(heard.all[i].startMs, borders[i][0] - 200, 150) << noise;
            EXPECT_GT(heard.all[i].endMs, borders[i][1] - 100) << noise;
            EXPECT_LT(heard.all[i].endMs, borders[i][1] + 800) << noise;
        }
    }
}

// Types 1 and 2 have two bytes a sample, 3 and 4 have one, hence 16 or 8 bytes a millisecond.
// Pieces of 1 and 333 bytes split two-byte samples, so the segmenter has to keep half a sample
// until the next call.
TEST(SegmenterG2, handsOutItsInputWhateverThePieces) {
    for (const int type : {1, 2, 3, 4}) {
        const std::string bytes = encode(recordedSpeech(40), type);
        const std::size_t bytesPerMs = type < 3 ? 16 : 8;
        for (const std::size_t piece : {1, 333, 100000}) {
            SegmenterG2 segmenter(8000, type, nullptr);
            const Utterances heard = segment(segmenter, bytes, piece);
            ASSERT_EQ(heard.events, "SESE") << type;
            for (const auto& u : heard.all) {
                const std::size_t start = static_cast<std::size_t>(u.startMs) * bytesPerMs;
                const std::size_t end = static_cast<std::size_t>(u.endMs) * bytesPerMs;
                // Times and audio must agree to the byte. In type 1, an utterance from 820 to 2600
                // ms has to equal the bytes from 13120 to 41600.
                EXPECT_TRUE(u.audio == bytes.substr(start, end - start)) << type << ' ' << piece;
            }
        }
    }
}

// The voice begins at 1000 ms, and its first frame of 20 ms ends at 1020 ms. Less the default
// preForcedTime of 200 ms, this gives 820 ms.
TEST(SegmenterG2, startsBeforeTheAttack) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    const Utterances heard =
        segment(segmenter, voice(1000, 0) + voice(1000, 10000) + voice(1000, 0));
    ASSERT_EQ(heard.events, "SE");
    // The variation of the volume rises with frame 51, the first loud one. The utterance begins 10
    // frames earlier.
    EXPECT_EQ(heard.all[0].startMs, 41 * 20);
}

// Some hosts listen for days. These settings are for a quiet room.
TEST(SegmenterG2, hearsQuietSpeechInOnePieceMinutesAfterABang) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setProperties("threshold=500 attackThreshold=4000 outThreshold=3000 mvThreshold=10");
    // The quiet voice is about 31 dB below the bang. If the bang had raised the thresholds for
    // good, the voice would be missed or cut up.
    const Utterances heard =
        segment(segmenter, voice(1000, 0) + voice(300, 30000) + voice(240000, 0) +
                               voice(2000, 800) + voice(2000, 0));
    ASSERT_EQ(heard.events, "SESE");
    // The quiet voice lasts from 1000 + 300 + 240000 = 241300 ms to 243300 ms, and one utterance
    // has to cover it.
    EXPECT_LE(heard.all[1].startMs, 241300);
    EXPECT_GE(heard.all[1].endMs, 243200);
}

// For example, somebody turns on a tap. The settings are for a quiet room.
TEST(SegmenterG2, hearsSpeechBesideNoiseThatBeginsLater) {
    // The fixed seed repeats the same random numbers in each run. The standard leaves the
    // algorithm of normal_distribution open, though, so the samples can differ between libraries,
    // and the limits below need some room.
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 400);
    const std::string word = voice(1000, 4000);
    std::vector<short> samples(8000 * 40);
    for (std::size_t i = 8000 * 3; i < samples.size(); ++i) {
        short spoken = 0;
        const std::size_t second = i / 8000;
        // Words of one second begin at 20, 25, 30 and 35 s. Since word holds bytes, sample i %
        // 8000 is found at twice that index.
        if (second >= 20 && second % 5 == 0) std::memcpy(&spoken, &word[i % 8000 * 2], 2);
        samples[i] = static_cast<short>(spoken + static_cast<int>(noise(random)));
    }
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setMaxTime(30000);
    segmenter.setProperties(
        "threshold=500 attackThreshold=4000 outThreshold=3000 mvThreshold=10 volumeFactor100=800");
    const Utterances heard = segment(segmenter, encode(samples, 1));
    ASSERT_EQ(heard.events, "SESESESESE");  // The first utterance is the beginning of the noise.
    // For i = 1, the word lasts from 20000 to 21000 ms. Its utterance should begin near 19800 ms
    // and end between 21000 and 21800 ms.
    for (int i = 1; i < 5; ++i) {
        EXPECT_NEAR(heard.all[i].startMs, 15000 + 5000 * i - 200, 100);
        EXPECT_NEAR(heard.all[i].endMs, 16000 + 5000 * i + 400, 400);
    }
    // This speech is quieter than the noise was, which has ended.
    const std::string quiet = voice(600, 0) + voice(1000, 800) + voice(1500, 0);
    // This is the same segmenter in a second run, so a noise level kept from the first one would
    // show here.
    EXPECT_EQ(segment(segmenter, quiet).events, "SE");
}

// A fan is louder by 4 dB every two seconds. The settings are for a quiet room.
TEST(SegmenterG2, takesAFanForSpeechOnlyAtFirst) {
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 700);
    std::vector<short> samples(8000 * 60);
    for (std::size_t i = 8000 * 3; i < samples.size(); ++i) {
        // The factor goes from 1.0 up to 1.6 and back within 16000 samples, which are two seconds.
        // A ratio of 1.6 is the 4 dB.
        const float swell = 1.3f + 0.3f * std::sin(static_cast<float>(i % 16000) * 3.14159f / 8000);
        samples[i] = static_cast<short>(swell * noise(random));
    }
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setProperties("threshold=500 attackThreshold=4000 outThreshold=3000 mvThreshold=10");
    // The onset of the fan may pass for speech once. After that, its swelling must not start
    // another utterance in almost a minute.
    EXPECT_LE(segment(segmenter, encode(samples, 1)).all.size(), 1u);
}

TEST(SegmenterG2, raisesThresholdsByNoMoreThanTheNoise) {
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 1000);
    std::vector<short> samples(8000 * 10);
    for (short& sample : samples) sample = static_cast<short>(noise(random));
    for (const int base : {0, 4096}) {
        SegmenterG2 segmenter(8000, 1, nullptr);
        segmenter.setOutThreshold(base);
        segmenter.setNoiseLevelBase(base);
        // feed() needs a segmenter that is already running, and the setters above have to come
        // before that.
        segmenter.resume();
        feed(segmenter, encode(samples, 1), 3200);
        // ln(1 + 8192 * (1000 / 32768)^2) * 4096
        EXPECT_NEAR(segmenter.getThreshold(), 6144 + 8827 - base, 500);
    }
}

// The voice goes on from 1000 to 26000 ms. If the segmenter took such a long sound for background
// noise, the threshold would rise above the voice and the utterance would end early.
TEST(SegmenterG2, takesSpeechWithoutAPauseForNoNoise) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setProperties("threshold=500 attackThreshold=4000 outThreshold=3000 mvThreshold=10");
    const Utterances heard =
        segment(segmenter, voice(1000, 0) + voice(25000, 4000) + voice(2000, 0));
    ASSERT_EQ(heard.events, "SE");
    EXPECT_GE(heard.all[0].endMs, 26000);
}

TEST(SegmenterG2, hearsAllOfSomebodyWhoReadsAloudBesideNoise) {
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 600);
    std::vector<short> samples(8000 * 30);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        // Every other phrase is quieter, and each ends with a pause of 0.2 s.
        const int amplitude = i / 8000 % 2 == 0 ? 4000 : 2000;
        // From the third second on, each second has 6400 samples of speech and 1600 of noise
        // alone. The pauses are shorter than the default postTime of 600 ms, so they must not end
        // the utterance, nor may the louder phrases make the quieter ones count as noise.
        const double spoken = i > 16000 && i % 8000 < 6400 ? amplitude * std::sin(0.7 * i) : 0;
        samples[i] = static_cast<short>(spoken + noise(random));
    }
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setProperties("threshold=7000 attackThreshold=7000 outThreshold=6000 mvThreshold=10");
    const Utterances heard = segment(segmenter, encode(samples, 1));
    EXPECT_EQ(heard.events, "SE");
    // The last phrase lasts from 29000 to 29800 ms, so the utterance has to reach into it.
    EXPECT_GE(heard.all[0].endMs, 29000);
}

TEST(SegmenterG2, tellsTheTimeAtAnyRate) {
    // voice() counts eight samples a millisecond, so the silence has 800000 samples, about 72.6 s
    // at 11025 Hz. If 220 samples counted as 20 ms, the error would grow to about 165 ms by then.
    const std::string bytes = voice(100000, 0) + voice(1500, 10000) + voice(1500, 0);
    // At this rate, frames last a little less than 20 ms.
    SegmenterG2 segmenter(11025, 1, nullptr);
    const Utterances heard = segment(segmenter, bytes);
    ASSERT_EQ(heard.events, "SE");
    // The loud part occurs only once in the input, so find() gives the true place of the audio.
    // Two bytes a sample make 22.05 bytes a millisecond.
    const auto start = static_cast<double>(bytes.find(heard.all[0].audio));
    EXPECT_NEAR(heard.all[0].startMs, start / 22.05, 1);
}

TEST(SegmenterG2, endsLongUtterancesOnce) {
    // This holds for all limits, even when only the end of the utterance exceeds the limit.
    for (int maxTime = 1000; maxTime < 2600; maxTime += 100) {
        for (const int order : {0, 1}) {
            SegmenterG2 segmenter(8000, 1, nullptr);
            const std::string text = "maxTime=" + std::to_string(maxTime) +
                                     " audioEndedEventOrder=" + std::to_string(order);
            // The result is 1 and not 2 because audioEndedEventOrder takes effect but isn't
            // counted.
            EXPECT_EQ(segmenter.setProperties(text.c_str()), 1);
            const Utterances heard =
                segment(segmenter, voice(500, 0) + voice(1500, 10000) + voice(1500, 0));
            const bool isLong = heard.events.size() > 2;
            // The order decides whether L comes after the end or before it. In both cases there is
            // one E, and the rest of the voice starts no second utterance.
            EXPECT_EQ(heard.events, !isLong ? "SE" : order ? "SLE" : "SEL") << maxTime;
            EXPECT_LE(heard.all[0].audio.size() / 16, maxTime) << maxTime;
            // From 1400 ms on, the utterance may or may not exceed the limit, so either result
            // will do. Below that, it has to.
            EXPECT_TRUE(isLong || maxTime >= 1400) << maxTime;
        }
    }
}

// With minTime=2000, the voice must go on for long before it counts as an utterance. The audio
// from preForcedTime before the attack, here from 520 ms, has to be kept until then.
TEST(SegmenterG2, losesNothingBeforeALateStart) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    EXPECT_EQ(segmenter.setProperties("minTime=2000 preTime=1000 preForcedTime=500"), 3);
    const std::string bytes = voice(1000, 0) + voice(3000, 10000) + voice(1500, 0);
    const Utterances heard = segment(segmenter, bytes);
    ASSERT_EQ(heard.events, "SE");
    EXPECT_EQ(heard.all[0].startMs, 1020 - 500);
    const auto start = static_cast<std::size_t>(heard.all[0].startMs) * 16;
    EXPECT_TRUE(heard.all[0].audio == bytes.substr(start, heard.all[0].audio.size()));
    EXPECT_EQ(heard.all[0].audio.size(), static_cast<std::size_t>(heard.all[0].endMs) * 16 - start);
}

// The limit ends the first utterance within the first burst, which goes on until 2000 ms. The
// second burst begins at 2400 ms, so its start at 1820 ms reaches back into the first burst,
// behind the audio already handed out.
TEST(SegmenterG2, startsBeforeTheAttackAfterALongUtteranceToo) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    segmenter.setPrePostMinTime(600, 600, 100, 100, 200);
    segmenter.setMaxTime(1000);
    const Utterances heard =
        segment(segmenter, voice(500, 0) + voice(1500, 10000) + voice(400, 0) + voice(300, 10000));
    ASSERT_EQ(heard.events, "SELSE");
    EXPECT_EQ(heard.all[1].startMs, 2400 + 20 - 600);
}

TEST(SegmenterG2, reportsClippedSpeech) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    std::string square;
    // Four samples of 32767 and four of -32768 take turns. The low one begins with a zero byte, so
    // its length has to be given, or the string would be empty.
    for (int i = 0; i < 8000; ++i) square += i / 4 % 2 ? "\xFF\x7F" : std::string("\0\x80", 2);
    EXPECT_EQ(segment(segmenter, voice(500, 0) + square + voice(1500, 0)).events, "SEl");
    EXPECT_GT(segmenter.getSNR(3), 1000);
}

TEST(SegmenterG2, stopsWhenTheListenerSuspendsIt) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    Utterances heard;
    heard.suspendAtEnd = &segmenter;
    segmenter.setSegmenterListener(&heard);
    segmenter.resume();
    // The first piece holds 12.5 s and thus both utterances. The segmenter is suspended in the
    // middle of a call and has to drop the rest of that piece.
    feed(segmenter, encode(recordedSpeech(40), 1), 200000);
    EXPECT_EQ(heard.events, "SE");
    EXPECT_FALSE(segmenter.isActive());
    EXPECT_EQ(segmenter.getVolume(), 0);
    // Without another resume(), even loud data must have no effect.
    feed(segmenter, voice(1000, 10000), 3200);
    EXPECT_EQ(heard.events, "SE");
}

TEST(SegmenterG2, canBeSuspendedWhenAnUtteranceStarts) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    struct : Utterances {
        void audioStarted(int timeMs) override {
            // The base class has to note the start first, because suspend() reports the end of the
            // utterance before it returns.
            Utterances::audioStarted(timeMs);
            segmenter->suspend();
        }
        SegmenterG2* segmenter;
    } heard;
    // The pointer has no value until here, so it must be set before the first data arrive.
    heard.segmenter = &segmenter;
    segmenter.setSegmenterListener(&heard);
    segmenter.resume();
    const std::string bytes = voice(1000, 0) + voice(1000, 10000);
    feed(segmenter, bytes, 3200);
    ASSERT_EQ(heard.events, "SE");
    const auto start = static_cast<std::size_t>(heard.all[0].startMs) * 16;
    EXPECT_TRUE(heard.all[0].audio == bytes.substr(start, heard.all[0].audio.size()));
}

TEST(SegmenterG2, closesAnOpenUtteranceWhenSuspended) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    const std::string bytes = voice(500, 0) + voice(1000, 10000);
    const Utterances heard = segment(segmenter, bytes);
    ASSERT_EQ(heard.events, "SE");
    // The input ends in the middle of the voice, at 500 + 1000 ms. The utterance is closed there
    // without waiting for a pause.
    EXPECT_EQ(heard.all[0].endMs, 1500);
    EXPECT_EQ(heard.all[0].audio.size(),
              static_cast<std::size_t>(1500 - heard.all[0].startMs) * 16);
}

TEST(SegmenterG2, takesSettings) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    const char* const defaults =
        "preTime=400 preForcedTime=200 postTime=600 postForcedTime=100 minTime=200 maxTime=0 "
        "threshold=6144 attackThreshold=6144 outThreshold=6144 mvThreshold=50 tooLoudVolume=0 "
        "tooLoudThreshold=0 speechStartMinTime=60 speechEndMinTime=600 decayThreshold100=20 "
        "smoothingTime=20 smoothingTime4mv=200 smoothingTime4noiseVolume=20 noisePoolSize=600 "
        "noiseLevelUpdateMVThreshold=50 outputAdjustedSignal=0 audioEndedEventOrder=0 decayTime=0 "
        "decayIntervalTime=1500 decayFactor100=50 volumeFilteringLow=0 volumeFilteringHigh=600 "
        "volumeFactor100=100 noiseLevelBase=0";
    EXPECT_STREQ(segmenter.getProperties(), defaults);

    // The cases run in order on one segmenter, so each starts from the settings that the one
    // before left. The count tells how many settings were accepted, and result need only be a part
    // of the text from getProperties().
    const struct {
        const char* text;
        int count;
        const char* result;
    } cases[] = {
        {"minTime=10 decayFactor100=150 unknown=1 preTime= threshold=-5 x", 0, defaults},
        {"audioEndedEventOrder=1", 0, "audioEndedEventOrder=1"},
        {"audioEndedEventOrder=0", 0, defaults},
        {"\tpostTime=+0.7e3\r\nmaxTime=30000", 2, "speechEndMinTime=700"},
        {"threshold=1e12", 1, " threshold=2147483647"},
        {"speechStartMinTime=40000", 0, "speechStartMinTime=60"},
        {"preForcedTime=900", 1, "preForcedTime=400"},
    };
    // Malformed, unknown and forbidden values leave the old ones in place. Others are adapted:
    // 1e12 becomes the highest int, and a preForcedTime of 900 is lowered to the preTime of 400. A
    // postTime of 0.7e3 also sets speechEndMinTime to 700.
    for (const auto& c : cases) {
        EXPECT_EQ(segmenter.setProperties(c.text), c.count) << c.text;
        EXPECT_NE(std::string(segmenter.getProperties()).find(c.result), std::string::npos)
            << c.text;
    }
    // With the highest settings, no calculation may overflow.
    segment(segmenter, voice(300, 10000));

    segmenter.resume();
    EXPECT_EQ(segmenter.setProperties("minTime=100"), 0);
}

TEST(SegmenterG2, measuresLevels) {
    SegmenterG2 segmenter(8000, 1, nullptr);
    EXPECT_EQ(segmenter.getSNR(0), 0);
    EXPECT_EQ(segmenter.getThreshold(), 6144 + 512);
    segmenter.resume();
    // The second tone has 100 times the amplitude of the first, which is 40 dB.
    feed(segmenter, voice(1000, 100) + voice(500, 10000), 3200);
    EXPECT_NEAR(segmenter.getSNR(0), 40, 2);
    EXPECT_NEAR(segmenter.getSNR(2), 34, 2);
    // ln(1 + 8192 * (10000 / 32768)^2 / 2) * 4096
    EXPECT_NEAR(segmenter.getVolume(), 24343, 200);

    SegmenterG2 deaf(16000, 1, nullptr);
    EXPECT_EQ(deaf.setProperties("volumeFilteringLow=1"), 1);
    // At 16000 Hz, the tone of voice() lies at about 1780 Hz, far above the default
    // volumeFilteringHigh of 600. With volumeFilteringLow set, it must not be heard.
    EXPECT_EQ(segment(deaf, voice(1000, 0) + voice(1000, 10000)).events, "");

    SegmenterG2 noRate(40, 1, nullptr);
    noRate.resume();
    // At 40 Hz, 20 ms are less than one sample. There is nothing to compare here: the test passes
    // if the call returns.
    noRate.addData("1234", 4);
}

}  // namespace
}  // namespace ORV
