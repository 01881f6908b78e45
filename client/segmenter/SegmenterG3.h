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

/// Decides by features, not only by the volume. It computes scores from the power of three
/// frequency bands, the variation of the power, and how periodic the signal is. It can give the
/// listener feature frames together with the samples.
class SegmenterG3 : public SegmenterBase {
public:
    /// Owns the producer. If it is null, makes one.
    SegmenterG3(int samplesPerSec, int dataType, FeatureFrameProducerG3* producer, Logger* logger);

    void setSamplesPerSec(int samplesPerSec) override;
    void setDataType(int dataType) override;
    /// Sets what the listener gets. 1 and 0x20: samples in the type of the input. 2: big-endian
    /// samples. 4 and 8: samples and compressed feature frames; with 0x10 added, these contain the
    /// pitch.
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
    /// Loads recorded sounds that must not start an utterance. Returns 1, or 0 if there are none.
    int setDMFDictionaryList(const char* listPath);

private:
    static constexpr int kFrameMs = 10;
    static constexpr int kMaxPostForcedFrames = 80;
    /// The buffer never keeps more than two minutes, whatever the settings are.
    static constexpr int kMaxBufferFrames = 12000;

    struct Properties;

    /// Times are numbers of frames.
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

    /// The values that get a score. The names are those in the settings.
    enum Unit { kPower, kPowerL, kPowerM, kPowerH, kSn, kMv, kFbmv, kAc, kQac, kUnitCount };

    /// The values of the frame for which a decision is made.
    struct Measures {
        const FeatureFrame* frame;
        int variation;
        int deviation;
        int startScore;
        int lastingScore;
    };

    // Preparation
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

    // Input
    void addShift(const unsigned char* bytes);
    void addFrame();
    void computePowers(FeatureFrame& frame);
    int powerOf(float energy) const;
    void react(bool wasInSpeech);
    FeatureFrame& frameAt(int position) {
        return frames_[static_cast<std::size_t>(position) % frames_.size()];
    }

    // Output
    int timeOf(int position) const;
    void fireAudioStarted_(int start);
    void fireAudioProvided_(int to);
    void fireAudioEnded_(int end);
    void provideFrame(const FeatureFrame& frame);
    void encode(const short* samples, int count, int dataType);

    // Decisions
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
    /// The first channels of the low, middle and high band, and the end of the high one.
    int bands_[4] = {};
    float bandWeights_[3] = {};

    // Buffers for frames. A frame's index is its position modulo the size.
    UnitCutter cutter_;
    std::vector<short> samples_;
    std::vector<unsigned char> encoded_;  ///< Samples in the form that the listener gets.
    std::vector<FeatureFrame> frames_;
    std::vector<int> scores_;
    std::vector<int> energies_;
    int producedCount_ = 0;
    int readyCount_ = 0;  ///< The number of frames whose pitch quality is known.
    int provided_ = -2;   ///< The listener has got all audio before this frame.
    int brokenOff_ = -2;  ///< Where the last utterance that was too long has ended.
    std::vector<std::int8_t> qualities_;
    std::size_t qualityIndex_ = 0;

    ClipMeter clips_;
    int volume_ = 0;
    EnergyMean noiseEnergy_, speechEnergy_;
    int noiseLevels_[4] = {32767, 32767, 32767, 32767};
    std::vector<short> noisePools_[4];
    std::size_t noiseIndex_ = 0;
    std::size_t noiseCount_ = 0;

    // The present decision. Times are numbers of frames for which a decision was made.
    int decidedCount_ = 0;
    int start_ = -1;
    int end_ = -1;
    bool inSpeech_ = false;
    bool endIsReady_ = false;  ///< Whether the end must be reported.
    bool tooLong_ = false;
    /// Whether an utterance has ended, but a new one may still move that end.
    bool hasEnded_ = false;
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

    /// The volume of a frequency channel over the last 100 frames.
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
