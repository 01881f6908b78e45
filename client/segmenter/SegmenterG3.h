#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/features/FeatureFrameProducerG3.h"
#include "client/segmenter/FeatureDicSet.h"
#include "client/segmenter/FourStateSegmenterG3.h"
#include "client/segmenter/SegmenterBase.h"
#include "client/segmenter/SignalLevels.h"
#include "client/segmenter/UnitBuffers.h"

namespace ORV {

class Logger;

/// Decides on features instead of mere volume: the power of three bands, its variation and how
/// periodic the signal is add up to scores. Can hand out feature frames with the samples.
class SegmenterG3 : public SegmenterBase {
public:
    /// Takes over the producer; null makes one.
    SegmenterG3(int samplesPerSec, int dataType, FeatureFrameProducerG3* producer, Logger* logger);

    void setSamplesPerSec(int samplesPerSec) override;
    void setDataType(int dataType) override;
    /// 1 and 0x20: as the input; 2: big-endian samples; 4, 8: samples and compressed frames, with
    /// 0x10 also the pitch.
    void setOutDataType(int dataType) override;
    int getOutDataType() const override { return outDataType_; }
    void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs, int postForcedTimeMs,
                           int minTimeMs) override;
    void setMaxTime(int ms) override;
    void setMaxOutputTime(int ms) override;
    int getMaxOutputTime() override;
    void setThreshold(int threshold) override;
    void setMVThreshold(int threshold) override;
    int setProperties(const char* text) override;
    const char* getProperties() override;
    void resume() override;
    void suspend() override;
    void addData(const char* data, int byteCount) override;

    FeatureFrameProducerG3* createFeatureFrameProducerG3() const;
    /// Loads recorded sounds that must not start an utterance. Returns 1, or 0 when there are none.
    int setDMFDictionaryList(const char* listPath);

private:
    static constexpr int kFrameMs = 10;
    static constexpr int kMaxPostForcedFrames = 80;
    /// Two minutes: settings can't make the segmenter keep more.
    static constexpr int kMaxBufferFrames = 12000;

    struct Properties;

    /// Times are counts of frames.
    struct Settings {
        int preTime = 40;
        int preForcedTime = 20;
        int postTime = 60;
        int postForcedTime = 50;
        int minTime = 20;
        int maxTime = 0;
        int maxOutputTime = 0;
        int threshold = 3072;
        int thresholdRatio[4] = {100, 50, 30, 30};
        int mvThreshold = 50;
        int acThreshold100 = 60;
        int qacThreshold = 50;
        int qacThreshold100 = 110;
        int qacSmoothingWidth = 8;
        int speechStartMinTime = 5;
        int decayThreshold100 = 40;
        int decayDiffThreshold = 0;
        int smoothingTime[4] = {20, 3, 3, 3};
        int smoothingTime4mv = 10;
        int smoothingTime4noiseVolume = 30;
        int sacIntervalTimeThreshold = 70;
        int startScoreThreshold = 200;
        int startConfirmScoreThreshold = 300;
        int lastingScoreThreshold = 250;
        int keepPitchThreshold100 = 90;
        int keepSACThreshold100 = 50;
        int keepRelativeDevThreshold100 = 32767;
        int decayRestartScoreThreshold = 300;
        int acDecayThreshold100 = 20;
        int decayOutScoreThreshold = 150;
        int outScoreThreshold = 150;
        int acMaskThreshold = 80;
        int noisePoolSize = 100;
        int noiseLevelUpdateIntervalTime = 1080000;
        int autoCorrSmoothingTime = 5;
        int maxVolumeDecayRate10000 = 10000;
        int filterBankBound[2] = {2500, 5000};
        int filterBankMask = 13;
        int cutAtScoreBottom = 0;
        int wait4Decision = 0;
        int suddenDeathPatch = 0;
        int noEndWait = 0;
        int decayTime = 0;
        int decayIntervalTime = 150;
        int decayFactor100 = 50;
    };

    /// One for each measure, by the names of their settings.
    enum Unit { kPower, kPowerL, kPowerM, kPowerH, kSn, kMv, kFbmv, kAc, kQac, kUnitCount };

    /// The measures of the frame that is decided on.
    struct Measures {
        const FeatureFrame* frame;
        int variation;
        int deviation;
        int startScore;
        int lastingScore;
    };

    // Set up
    void prepareBuffer_();
    void prepareRate();
    void prepareQualities();
    void prepareNoisePools();
    void updateBands();
    void updateThresholds();
    void publishLevels();
    int bandThreshold(int k) const;
    int lookAhead() const;
    int analysisDelay() const;

    // Intake
    void addShift(const unsigned char* bytes);
    void addFrame();
    void computePowers(FeatureFrame& frame);
    int powerOf(float energy) const;
    void react(bool wasInSpeech);
    FeatureFrame& frameAt(int position) {
        return frames_[static_cast<std::size_t>(position) % frames_.size()];
    }

    // Hand-over
    int timeOf(int position) const;
    void fireAudioStarted_(int start);
    void fireAudioProvided_(int to);
    void fireAudioEnded_(int end);
    void provideFrame(const FeatureFrame& frame);
    void encode(const short* samples, int count, int dataType);

    // Decision
    void segment_(int newest);
    template <class F>
    int windowMean(int center, int width, F value);
    int powerVariation(int center);
    int spectralDeviation(const FeatureFrame& frame);
    void scoreUnits(Measures& m);
    void inSpeech(const Measures& m);
    void followLoudness(const Measures& m);
    void endSpeech(bool provides, int end);
    void notInSpeech(const Measures& m);
    void openCandidate(const Measures& m);
    void cutEnd();
    bool isVoiced(const Measures& m) const;
    void updateNoise(const int* averages, const FeatureFrame& frame);
    void updateNoiseLevel(const int* averages);
    void increaseOutThreshold();
    void resetParam();
    void resetDetection_();

    int outDataType_ = 1;
    Settings settings_;
    FourStateSegmenterG3 units_[kUnitCount];
    std::unique_ptr<FeatureFrameProducerG3> producer_;
    std::unique_ptr<FeatureDicSet> dictionaries_;
    std::string dictionaryList_;

    int shift_ = 0;
    int bands_[4] = {};  ///< Where the low, middle and high channels begin, and their end.
    float bandWeights_[3] = {};

    // Frames, by their position modulo the size.
    UnitCutter cutter_;
    std::vector<short> samples_;
    std::vector<unsigned char> encoded_;  ///< What the listener gets.
    std::vector<FeatureFrame> frames_;
    std::vector<int> scores_;
    std::vector<int> energies_;
    int producedCount_ = 0;
    int readyCount_ = 0;  ///< Their pitch quality is known.
    int provided_ = -2;   ///< What was handed out ends here.
    int brokenOff_ = -2;  ///< The same for an utterance that was too long.
    std::vector<std::int8_t> qualities_;
    std::size_t qualityIndex_ = 0;

    ClipMeter clips_;
    int volume_ = 0;
    EnergyMean noiseEnergy_, speechEnergy_;
    int noiseLevels_[4] = {32767, 32767, 32767, 32767};
    std::vector<short> noisePools_[4];
    std::size_t noiseIndex_ = 0;
    std::size_t noiseCount_ = 0;

    // The decision. Times count the frames that were decided on.
    int decidedCount_ = 0;
    int start_ = -1;
    int end_ = -1;
    bool inSpeech_ = false;
    bool endIsReady_ = false;  ///< To be reported.
    bool tooLong_ = false;
    bool hasEnded_ = false;  ///< A new start may still move the end.
    bool provides_ = false;
    bool isCandidate_ = false;
    bool hasEvidence_ = false;
    int candidateStart_ = 0;
    int startRun_ = 0;
    int lastKeep_ = -1;
    int referenceLevel_ = 0;
    int maxQuality_ = 0;
    int decayRestartScore_ = 300;
    int decayOutScore_ = 150;

    /// The volume of each channel over the last 100 frames.
    struct Channel {
        std::vector<int> volumes;
        std::vector<int> squares;
        int mean = 0;
        int squareSum = 0;
    };
    std::vector<Channel> channels_;
    std::size_t channelIndex_ = 0;
};

}  // namespace ORV
