#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "client/features/FeatureFrameProducerG4.h"
#include "client/features/MixtureModel.h"
#include "client/segmenter/SegmenterBase.h"
#include "client/segmenter/UnitBuffers.h"
#include "client/segmenter/VoiceDetector.h"

namespace ORV {

class Logger;

/// Finds speech by models of its sound, of silence and of music, by its level above the noise, or
/// by both. Decides every five frames of 10 ms.
class SegmenterG4 : public SegmenterBase, private FeatureFrameProducerG4Listener {
public:
    SegmenterG4(int samplesPerSec, int dataType, Logger* logger);

    void setSamplesPerSec(int samplesPerSec) override;
    void setDataType(int dataType) override;
    void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs, int postForcedTimeMs,
                           int minTimeMs) override;
    void setMaxTime(int ms) override;
    void setThreshold(int threshold) override;
    void setVolumeMode(int mode) override;
    int getVolumeMode() const override { return volumeMode_; }
    int setProperties(const char* text) override;
    const char* getProperties() override;
    void resume() override;
    void suspend() override;
    void addData(const char* data, int byteCount) override;

    /// Reads models from a file; "" for the built-in ones. Without models only levels count.
    bool loadMixtureModel(const char* path);

private:
    enum Mode { ModelsOnly, DetectorOnly, Both };
    struct Properties;
    struct CloseFile {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    bool usesModels() const { return mode_ != DetectorOnly; }
    bool usesDetector() const { return mode_ != ModelsOnly; }
    /// Of a time, in frames.
    int framesIn(int ms) const { return ms / frameMs_; }
    int timeOf(int frame) const;

    void prepareProducer();
    void prepareDetector();
    void prepareBuffers();
    void log(const char* line, const char* detail = "") const;
    void openPlot(const std::string& path);

    bool analyse(const unsigned char* unit);
    void featureCreated() override;
    void addModelCosts();
    int findVoice();
    void decide(int voice);
    void updateSpeechState_();
    void inSilence(bool isSpeech);
    void inSpeech(bool isSpeech);
    int hangoverAt(int speechFrames) const;
    void enterSilence();
    void start(int frame);
    void provide(int to);
    void end(int frame, bool isTooLong);
    void publishLevels();

    Logger* const logger_;
    int internalSamplesPerSec_;
    std::unique_ptr<FeatureFrameProducerG4> producer_;
    int shift_ = 160;  ///< Samples of a frame.
    int frameMs_ = 10;
    int unitBytes_ = 320;  ///< The input of a frame.

    // Settings. Times are in milliseconds.
    int mode_ = ModelsOnly;
    int preTime_ = 100;
    int preForcedTime_ = 100;
    int postTime_ = 500;
    int postForcedTime_ = 100;
    int maxTime_ = 40000;
    int decayTime_ = 15000;
    int threshold_ = 5000;
    int powerThreshold_ = -1;
    int sensitivity_ = 50;
    bool writesLog_ = false;
    bool hasMelodyFilter_ = false;
    float melodyPenalty_ = 1.0f;
    int volumeMode_ = 0;
    std::string modelPath_;

    std::unique_ptr<MixtureModel> model_;
    int silenceModel_ = -1;
    int speechModel_ = -1;
    int melodyModel_ = -1;
    std::unique_ptr<VoiceDetector> detector_;
    std::unique_ptr<std::FILE, CloseFile> plot_;

    UnitRing ring_;
    UnitCutter cutter_;
    std::vector<short> samples_;
    std::vector<float> powers_;  ///< Of the latest frames, by their position.
    std::vector<float> deltas_;
    std::vector<int> spectrum_;

    // Positions count frames since `resume`.
    int unitCount_ = 0;
    int frameCount_ = 0;
    int provided_ = 0;
    int startFrame_ = -1;
    int lastEnd_ = -1;
    bool inSpeech_ = false;
    int hangover_ = 0;  ///< How much silence ends the utterance.
    int onset_ = 0;
    int silence_ = 0;
    int gap_ = 0;       ///< In an onset.
    int forgiven_ = 0;  ///< All gaps of an onset.

    float speechCost_ = 0;
    float silenceCost_ = 0;
    float melodyCost_ = 0;
    int volume_ = 0;
    float meanPower_ = 0;
    double blockPower_ = 0;
    EnergyMean noisePower_;
    EnergyMean speechPower_;
    ClipMeter clip_;
};

}  // namespace ORV
