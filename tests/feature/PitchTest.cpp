/*
 * Feeds synthetic voices with known periods to the pitch tracker, to the pitch and correlation
 * stages, and to a whole graph that is stored and read back. The voices are made from pulses, so
 * the right period of a frame can be worked out. Periods and lags travel between the stages as
 * 16.16 numbers of samples, and 0 stands for no pitch.
 */
#include <gtest/gtest.h>

#include "feature/CPitchTracker.h"
#include "feature/FeatCrossCorr.h"
#include "feature/FeatLog.h"
#include "feature/FeatMerge.h"
#include "feature/FeatPitch.h"
#include "feature/FeatPower.h"
#include "feature/Frames.h"

namespace QEL {
namespace {

/// Makes a sound of 600 Hz that rings after each pulse. The distance of the pulses changes from the
/// first to the last period.
std::vector<short> voice(int n, int firstPeriod, int lastPeriod) {
    std::vector<short> samples;
    int next = 0;
    double before = 0;
    double beforeThat = 0;
    for (int i = 0; i < n; ++i) {
        // Each value follows from the two before it. The second factor is 0.97 squared, so the
        // ring fades by 3% per sample. The first is 2 * 0.97 * cos(0.235), and 0.235 radians per
        // sample are about 600 Hz at 16000 samples a second.
        double x = 1.8868 * before - 0.9409 * beforeThat;
        if (i == next) {
            x += 6000;
            // Halfway through, a voice from 100 to 200 has a distance of 150.
            next += firstPeriod + (lastPeriod - firstPeriod) * i / n;
        }
        beforeThat = before;
        before = x;
        samples.push_back(static_cast<short>(x));
    }
    return samples;
}

class Results : public CPitchTrackerCallbackInterface {
public:
    void ProcessPitchData(const int* values, int count) override {
        periods.insert(periods.end(), values, values + count);
    }
    std::vector<int> periods;
};

TEST(CPitchTracker, findsThePeriodInEveryMode) {
    for (int mode = 0; mode < 4; ++mode) {
        Results results;
        CPitchTracker tracker;
        tracker.callback = &results;
        tracker.samplesPerSec = 16000;
        tracker.blockSize = 160;
        tracker.startOffset = 0;
        // The two bits of mode give the four combinations of these settings.
        tracker.usesAutoCorrelation = mode & 1;
        tracker.smooths = mode & 2;
        tracker.voicingThreshold = 0.2f;
        const std::vector<short> samples = voice(16000, 130, 130);
        // Pieces may have any size.
        for (std::size_t i = 0; i < samples.size();) {
            // The pieces have 1, 2, 4, 8 samples and so on, never more than 700, so most don't end
            // where a block of 160 does.
            const std::size_t n = std::min(samples.size() - i, i % 700 + 1);
            tracker.ProcessSampleData(&samples[i], static_cast<int>(n));
            i += n;
        }
        tracker.CompleteSampleData();
        EXPECT_GE(results.periods.size(), 94u) << mode;
        for (std::size_t i = 3; i < results.periods.size(); ++i) {
            EXPECT_NEAR(results.periods[i], 130, 1) << mode << " " << i;
        }
    }
}

TEST(FeatPitch, followsAVoiceThroughPauses) {
    const Ref<Feature> adc(new FeatAdc(16000, 160, 320));
    const Ref<FeatPitch> pitch(new FeatPitch(adc.get(), 500));
    pitch->setCorrelationThreshold(0.2f);
    EXPECT_EQ(pitch->getLookaheadN(), 55u);
    std::vector<short> samples = voice(16000, 100, 200);
    samples.resize(32000);
    // The second round uses the same stage, so nothing of the first may remain after the reset.
    for (int round = 0; round < 2; ++round) {
        const auto frames = framesOf(pitch.get(), samples, 16000);
        EXPECT_GE(frames.size(), 196u);
        for (std::size_t i = 5; i < 95; ++i) {
            // Frame i begins at sample 160 * i, where the distance is 100 + 100 * 160 * i / 16000,
            // which is 100 + i.
            EXPECT_NEAR(frames[i][0] / kOne, 100 + static_cast<int>(i), 4) << i;
        }
        // The voice ends at sample 16000, where frame 100 begins. The frames close to that point
        // are left out.
        for (std::size_t i = 104; i < frames.size(); ++i) EXPECT_EQ(frames[i][0], 0) << i;
    }
    EXPECT_THROW(FeatPitch(pitch.get(), 500), Exception);
}

/// A feature with the same value in each frame.
class Constant : public SingleSourceFeature {
public:
    Constant(Feature* source, int value) : SingleSourceFeature(source), value_(value) {}
    unsigned int getDimN() const override { return 1; }
    void write(ObjectOutputStream*) const override {}
    bool nextFrame() override {
        // Moves the source on as well, so this feature ends when its source does.
        if (!nextSourceFrame()) return false;
        *nextOutput(1) = value_;
        return true;
    }

private:
    int value_;
};

TEST(FeatCrossCorr, isWholeAtThePeriod) {
    const Ref<Feature> adc(new FeatAdc(16000, 160, 320));
    const struct {
        int period, lag;
        double correlation;
    } cases[] = {{120, 120, 1.0}, {250, 250, 1.0}, {400, 400, 1.0},
                 {400, 250, 0.0}, {120, 0, 0.0},   {120, -3, 0.0}};
    // The correlation is near 1 when the lag is the period, and near 0 for the wrong lag or one
    // that isn't positive.
    for (const auto& c : cases) {
        const Ref<Feature> lag(new Constant(adc.get(), c.lag * kOne));
        const Ref<Feature> correlation(new FeatCrossCorr(adc.get(), lag.get()));
        correlation->requestMinCacheSize(1);
        const auto frames = framesOf(correlation.get(), voice(16000, c.period, c.period), 16000);
        ASSERT_EQ(frames.size(), 99u);
        for (std::size_t i = 0; i < 90; ++i) {
            EXPECT_NEAR(frames[i][0] / 65536.0, c.correlation, c.correlation == 1.0 ? 0.01 : 0.15)
                << c.lag << " " << i;
        }
    }
}

Ref<Feature> voiceGraph() {
    const Ref<Feature> adc(new FeatAdc(16000, 160, 320));
    const Ref<Feature> pitch(new FeatPitch(adc.get(), 100));
    const Ref<Feature> power(new FeatPower(adc.get()));
    // Several stages read adc, and pitch goes both into the correlation and into the result, so
    // the stored graph refers to some stages more than once.
    const Ref<Feature> merge(new FeatMerge(
        {new FeatCrossCorr(adc.get(), pitch.get()), new FeatLog(power.get(), 1), pitch}));
    merge->requestMinCacheSize(1);
    return merge;
}

TEST(FeatPitch, isStoredWithItsGraph) {
    FeatAdc::registerClassForDeserialization();
    FeatCrossCorr::registerClassForDeserialization();
    FeatLog::registerClassForDeserialization();
    FeatMerge::registerClassForDeserialization();
    FeatPitch::registerClassForDeserialization();
    FeatPower::registerClassForDeserialization();
    expectStoredAsItIs(voiceGraph);
}

}  // namespace
}  // namespace QEL
