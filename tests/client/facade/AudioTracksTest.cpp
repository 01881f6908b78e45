#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>
#include <sstream>

#include "audio/SampleStreamBuffer.h"
#include "base/TempDir.h"
#include "client/facade/AudioTracks.h"
#include "client/facade/FormantTracker.h"

namespace ORV {
namespace {

using QEL::Ref;
using testing::HasSubstr;

struct Track {
    int frameCount = 0;
    int valueCount = 0;
    std::vector<double> values;

    explicit Track(const char* text) {
        std::istringstream in(text ? text : "");
        in >> frameCount >> valueCount;
        for (double x; in >> x;) values.push_back(x);
    }
    double at(int frame, int value = 0) const {
        return values.at(static_cast<std::size_t>(frame * valueCount + value));
    }
};

class AudioTracksTest : public testing::Test {
protected:
    static Ref<QEL::SampleStreamLogger> heard(const std::vector<short>& samples, unsigned rate) {
        const Ref<QEL::SampleStreamBuffer> source(new QEL::SampleStreamBuffer(rate, 0));
        source->writeResizing(samples.data(), static_cast<unsigned>(samples.size()));
        source->deactivate();
        const auto logger = QEL::SampleStreamLogger::construct(source.get());
        logger->skipFrames(static_cast<unsigned>(samples.size()));
        return logger;
    }

    const QEL::TempDir directory_;
    const MessageLog log_{(directory_ / "log").c_str()};
    AudioTracks tracks_{log_};
};

TEST_F(AudioTracksTest, followsPowerPitchAndSpectrum) {
    // 100 pulses each second, as loud as possible.
    std::vector<short> samples(16000);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        samples[i] = static_cast<short>(32767 * std::exp(-0.02 * static_cast<double>(i % 160)) *
                                        std::cos(0.7 * static_cast<double>(i % 160)));
    }
    const auto utterance = heard(samples, 16000);
    const Track power(tracks_.getExtendedResultData(AudioTracks::Power, utterance.get()));
    EXPECT_EQ(power.frameCount, 99);
    EXPECT_EQ(power.valueCount, 1);
    ASSERT_EQ(power.values.size(), 99u);
    double squares = 0;
    for (std::size_t i = 0; i < 320; ++i) squares += 1.0 * samples[i] * samples[i] / 320;
    EXPECT_NEAR(power.at(50), std::log10(1 + squares), 0.06);

    const Track pitch(tracks_.getExtendedResultData(AudioTracks::Pitch, utterance.get()));
    ASSERT_EQ(pitch.values.size(), 99u);
    EXPECT_NEAR(pitch.at(50), 100, 1);

    const Track spectrum(tracks_.getExtendedResultData(AudioTracks::Spectrum, utterance.get()));
    EXPECT_EQ(spectrum.valueCount, 257);
    ASSERT_EQ(spectrum.values.size(), 99u * 257);
    const auto frame = spectrum.values.begin() + 50 * 257;
    const auto loudest = std::max_element(frame, frame + 257);
    EXPECT_NEAR(static_cast<double>(loudest - frame), 0.7 / (2 * std::numbers::pi) * 512, 4);
    EXPECT_GT(*loudest, 100);  // This is much more than features can hold.
}

// The voice is made of pulses and resonances, so its formants are known.
TEST_F(AudioTracksTest, findsFormants) {
    constexpr int kFormants[] = {700, 1200, 2600, 3500};
    std::vector<double> wave(8000);
    for (std::size_t i = 0; i < wave.size(); i += 80) wave[i] = 1000;
    for (const int f : kFormants) {
        const double r = std::exp(-std::numbers::pi * 60 / 8000);
        const double a = 2 * r * std::cos(2 * std::numbers::pi * f / 8000);
        for (std::size_t i = 2; i < wave.size(); ++i) {
            wave[i] += a * wave[i - 1] - r * r * wave[i - 2];
        }
    }
    const double loudest = *std::max_element(wave.begin(), wave.end());
    std::vector<short> samples;
    std::minstd_rand random(1);  // The formants must also be found in noise.
    for (const double x : wave) {
        const double noise = static_cast<double>(random() % 401) - 200;
        samples.push_back(static_cast<short>(x / loudest * 20000 + noise));
    }
    const auto utterance = heard(samples, 8000);
    const Track track(tracks_.getExtendedResultData(AudioTracks::Formants, utterance.get()));
    EXPECT_EQ(track.frameCount, 99);
    ASSERT_EQ(track.values.size(), 99u * 5);
    for (int frame = 10; frame < 90; ++frame) {
        for (const int f : kFormants) {
            double distance = 1e9;
            for (int i = 0; i < 5; ++i) {
                distance = std::min(distance, std::abs(track.at(frame, i) - f));
            }
            EXPECT_LT(distance, 100) << f << " Hz in frame " << frame;
        }
    }
    FormantTracker tracker(8000, 256, 100);
    EXPECT_THAT(tracker.find(std::vector<short>(160).data(), 160), testing::Each(-1));
}

TEST_F(AudioTracksTest, refusesWhatItCannotAnalyse) {
    EXPECT_EQ(tracks_.getExtendedResultData(0, nullptr), nullptr);
    EXPECT_EQ(tracks_.getExtendedResultData(4, heard({0}, 44100).get()), nullptr);
    EXPECT_EQ(tracks_.getExtendedResultData(4, heard({0}, 16000).get()), nullptr);
    EXPECT_STREQ(tracks_.getExtendedResultData(0, heard({0}, 16000).get()), "-1 1");
    EXPECT_STREQ(tracks_.getExtendedResultData(3, heard({0}, 16000).get()), "-1 5");
    const std::string log = directory_.read("log");
    EXPECT_THAT(log, HasSubstr("[can't find sample stream logger]\n"));
    EXPECT_THAT(log, HasSubstr("(found unsupported sampling rate: 44100)\n"));
    EXPECT_THAT(log, HasSubstr("(found unsupported type: 4)\n"));
}

}  // namespace
}  // namespace ORV
