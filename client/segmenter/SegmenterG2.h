#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "client/segmenter/FourStateSegmenter.h"
#include "client/segmenter/SegmenterBase.h"
#include "client/segmenter/SignalLevels.h"
#include "client/segmenter/UnitBuffers.h"

namespace ORV {

class Logger;

/// The usual segmenter. Three detectors watch the volume of frames of 20 ms. The main one compares
/// it with thresholds that rise with the noise, the second with the loudest volume of late, and the
/// third looks at its variation. To start an utterance, the main one and the third must agree; to
/// end it, any one is enough.
class SegmenterG2 : public SegmenterBase {
public:
    SegmenterG2(int samplesPerSec, int dataType, Logger* logger);

    void setSamplesPerSec(int samplesPerSec) override;
    void setDataType(int dataType) override;
    void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs, int postForcedTimeMs,
                           int minTimeMs) override;
    void setMaxTime(int ms) override;
    void setThreshold(int threshold) override;
    void setAttackThreshold(int threshold) override;
    void setOutThreshold(int threshold) override;
    void setMVThreshold(int threshold) override;
    int setProperties(const char* text) override;
    const char* getProperties() override;
    void resume() override;
    void suspend() override;
    void addData(const char* data, int byteCount) override;

    // Lengths and widths are numbers of frames.
    void setSpeechStartMinLength(short frameCount);
    short getSpeechStartMinLength() const { return speechStartMin_; }
    void setSpeechEndMinLength(short frameCount);
    short getSpeechEndMinLength() const { return speechEndMin_; }
    void setSmoothingWidth(short width);
    short getSmoothingWidth() const { return smoothingWidth_; }
    void setSmoothingWidth4mv(short width);
    short getSmoothingWidth4mv() const { return smoothingWidth4mv_; }
    void setSmoothingWidth4noiseVolume(short width);
    short getSmoothingWidth4noiseVolume() const { return smoothingWidth4noiseVolume_; }
    void setDecayThreshold100(short percentage);
    short getDecayThreshold100() const { return decayThreshold100_; }
    void setNoisePoolSize(int frameCount);
    int getNoisePoolSize() const { return noisePoolSize_; }
    void setNoiseLevelUpdateMVThreshold(int threshold);
    int getNoiseLevelUpdateMVThreshold() const { return noiseLevelUpdateMVThreshold_; }
    /// Sets the noise level for which the thresholds were chosen.
    void setNoiseLevelBase(int level);

private:
    struct Properties;
    using State = FourStateSegmenter::State;

    // Positions are numbers of frames since `resume`.
    static constexpr int kNone = 0x7FFFFFFF;
    static constexpr int kHistorySize = 8192;
    static constexpr int kFrameMs = 20;
    static constexpr int kMaxPostForcedFrames = 40;
    /// The buffer never keeps more than ten minutes, whatever the settings are.
    static constexpr int kMaxBufferFrames = 30000;

    /// The time of a frame in milliseconds. Where 20 ms aren't a whole number of samples, frames
    /// are a little shorter. It starts again from 0 after weeks of audio.
    int timeOf(int position) const {
        return static_cast<int>(std::int64_t{position} * sampleCount_ * 1000 /
                                std::max<int>(samplesPerSec_, 1));
    }
    void segment_(const unsigned char* frame);
    void measure(unsigned char* stored);
    void adjustStored(unsigned char* stored) const;
    int meanVolume(int width) const;
    int variation() const;
    void inSilence();
    void inAttack();
    void inSpeech();
    void inRelease();
    void decay();
    void fireAudioStarted_(int start);
    void fireAudioProvided_(int to);
    void fireAudioEnded_(int end);
    void updateNoiseLevel(int volume);
    void updateSteadyNoise();
    void increaseOutThreshold();
    void resetParam();
    void prepareBuffer_();
    void prepareRestBuffer_();
    void clearVolumeHistoryBuffer_();
    void updateFilter();
    void publishLevels();

    template <class F>
    void forEachDetector(F f) {
        for (FourStateSegmenter* d : {&main_, &peakRelative_, &variation_}) f(*d);
    }
    int noiseOffset() const;

    FourStateSegmenter main_, peakRelative_, variation_;
    int sampleCount_ = 0;  ///< How many samples a frame has.

    // Settings. Times are numbers of frames.
    int preFrames_ = 20;
    int preForcedFrames_ = 10;
    int postForcedFrames_ = 5;
    int minFrames_ = 10;
    int maxFrames_ = 0;
    int threshold_ = 6144;
    int attackThreshold_ = 6144;
    int outThreshold_ = 6144;
    int baseOutThreshold_ = 6144;
    int mvThreshold_ = 50;
    short speechStartMin_ = 3;
    short speechEndMin_ = 30;
    short decayThreshold100_ = 20;
    short baseDecayThreshold100_ = 20;
    short smoothingWidth_ = 1;
    short smoothingWidth4mv_ = 10;
    short smoothingWidth4noiseVolume_ = 1;
    int decayFrames_ = 0;
    int decayIntervalFrames_ = 75;
    int decayFactor100_ = 50;
    int volumeFilteringLow_ = 0;  ///< In hertz, like the next one.
    int volumeFilteringHigh_ = 600;
    int volumeFactor100_ = 100;
    int noiseLevelBase_ = 0;
    int noisePoolSize_ = 30;
    int noiseLevelUpdateMVThreshold_ = 50;
    int tooLoudVolume_ = 0;
    int tooLoudThreshold_ = 0;
    bool outputAdjustedSignal_ = false;

    UnitRing ring_;
    UnitCutter cutter_;
    std::vector<short> samples_;
    /// Half the width, in samples, of the window whose mean is subtracted; 0 for none.
    int lowHalfWidth_ = 0;
    int highHalfWidth_ = 0;  ///< Half the width of the window that smooths the samples.

    // The present frame
    int offset_ = 0;  ///< The mean of the previous frame's samples.
    float squares_ = 0;
    int volume_ = 0;
    ClipMeter clips_;

    std::vector<int> volumes_ = std::vector<int>(kHistorySize);
    int noiseLevel_ = 512;
    std::vector<short> noisePool_;
    std::size_t noiseIndex_ = 0;
    std::size_t noiseCount_ = 0;
    int steadyNoise_ = 0;  ///< The volume of audio that is too even for speech.
    int maxVolume_ = 0;
    EnergyMean noiseEnergy_, speechEnergy_;

    // The present utterance
    int frameCount_ = 0;
    int provided_ = 0;
    int startFrame_ = -1;
    int endFrame_ = -1;
    State state_ = State::Silence;
    bool inUtterance_ = false;
    bool tooLong_ = false;
    bool silenceSeen_ = false;
    /// Where the utterance ends, if the audio behind it stays quiet. While `endIsPending_` is true,
    /// that audio is held back.
    int pendingEnd_ = kNone;
    bool endIsPending_ = false;
};

}  // namespace ORV
