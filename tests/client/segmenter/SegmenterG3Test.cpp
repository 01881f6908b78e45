/*
 * Checks SegmenterG3 as a whole and the parts beneath it: the producer of feature frames, the
 * dictionaries of known sounds and the unit that turns a measured value into a score. The whole
 * segmenter gets recorded speech through segment(), and the tests compare the events and the audio
 * with the input. The parts are driven directly, one frame after another, and they keep state
 * between calls, so the order of the calls matters. Windows advance by 10 ms, which are 160 bytes
 * at 8 kHz with two bytes a sample.
 */
#include <gtest/gtest.h>

#include "base/TempDir.h"
#include "client/segmenter/SegmenterG3.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

TEST(SegmenterG3, cutsSpeechAtItsPauses) {
    for (const int noise : {0, 40, 200}) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        const Utterances heard = segment(segmenter, encode(recordedSpeech(noise), 1));
        ASSERT_EQ(heard.events, "SESE") << noise;
        const int borders[][2] = {{1055, 2021}, {3666, 5523}};
        for (int i = 0; i < 2; ++i) {
            // The first utterance may begin between 655 and 1105 ms and end between 1971 and 3221
            // ms. The second can't begin before 3266 ms, so the limits for the two never overlap.
            EXPECT_GT(heard.all[i].startMs, borders[i][0] - 400) << noise;
            EXPECT_LT(heard.all[i].startMs, borders[i][0] + 50) << noise;
            EXPECT_GT(heard.all[i].endMs, borders[i][1] - 50) << noise;
            EXPECT_LT(heard.all[i].endMs, borders[i][1] + 1200) << noise;
        }
    }
}

TEST(SegmenterG3, handsOutItsInputWhateverThePieces) {
    for (const int type : {1, 2, 3, 4}) {
        std::string bytes = encode(recordedSpeech(40), type);
        // In mu-law, -0 is decoded as 0, which has another code.
        if (type == 3) std::replace(bytes.begin(), bytes.end(), '\x7F', '\xFF');
        const std::size_t bytesPerMs = type < 3 ? 16 : 8;
        for (const std::size_t piece : {1, 333, 100000}) {
            SegmenterG3 segmenter(8000, type, nullptr, nullptr);
            const Utterances heard = segment(segmenter, bytes, piece);
            ASSERT_EQ(heard.events, "SESE") << type;
            for (const auto& u : heard.all) {
                const std::size_t start = static_cast<std::size_t>(u.startMs) * bytesPerMs;
                // The length is taken from the audio itself here, so a wrong end and wrong bytes
                // fail in different checks.
                EXPECT_TRUE(u.audio == bytes.substr(start, u.audio.size())) << type << ' ' << piece;
                // The audio ends with the last window.
                EXPECT_EQ(start + u.audio.size(), static_cast<std::size_t>(u.endMs) * bytesPerMs);
            }
        }
    }
}

// The border between two utterances is found when the first one has already got some audio behind
// it.
TEST(SegmenterG3, losesNothingWhereItCuts) {
    const std::string bytes = encode(recordedSpeech(40), 1);
    for (const int mode : {0, 1, 2}) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        segmenter.setProperties(
            ("maxOutputTime=500 cutAtScoreBottom=" + std::to_string(mode)).c_str());
        const Utterances heard = segment(segmenter, bytes);
        int cutN = 0, end = 0;
        for (const auto& u : heard.all) {
            EXPECT_LT(u.startMs, u.endMs) << mode;
            // A start less than 500 ms behind the last end counts as a cut, a later one as a real
            // pause. The first utterance has no predecessor, hence end > 0.
            if (u.startMs < end + 500 && end > 0) {
                // After a cut, the next utterance has to begin exactly one window behind the
                // reported end.
                EXPECT_EQ(u.startMs, end + 10) << mode;
                ++cutN;
            }
            end = u.endMs;
        }
        // Without this, the test would also pass if the segmenter never cut anything.
        EXPECT_GE(cutN, 10) << mode;
    }
}

// When there is nothing behind a forced end, the end must be reported at once.
TEST(SegmenterG3, endsAtTheLimitOfItsOutput) {
    // With no time added before or after the speech, no later audio is needed to finish an
    // utterance, so the length shows the plain limit.
    SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
    segmenter.setProperties("preTime=0 preForcedTime=0 postForcedTime=0 maxOutputTime=500");
    const Utterances heard = segment(segmenter, encode(recordedSpeech(40), 1));
    ASSERT_GE(heard.all.size(), 2u);
    // These are the 500 ms of maxOutputTime and one window of 10 ms.
    EXPECT_EQ(heard.all[0].endMs - heard.all[0].startMs, 510);
}

TEST(SegmenterG3, tellsTheTimeAtAnyRate) {
    std::vector<short> samples;
    // Each sample is repeated three times, which turns 8000 Hz into 24000 Hz. At 22050 Hz, the
    // same samples are just slower speech, but 10 ms are 220.5 samples there, so times can't be
    // counted in whole windows of 10 ms.
    for (const short x : recordedSpeech(40)) samples.insert(samples.end(), 3, x);
    const std::string bytes = encode(samples, 1);
    for (const int rate : {22050, 24000}) {
        SegmenterG3 segmenter(rate, 1, nullptr, nullptr);
        const Utterances heard = segment(segmenter, bytes);
        ASSERT_FALSE(heard.all.empty());
        // Two bytes a sample make rate * 2 / 1000 bytes a millisecond, for example 44.1 at 22050
        // Hz.
        const double bytesPerMs = rate / 500.0;
        for (const auto& u : heard.all) {
            EXPECT_NEAR(u.startMs, static_cast<double>(bytes.find(u.audio)) / bytesPerMs, 1);
            EXPECT_NEAR(u.endMs - u.startMs, static_cast<double>(u.audio.size()) / bytesPerMs, 1);
        }
    }
}

TEST(SegmenterG3, handsOutFeatureFrames) {
    // Sizes in bytes of the first frame of an utterance and of each later one. They are the same
    // for 4 and 0x14, while 8 and 0x18 begin with a longer one.
    const struct {
        int type;
        std::size_t first, next;
    } cases[] = {{4, 19, 19}, {0x14, 21, 21}, {8, 48, 8}, {0x18, 48, 9}};
    const std::string bytes = encode(recordedSpeech(40), 2);
    for (const auto& c : cases) {
        SegmenterG3 segmenter(8000, 2, nullptr, nullptr);
        segmenter.setOutDataType(c.type);
        // Type 3 is refused, and the type set before has to stay.
        segmenter.setOutDataType(3);
        EXPECT_EQ(segmenter.getOutDataType(), c.type);
        const Utterances heard = segment(segmenter, bytes);
        ASSERT_EQ(heard.events, "SESE");
        for (const auto& u : heard.all) {
            const std::size_t frameCount = u.audio.size() / 160;
            // There is one frame for each window of 160 bytes. With type 8, an utterance of 100
            // windows gives 48 + 99 * 8 = 840 bytes.
            EXPECT_EQ(u.frames.size(), c.first + (frameCount - 1) * c.next) << c.type;
            const std::size_t start = static_cast<std::size_t>(u.startMs) * 16;
            EXPECT_TRUE(u.audio == bytes.substr(start, u.audio.size()));
        }
    }
}

TEST(SegmenterG3, endsLongUtterancesOnce) {
    const std::string bytes = encode(recordedSpeech(40), 1);
    for (int maxTime = 800; maxTime < 3200; maxTime += 100) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        segmenter.setMaxTime(maxTime);
        const Utterances heard = segment(segmenter, bytes);
        std::string events = heard.events;
        // Without the L events, the rest must look as if there were no limit: an utterance that is
        // too long ends once and isn't split.
        std::erase(events, 'L');
        EXPECT_EQ(events, "SESE") << maxTime;
        // Below 1300 ms, both utterances are too long, which adds two L events. Above 2900 ms,
        // none is. In between, the number is compared with itself, so any will do.
        EXPECT_EQ(heard.events.size(), maxTime < 1300   ? 6u
                                       : maxTime > 2900 ? 4u
                                                        : heard.events.size());
        for (const auto& u : heard.all) {
            EXPECT_LE(u.audio.size() / 16, static_cast<std::size_t>(maxTime)) << maxTime;
        }
    }
}

// The segmenter may find out that an utterance was too long when the next one has already begun.
TEST(SegmenterG3, endsNoUtteranceForTheLengthOfAnother) {
    std::vector<short> samples = recordedSpeech(40);
    // This takes one second out of the pause from 2021 to 3666 ms. The remaining 645 ms still end
    // an utterance with postTime=300, but the next one follows soon.
    samples.erase(samples.begin() + 2300 * 8, samples.begin() + 3300 * 8);
    const std::string bytes = encode(samples, 1);
    for (int maxTime = 1000; maxTime < 2600; maxTime += 50) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        segmenter.setProperties("postTime=300");
        segmenter.setMaxTime(maxTime);
        // The reference to the member all keeps the temporary result alive during the loop. A
        // function call in its place, returning a reference, might not do so.
        for (const auto& u : segment(segmenter, bytes).all) {
            // If the limit were applied to the wrong utterance, the one that has just begun would
            // end after a short piece.
            EXPECT_GT(u.audio.size() / 16, 400u) << maxTime;
        }
    }
}

TEST(SegmenterG3, goesOnAfterTheEndThatItReported) {
    const std::string bytes = encode(recordedSpeech(40), 1);
    for (const int mode : {0, 1, 2}) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        // maxTime is below maxOutputTime here, so an utterance reaches the limit of its length
        // before its output would be cut.
        segmenter.setProperties(
            ("maxOutputTime=800 maxTime=650 cutAtScoreBottom=" + std::to_string(mode)).c_str());
        int end = 0;
        for (const auto& u : segment(segmenter, bytes).all) {
            // No audio may be handed out twice, even if the segmenter has already looked beyond
            // the end that it reported.
            EXPECT_GE(u.startMs, end) << mode;
            end = u.endMs;
        }
        // The second stretch of speech lasts from 3666 to 5523 ms. Getting past 5000 ms shows that
        // the segmenter didn't stop after the first limit.
        EXPECT_GT(end, 5000) << mode;
    }
}

TEST(SegmenterG3, forgetsTheSpeechOfThePreviousRun) {
    // The sound begins after 400 ms.
    const std::string bytes = encode(recordedSpeech(40), 1).substr(650 * 16);
    // The silence before the sound is shorter than each of these times. Speech remembered from the
    // previous run could therefore bridge it and move the start.
    for (int postTime = 450; postTime < 600; postTime += 50) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        segmenter.setProperties(("preForcedTime=0 postTime=" + std::to_string(postTime)).c_str());
        // at() throws if there is no utterance, so the test fails instead of reading beyond the
        // end.
        const int start = segment(segmenter, bytes).all.at(0).startMs;
        EXPECT_NEAR(segment(segmenter, bytes).all.at(0).startMs, start, 50) << postTime;
    }
}

/// Noise that always repeats in the same way, but is different in each millisecond.
std::vector<short> rattle(int ms, unsigned seed) {
    std::minstd_rand random(seed);
    std::vector<short> samples;
    double low = 0;
    for (int i = 0; i < ms * 8; ++i) {
        const double x = static_cast<double>(random() % 20001) - 10000;
        // The sound changes every 60 ms and has a pitch.
        const int part = i / 480;
        // The period goes from 40 to 89 samples, which is a pitch between 200 and 90 Hz. Part 1,
        // for example, has 40 + 7 = 47 samples.
        const double period = 40 + part * 7 % 50;
        // A low-pass filter whose strength changes with the part: low moves towards x by 1/4, 2/4
        // or 3/4 of the distance. A low share makes a dull sound, a high one a bright sound.
        low += (x - low) * (part % 3 + 1) / 4;
        // A pulse of eight samples begins each period. With the noise, whose share is at most
        // 2000, the sum stays below 11000 and fits into a short.
        const double voice = std::fmod(i, period) < 8 ? 9000 : 0;
        samples.push_back(static_cast<short>(low * 0.2 + voice));
    }
    return samples;
}

TEST(FeatureDicSet, knowsItsSoundsAndNoOthers) {
    const QEL::TempDir dir;
    const std::vector<short> sound = rattle(800, 5);
    const std::string recording = dir.write("sound", encode(sound, 2));
    const std::string empty = dir.write("empty", "");
    // Only the third line names a usable recording. The blank line, the empty file, the missing
    // file and the directory are passed over without spoiling the rest, and so are the spaces and
    // the remark around the path.
    const std::string list =
        dir.write("list", "\n" + empty + "\n  " + recording + " a remark\n/no/such/file\n/\n");

    FeatureFrameProducerG3 producer(8000);
    producer.resetFrames(true, 0);
    FeatureDicSet set(&producer);
    // The path is right, but the line doesn't end with a line break, so it isn't taken.
    EXPECT_EQ(set.addFromFileList(dir.write("unfinished", recording).c_str()), 0);
    ASSERT_EQ(set.addFromFileList(list.c_str()), 1);

    FeatureFrame frame = producer.makeFrame();
    // Returns how many frames match, without those in which the sound before fades away.
    const auto matches = [&](const std::vector<short>& samples, std::size_t start = 0) {
        int count = 0;
        for (std::size_t i = 0; i + 80 <= samples.size(); i += 80) {
            // Each step adds 80 samples, which are 10 ms. The producer may need more samples
            // before it has a frame, and then there is nothing to match.
            if (producer.nextFramesG3(&samples[i], 80, &frame, 1, 0) > 0) {
                // match() has to come first in this condition. It follows the sound from frame to
                // frame, so it must also see the frames before start, which just aren't counted.
                count += set.match(frame.cepstrum.data()) && i >= start;
            }
        }
        return count;
    };
    EXPECT_EQ(matches(recordedSpeech(40)), 0);
    EXPECT_GT(matches(sound), 0);
    // The producer still holds the end of the sound, so the first 8000 samples, one second, aren't
    // counted.
    EXPECT_EQ(matches(recordedSpeech(40), 8000), 0) << "however long it runs";
    EXPECT_GT(matches(sound), 0);
}

TEST(FeatureDicSet, learnsNothingOfWhatWasHeardBefore) {
    const QEL::TempDir dir;
    const std::vector<short> sound = rattle(20, 5);  // The sound has the length of a window.
    const std::string list = dir.write("list", dir.write("sound", encode(sound, 2)) + "\n");

    FeatureFrameProducerG3 producer(8000);
    FeatureFrame frame = producer.makeFrame();
    // The producer has heard speech before the dictionary is made. If any of it got into the
    // template, or into the frame that is matched below, the two could differ.
    producer.nextFramesG3(recordedSpeech(40).data(), 1000, &frame, 1, 0);
    FeatureDicSet set(&producer);
    ASSERT_EQ(set.addFromFileList(list.c_str()), 1);
    ASSERT_EQ(producer.nextFramesG3(sound.data(), 160, &frame, 1, 0), 1);
    EXPECT_TRUE(set.match(frame.cepstrum.data()));
}

TEST(SegmenterG3, ignoresSoundsThatItKnows) {
    // A buzzer that sounds for three seconds.
    std::minstd_rand random(3);
    std::vector<short> buzz;
    double hiss = 0;
    for (int i = 0; i < 24000; ++i) {
        const double t = i % 60;
        // random() returns an unsigned number, so the cast has to come before the subtraction, or
        // half of the values would wrap around to huge ones.
        hiss += (static_cast<int>(random() % 20001) - 10000 - hiss) * 0.3;
        const double tone = 8100 * std::exp(-t / 8) * std::cos(t * 0.8);
        // The loudness swings between 0.1 and 1 with a period of about 1257 samples, so the buzzer
        // isn't a steady noise that the segmenter could simply get used to.
        buzz.push_back(
            static_cast<short>((tone + 0.12 * hiss) * (0.55 + 0.45 * std::sin(i / 200.0))));
    }
    const QEL::TempDir dir;
    // The dictionary gets only the first 200 ms, yet it has to cover all three seconds of the
    // buzzer.
    const std::vector<short> recorded(buzz.begin(), buzz.begin() + 1600);
    const std::string list = dir.write("list", dir.write("buzz", encode(recorded, 2)) + "\n");
    // One second of silence and three of the buzzer come first, so the speech begins at about 4000
    // + 1055 ms.
    std::vector<short> samples(8000);
    samples.insert(samples.end(), buzz.begin(), buzz.end());
    const std::vector<short> speech = recordedSpeech(0);
    samples.insert(samples.end(), speech.begin(), speech.end());

    SegmenterG3 deceived(8000, 1, nullptr, nullptr);
    // Without the dictionary, the buzzer itself starts an utterance. This proves that the sound is
    // a real test for what follows.
    EXPECT_LT(segment(deceived, encode(samples, 1)).all.at(0).startMs, 2000);

    SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
    EXPECT_EQ(segmenter.setProperties(("dmfDictionaryList=" + list).c_str()), 1);
    EXPECT_NE(std::string(segmenter.getProperties()).find(list), std::string::npos);
    const Utterances heard = segment(segmenter, encode(samples, 1));
    EXPECT_EQ(heard.events, "SESE");
    EXPECT_GT(heard.all.at(0).startMs, 4000);
}

TEST(FeatureDic, countsTheFramesOfThePathOnly) {
    FeatureDic dictionary("a", {{0, 0}, {9, 0}, {0, 9}});
    const FeatureDic::Point foreign = {5, 5};
    // The template has three frames, and after the first one no path has reached its end, which
    // gives this huge cost.
    EXPECT_EQ(dictionary.match({0, 0}), 1e20f);
    // However many foreign frames come first, they must not count for a path that begins later, or
    // the exact match below wouldn't cost 0.
    for (int i = 0; i < 1000; ++i) EXPECT_GT(dictionary.match(foreign), 2);
    dictionary.match({0, 0});
    dictionary.match({9, 0});
    EXPECT_EQ(dictionary.match({0, 9}), 0);
    // A slower sound costs nothing, but a frame of the template that is left out costs 4.
    dictionary.match({0, 0});
    dictionary.match({0, 0});
    dictionary.match({9, 0});
    EXPECT_EQ(dictionary.match({0, 9}), 0);
    dictionary.reset();
    dictionary.match({0, 0});
    // The middle frame is left out, which costs 4. Divided by the two frames that were heard, this
    // is 2.
    EXPECT_FLOAT_EQ(dictionary.match({0, 9}), 2);
}

TEST(FourStateSegmenterG3, scoresAboveAndBelowTheThreshold) {
    FourStateSegmenterG3 unit;
    unit.threshold = 3072;
    unit.speechEndMinTime = 60;
    unit.enforceCoeff = 0.3f;
    unit.deforceCoeff = 10;
    unit.deforceLimit = 50;
    EXPECT_EQ(unit.processFrame_(1, 0, 0), -499);
    // The copy keeps the extreme coefficient away from the state and the settings of unit, which
    // goes on below.
    FourStateSegmenterG3 extreme = unit;
    extreme.deforceCoeff = -2147483648.0f;
    // A value far below the threshold times such a coefficient would be much more than an int can
    // hold, so the score is limited to 1 << 28.
    EXPECT_EQ(extreme.processFrame_(1, 0, 0), 1 << 28);
    // Half of the threshold is the 50 percent of deforceLimit, where the score is 0. At the
    // threshold, it is 100. Twice the threshold adds 0.3 * 100, which gives 130.
    EXPECT_EQ(unit.processFrame_(2, 1536, 0), 0);
    EXPECT_EQ(unit.processFrame_(3, 3072, 0), 100);
    EXPECT_EQ(unit.processFrame_(4, 6145, 0), 130);
    // Just below the threshold, the score doesn't drop at once. Frame 4 was the last one above it,
    // and the score has faded to 0 at frame 124. These 120 frames are twice the speechEndMinTime
    // of 60.
    EXPECT_EQ(unit.processFrame_(5, 3071, 0), 100);
    EXPECT_EQ(unit.processFrame_(123, 3071, 0), 1);
    EXPECT_EQ(unit.processFrame_(124, 3071, 0), 0);
    unit.threshold = -1;
    // No score is expected for a negative threshold. The call only has to return.
    unit.processFrame_(125, 100, 0);
}

TEST(SegmenterG3, takesSettings) {
    SegmenterG3 segmenter(16000, 1, nullptr, nullptr);
    const std::string defaults = segmenter.getProperties();
    EXPECT_TRUE(
        defaults.starts_with("preTime=400 preForcedTime=200 postTime=600 postForcedTime=500 "
                             "minTime=200 maxTime=0 maxOutputTime=0 threshold=3072 "));
    EXPECT_TRUE(
        defaults.ends_with(" qacSegmenter_threshold=110 qacSegmenter_speechEndMinTime=600 "
                           "qacSegmenter_enforceCoeff=10.000000 qacSegmenter_deforceCoeff=0.000000 "
                           "qacSegmenter_deforceLimit=0"));
    // The cases build on each other, as each leaves its settings to the next. The spaces around
    // the results keep " minTime=200 " from also matching 2000.
    const struct {
        const char* text;
        int count;
        const char* result;
    } cases[] = {
        {"minTime=5 minTime=0 preTime=0.0 mvThreshold=-20 cutAtScoreBottom=3 decayFactor100=0", 0,
         " minTime=200 "},
        {"snSegmenter_enforceCoeff=0 snSegmenter_x=1 noSegmenter_threshold=1 unknown=1 x", 0,
         " snSegmenter_enforceCoeff=1.000000 "},
        {"dmfDictionaryList=/no/such/list", 0, " dmfDictionaryList= "},
        {"postTime=605", 1, " postTime=600 "},
        {"acThreshold100=-20 decayFactor100=100", 2, " acThreshold100=-20 "},
        {"preForcedTime=900 postForcedTime=2000", 2, " preForcedTime=400 postTime=600 "},
        {"snSegmenter_enforceCoeff=0.0", 1, " snSegmenter_enforceCoeff=0.000000 "},
        {"snSegmenter_enforceCoeff=2", 1, " snSegmenter_enforceCoeff=2.000000 "},
        {"snSegmenter_enforceCoeff=0.000000", 1, " snSegmenter_enforceCoeff=0.000000 "},
        {"threshold=2000 powerSegmenter_threshold=500", 2, " powerSegmenter_threshold=2000 "},
        {"powerSegmenter_threshold=500", 1, " powerSegmenter_threshold=500 "},
        {"audioEndedEventOrder=1", 0, " audioEndedEventOrder=1 "},
        {"pitchTracker_mode=5", 1, " pitchTracker_mode=0 "},
        {"pitchTracker_lookAheadTime=100 pitchTracker_autoCorrUpperLimit=90", 2,
         " pitchTracker_autoCorrUpperLimit=90 "},
        {"qacSmoothingWidth=9", 1, " qacSmoothingWidth=0 "},
    };
    // A count doesn't mean that a value was taken as it is: 605 becomes 600, pitchTracker_mode=5
    // becomes 0, and a preForcedTime of 900 is lowered to 400. A coefficient of 0 is refused
    // unless it is written with decimals. If threshold and powerSegmenter_threshold come together,
    // the general one wins, but alone the second is kept.
    for (const auto& c : cases) {
        EXPECT_EQ(segmenter.setProperties(c.text), c.count) << c.text;
        EXPECT_NE(std::string(segmenter.getProperties()).find(c.result), std::string::npos)
            << c.text;
    }
    segmenter.resume();
    EXPECT_EQ(segmenter.setProperties("minTime=100"), 0);
}

TEST(SegmenterG3, survivesExtremeSettings) {
    const std::string bytes = encode(recordedSpeech(40), 1);
    // Each text combines limits that could lead to division by zero, overflow or buffers of no
    // length or of a huge one. How many utterances come out is left open.
    for (const char* text :
         {"qacSmoothingWidth=0 postTime=0 preTime=0 preForcedTime=0 postForcedTime=0 minTime=10",
          "postTime=1e12 preTime=1e12 preForcedTime=1e12 minTime=1e12 wait4Decision=2147483647",
          "threshold=1e12 thresholdRatio0100=1e12 powerSegmenter_threshold=-1",
          "smoothingTime0=32000 smoothingTime4mv=32000 autoCorrSmoothingTime=32000",
          "pitchTracker_mode=1 cutAtScoreBottom=2 decayTime=300 decayIntervalTime=100 noEndWait=1",
          "pitchTracker_mode=2 cutAtScoreBottom=1 suddenDeathPatch=1 maxOutputTime=500",
          "fbmvSegmenter_threshold=100 pitchTracker_acSampleN=100000 "
          "pitchTracker_lookAheadTime=90000",
          "filterBankBound0=0 filterBankBound1=2000000000 filterBankMask=-1",
          "maxVolumeDecayRate10000=32767"}) {
        SegmenterG3 segmenter(8000, 1, nullptr, nullptr);
        EXPECT_GT(segmenter.setProperties(text), 0);
        const Utterances heard = segment(segmenter, bytes);
        int end = 0;
        for (const auto& u : heard.all) {
            const std::size_t start = static_cast<std::size_t>(u.startMs) * 16;
            EXPECT_GE(u.startMs, end) << text;
            end = u.endMs;
            // Whatever the settings do to the borders, the audio must still be a true piece of the
            // input at the time that was reported.
            EXPECT_TRUE(bytes.compare(start, u.audio.size(), u.audio) == 0) << text;
        }
    }
}

TEST(SegmenterG3, changesItsRate) {
    SegmenterG3 segmenter(44100, 1, nullptr, nullptr);
    // Nothing has been measured yet, and INT_MIN stands for that.
    EXPECT_EQ(segmenter.getSNR(1), INT_MIN);
    // The new rate is set before the first run, and the result has to be the same as for a
    // segmenter made for 8000 Hz.
    segmenter.setSamplesPerSec(8000);
    EXPECT_EQ(segment(segmenter, encode(recordedSpeech(40), 1)).events, "SESE");
    EXPECT_GT(segmenter.getSNR(0), 15);
}

}  // namespace
}  // namespace ORV
