#include <gtest/gtest.h>

#include <memory>
#include <utility>

#include "client/segmenter/SegmenterG1.h"
#include "client/segmenter/SegmenterG2.h"
#include "client/segmenter/Utterances.h"

namespace ORV {
namespace {

/// Makes blocks of 80 ms at 8 kHz. Each pair has a number of blocks and their amplitude.
std::string blocks(const std::vector<std::pair<int, int>>& runs) {
    std::vector<short> samples;
    for (const auto& [count, amplitude] : runs) {
        for (int i = 0; i < count * 640; ++i) {
            samples.push_back(static_cast<short>(i / 4 % 2 ? amplitude : -amplitude));
        }
    }
    return encode(samples, 1);
}

TEST(SegmenterG1, needsThreeLoudBlocks) {
    SegmenterG1 two(8000, 1, nullptr);
    EXPECT_EQ(segment(two, blocks({{20, 10}, {2, 5000}, {20, 10}})).events, "");

    SegmenterG1 three(8000, 1, nullptr);
    const std::string bytes = blocks({{20, 10}, {3, 5000}, {20, 10}});
    const Utterances heard = segment(three, bytes);
    ASSERT_EQ(heard.events, "SE");
    // The utterance begins a block before the first loud one and ends two blocks behind the last
    // one.
    EXPECT_EQ(heard.all[0].startMs, 19 * 80);
    EXPECT_EQ(heard.all[0].endMs, 25 * 80);
    EXPECT_TRUE(heard.all[0].audio == bytes.substr(19 * 1280, 6 * 1280));
}

TEST(SegmenterG1, endsLongUtterances) {
    SegmenterG1 segmenter(8000, 1, nullptr);
    segmenter.setMaxTime(30000);
    const Utterances heard = segment(segmenter, blocks({{20, 10}, {1000, 3000}}));
    ASSERT_EQ(heard.events.substr(0, 3), "SEL");
    // The limit is 375 blocks, of which 5 are for the time before the start.
    EXPECT_EQ(heard.all[0].audio.size() / 1280, 370u - 3 + 4);
}

TEST(SegmenterG1, analysesWhatWaitsWhenSuspended) {
    SegmenterG1 segmenter(8000, 3, nullptr);
    std::vector<short> samples(640 * 20 + 320, 0);
    for (std::size_t i = 640 * 10; i < samples.size(); ++i) samples[i] = i % 32 < 16 ? 5000 : -500;
    const Utterances heard = segment(segmenter, encode(samples, 3));
    ASSERT_EQ(heard.events.substr(0, 2), "SE");
    EXPECT_EQ(heard.all[0].endMs, 21 * 80);
    EXPECT_EQ(heard.all[0].audio.back(), '\xFF');
    EXPECT_EQ(segmenter.setProperties("threshold=1"), 0);
    EXPECT_STREQ(segmenter.getProperties(), "");
}

/// Notes the volume at the beginning of each utterance.
class Meter : public Utterances {
public:
    explicit Meter(const ISegmenter& segmenter) : segmenter_(segmenter) {}
    int volume = -1;

    void audioStarted(int timeMs) override {
        Utterances::audioStarted(timeMs);
        volume = segmenter_.getVolume();
    }

private:
    const ISegmenter& segmenter_;
};

TEST(Segmenters, showTheirListenerTheLatestVolume) {
    for (const char* type : {"G1", "G2", "G3", "G4"}) {
        const std::unique_ptr<ISegmenter> segmenter(createSegmenter(8000, type));
        Meter meter(*segmenter);
        segmenter->setSegmenterListener(&meter);
        segmenter->resume();
        const std::string bytes = encode(recordedSpeech(10), 1);
        constexpr std::size_t kPiece = 160;  // No segmenter analyses shorter pieces at once.
        for (std::size_t i = 0; i < bytes.size() && meter.volume < 0; i += kPiece) {
            feed(*segmenter, bytes.substr(i, kPiece), kPiece);
        }
        EXPECT_EQ(meter.volume, segmenter->getVolume()) << type;
        EXPECT_GT(meter.volume, 0) << type;
    }
}

/// Loudness, settings and pieces are random. Utterances must never overlap, each must end once, and
/// its audio must be the input from its beginning on.
TEST(Segmenters, handOutEachSampleOnce) {
    std::minstd_rand random(7);
    const auto pick = [&random](int n) {
        return static_cast<int>(random() % static_cast<unsigned>(n));
    };
    std::size_t utteranceCount = 0;
    for (int round = 0; round < 300; ++round) {
        std::vector<short> samples;
        for (int part = 0; part < 40; ++part) {
            const int amplitude = pick(2) ? 1 + pick(50) : 1 + pick(20000);
            for (int i = pick(6000); i > 0; --i) {
                samples.push_back(static_cast<short>(pick(2 * amplitude) - amplitude));
            }
        }
        std::unique_ptr<ISegmenter> segmenter;
        if (round % 2) {
            segmenter = std::make_unique<SegmenterG1>(8000, 1, nullptr);
        } else {
            segmenter = std::make_unique<SegmenterG2>(8000, 1, nullptr);
        }
        segmenter->setPrePostMinTime(pick(1000), pick(1000), 100 + pick(1000), pick(500),
                                     pick(600));
        if (pick(2)) segmenter->setMaxTime(500 + pick(3000));
        std::string bytes = encode(samples, 1);
        const Utterances heard =
            segment(*segmenter, bytes, 1 + static_cast<std::size_t>(pick(5000)));
        bytes.append(1280, '\0');  // The last block may have been filled up with zeros.

        std::size_t end = 0;
        for (const auto& u : heard.all) {
            const std::size_t start = static_cast<std::size_t>(u.startMs) * 16;
            ASSERT_GE(start, end) << round;
            end = start + u.audio.size();
            ASSERT_TRUE(bytes.compare(start, u.audio.size(), u.audio) == 0) << round;
        }
        std::string starts = heard.events;
        std::erase_if(starts, [](char c) { return c != 'S' && c != 'E'; });
        ASSERT_EQ(starts.find("SS"), starts.npos);
        ASSERT_EQ(starts.find("EE"), starts.npos);
        ASSERT_EQ(starts.size(), 2 * heard.all.size());
        utteranceCount += heard.all.size();
    }
    EXPECT_GT(utteranceCount, 600u);
}

}  // namespace
}  // namespace ORV
