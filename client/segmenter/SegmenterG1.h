#pragma once

#include <cstdint>
#include <vector>

#include "client/segmenter/SegmenterBase.h"
#include "client/segmenter/SignalLevels.h"
#include "client/segmenter/UnitBuffers.h"

namespace ORV {

class Logger;

/// The simplest segmenter. Several loud blocks of 80 ms start an utterance, several quiet ones end
/// it. What counts as loud depends on the noise. It has no properties.
class SegmenterG1 : public SegmenterBase {
public:
    SegmenterG1(int samplesPerSec, int dataType, Logger* logger);

    void setSamplesPerSec(int samplesPerSec) override;
    void setDataType(int dataType) override;
    void setPrePostMinTime(int preTimeMs, int preForcedTimeMs, int postTimeMs, int postForcedTimeMs,
                           int minTimeMs) override;
    void setMaxTime(int ms) override;
    void setThreshold(int threshold) override;
    void setAttackThreshold(int threshold) override;
    void setOutThreshold(int threshold) override;
    int setProperties(const char*) override { return 0; }
    const char* getProperties() override { return ""; }
    void resume() override;
    void suspend() override;
    void addData(const char* data, int byteCount) override;
    int getSNR(int) const override { return 0; }

private:
    static constexpr int kHistorySize = 8192;
    static constexpr int kBlockMs = 80;

    /// The time of a block in milliseconds. It starts again from 0 after weeks of audio.
    static int timeOf(int position) {
        return static_cast<int>(static_cast<std::uint32_t>(position) * kBlockMs);
    }
    void segment_(const unsigned char* block);
    int decode(const unsigned char* unit) const;
    void measure(const unsigned char* block);
    int volumeAt(int position) const {
        return volumes_[static_cast<std::size_t>(position) % kHistorySize];
    }
    void inSilence();
    void inSpeech();
    void fireAudioStarted_(int end);
    void fireAudioProvided_(int to);
    void fireAudioEnded_(int end);
    void updateNoiseLevel(int volume);
    void prepareBuffer_();
    void prepareRestBuffer_();
    void clearVolumeHistoryBuffer_();
    void publishLevels();

    int unitCount_ = 0;  ///< How many 16-bit units a block has.

    // Settings. Times are numbers of blocks.
    int preBlocks_ = 5;
    int postBlocks_ = 10;
    int minBlocks_ = 2;
    int maxBlocks_ = 0;
    int threshold_ = 4096;
    int attackThreshold_ = 512;
    int outThreshold_ = 2048;

    int noiseLevel_ = 1024;
    int noiseSum_ = 32768;
    int startUpNoiseSum_ = 4096;
    int startUpCount_ = 0;

    UnitRing ring_;
    UnitCutter cutter_;
    std::vector<int> volumes_ = std::vector<int>(kHistorySize);
    int volume_ = 0;
    int peak_ = 0;
    int offset_ = 0;  ///< The mean of the previous block's samples.

    // The present utterance. Positions are numbers of blocks since `resume`.
    int blockCount_ = 0;
    int provided_ = 0;
    int lastEnd_ = 0;
    bool inSpeech_ = false;
    bool tooLong_ = false;
    /// The number of loud blocks in a row. In speech, all blocks since that row began.
    int loudRun_ = 0;
    int quietRun_ = 0;
    int clipCount_ = 0;
};

}  // namespace ORV
