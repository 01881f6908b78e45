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

/// Finds speech with models of the sound of speech, silence and music, or by its level above the
/// noise, or by both. It makes a decision every five frames of 10 ms.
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

    /// Reads models from a file. "" stands for the built-in ones. Without models, only levels
    /// count.
    bool loadMixtureModel(const char* path);

private:
    enum Mode { ModelsOnly, DetectorOnly, Both };
    struct Properties;
    struct CloseFile {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    bool usesModels() const { return mode_ != DetectorOnly; }
    bool usesDetector() const { return mode_ != ModelsOnly; }
    /// Converts milliseconds to frames.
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
    int shift_ = 160;  ///< How many samples a frame has.
    int frameMs_ = 10;
    int unitBytes_ = 320;  ///< How many bytes of input a frame has.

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
    std::vector<float> powers_;  ///< The power of the latest frames, by position.
    std::vector<float> deltas_;
    std::vector<int> spectrum_;

    // Positions are numbers of frames since `resume`.
    int unitCount_ = 0;
    int frameCount_ = 0;
    int provided_ = 0;
    int startFrame_ = -1;
    int lastEnd_ = -1;
    bool inSpeech_ = false;
    int hangover_ = 0;  ///< How many frames of silence end the utterance.
    int onset_ = 0;
    int silence_ = 0;
    int gap_ = 0;       ///< The length of the present gap in the beginning of an utterance.
    int forgiven_ = 0;  ///< The length of all gaps in this beginning.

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
