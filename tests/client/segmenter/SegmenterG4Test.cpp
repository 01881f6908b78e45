/*
 * Feeds recorded speech and made-up levels to the g4 segmenter and its VoiceDetector and checks
 * what they find. Segmenters come from make(). Where utterances are checked, encode() turns
 * samples into bytes, and segment() resumes, feeds and suspends the segmenter while an Utterances
 * object notes the events. Properties have to be set before resume(), because a running segmenter
 * takes none. The detector is tested alone, with one array of levels per frame and one result per
 * block.
 */
#include <gtest/gtest.h>

#include <memory>

#include "client/segmenter/SegmenterG4.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

// The count from setProperties must be above 0, so a text of which nothing is taken makes the
// calling test fail. An empty text leaves the defaults.
std::unique_ptr<ISegmenter> make(int samplesPerSec, const char* properties = "") {
    std::unique_ptr<ISegmenter> segmenter(createSegmenter(samplesPerSec, "g4"));
    if (*properties) {
        EXPECT_GT(segmenter->setProperties(properties), 0) << properties;
    }
    return segmenter;
}

TEST(SegmenterG4, findsSpeechInEachMode) {
    const std::string bytes = encode(recordedSpeech(30), 1);
    for (const char* mode : {"mode=0", "mode=1", "mode=2", "mode=0 melodyFilter=1"}) {
        SCOPED_TRACE(mode);
        const Utterances heard = segment(*make(8000, mode), bytes);
        ASSERT_EQ(heard.events, "SESE");
        for (const auto& [i, startMs, endMs] : {std::tuple{0u, 1055, 2021}, {1u, 3666, 5523}}) {
            const Utterances::Utterance& u = heard.all[i];
            // The segmenter keeps some time around the speech. The start must lie before the first
            // word, so that none of it is cut off, but by less than 400 ms: for 1055, from 656 to
            // 1054.
            EXPECT_LT(u.startMs, startMs);
            EXPECT_GT(u.startMs, startMs - 400);
            EXPECT_GT(u.endMs, endMs - 100);
            EXPECT_LT(u.endMs, endMs + 400);
            // At 8 kHz with 2 bytes per sample, 1 ms takes 16 bytes. The audio must be exactly the
            // input between the reported times.
            EXPECT_EQ(u.audio, bytes.substr(static_cast<std::size_t>(u.startMs) * 16,
                                            static_cast<std::size_t>(u.endMs - u.startMs) * 16));
        }
    }
}

TEST(SegmenterG4, hearsTheSameInPiecesOfAnySizeAndType) {
    const std::vector<short> samples = recordedSpeech(30);
    for (int dataType = 1; dataType <= 4; ++dataType) {
        const std::string bytes = encode(samples, dataType);
        const auto segmenter = make(8000);
        segmenter->setDataType(dataType);
        const Utterances whole = segment(*segmenter, bytes, bytes.size());
        // 333 is odd, so with the 16-bit types a sample can be split between two calls. The same
        // segmenter is resumed a second time here, so equal times also show that it counts from 0
        // again.
        const Utterances pieces = segment(*segmenter, bytes, 333);
        ASSERT_EQ(whole.events, "SESE");
        EXPECT_EQ(pieces.events, whole.events);
        EXPECT_EQ(pieces.all[1].audio, whole.all[1].audio);
        EXPECT_EQ(pieces.all[1].startMs, whole.all[1].startMs);
    }
}

TEST(SegmenterG4, cutsLongUtterances) {
    std::string bytes;
    // The cut from 3700 to 5200 ms lies within the second phrase. Four of them make 6 s of speech,
    // three times maxTime.
    for (int i = 0; i < 4; ++i) bytes += encode(recordedSpeech(30), 1).substr(3700 * 16, 1500 * 16);
    const auto segmenter = make(8000, "maxTime=2000 audioEndedEventOrder=1 postTime=1000");
    const Utterances heard = segment(*segmenter, bytes);
    EXPECT_EQ(heard.events.substr(0, 4), "SLES");
    EXPECT_EQ(heard.all[0].endMs - heard.all[0].startMs, 2000);
    // The next utterance may start where the cut one ends, but not earlier, or audio would be
    // given out twice.
    EXPECT_GE(heard.all[1].startMs, heard.all[0].endMs);
}

TEST(SegmenterG4, takesPropertiesWhileItRests) {
    const auto segmenter = make(16000);
    // One segmenter takes the rows in turn, so they build on each other. Refused values don't
    // count and leave the former ones: 6000 outlives threshold=high. postForcedTime=90 counts, but
    // reads back as 50, the same as postTime.
    const struct {
        const char* text;
        int count;
    } cases[] = {
        {"mode=3 threshold=6000", 1},
        {"preTime=5", 0},
        {"postTime=10", 0},
        {"postTime=50 postForcedTime=90", 2},
        {"threshold=high maxTime=long internalSamplesPerSec=any", 0},
        {"modelPath=\"no such file\" decayTime=0", 1},
        {"modelPath=\"\"", 1},  // Loads the former models again.
        {"modelPath=\"\"", 0},
        {"mode=1 melodyPenalty=0.5 nothing", 2},
    };
    for (const auto& c : cases) EXPECT_EQ(segmenter->setProperties(c.text), c.count) << c.text;
    EXPECT_STREQ(segmenter->getProperties(),
                 "mode=1 preTime=100 preForcedTime=100 postTime=50 postForcedTime=50 maxTime=40000 "
                 "threshold=6000 powerThreshold=-1 decayTime=0 adaptationSensitivity=50 "
                 "modelPath=\"\" melodyFilter=0 melodyPenalty=0.500000 audioEndedEventOrder=0 "
                 "volumeMode=0 internalSamplesPerSec=16000");
    segmenter->resume();
    EXPECT_EQ(segmenter->setProperties("threshold=1"), 0);
}

// There are built-in models for 8000, 11025 and 16000 Hz.
TEST(SegmenterG4, needsModelsForItsRate) {
    const struct {
        int rate;
        const char* properties;
        bool isActive;
    } cases[] = {
        {8000, "", true},
        {11025, "", true},
        {48000, "", false},
        {48000, "internalSamplesPerSec=16000", true},
        {192000, "internalSamplesPerSec=16000", true},
    };
    for (const auto& c : cases) {
        const auto segmenter = make(c.rate, c.properties);
        // Without models for its rate, the segmenter stays inactive after this call. It is fed all
        // the same, as it must bear data in both states.
        segmenter->resume();
        EXPECT_EQ(segmenter->isActive(), c.isActive) << c.rate << c.properties;
        const std::vector<short> samples(20000);
        feed(*segmenter, encode(samples, 1), 40000);
    }
}

TEST(VoiceDetector, hearsWhatRisesAboveTheNoise) {
    VoiceDetector detector(16000, 257);
    // Runs one block with the same level at all frequencies and returns the result of its last
    // frame. The levels are filled anew for each frame because checkVoice changes them; `left`
    // receives what the last frame left of them.
    const auto block = [&](int level, std::vector<int>* left = nullptr) {
        int result = 0;
        for (int i = 0; i < VoiceDetector::kBlockFrames; ++i) {
            std::vector<int> levels(257, level);
            result = detector.checkVoice(levels.data());
            if (i < 4) {
                EXPECT_EQ(result, VoiceDetector::kNoResult);
            }
            if (left) *left = levels;
        }
        return result;
    };
    // The first block sets the noise level, so it gives 0 however loud it is. After resetVoice()
    // this holds again, even for 127.
    EXPECT_EQ(block(20), 0);
    EXPECT_EQ(block(32), 0);  // The level is within the margin. The noise level rises to 21.
    std::vector<int> left;
    // 231 of the 257 frequencies count: (40^3 - 21^3) * 231 / 257 / 4.
    EXPECT_EQ(block(40, &left), 12300);
    // Frequencies 9 to 239 are the 231 that count. The others are set to 0.
    EXPECT_EQ(left[8], 0);
    EXPECT_EQ(left[9], 18);
    EXPECT_EQ(left[239], 18);
    EXPECT_EQ(left[240], 0);
    // Loud noise varies less, so at a noise level of 60, the margin is only 10.
    detector.resetVoice();
    EXPECT_EQ(block(60), 0);
    EXPECT_EQ(block(70), 0);
    detector.resetVoice();
    EXPECT_EQ(block(60), 0);
    EXPECT_GT(block(71), 0);
    detector.resetVoice();
    EXPECT_EQ(block(127), 0);
}

}  // namespace
}  // namespace ORV
