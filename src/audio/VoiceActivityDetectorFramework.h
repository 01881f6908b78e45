#pragma once

#include <atomic>
#include <deque>
#include <vector>

#include "audio/VoiceActivityDetectorSPI.h"
#include "base/ObjectInputStream.h"

namespace QEL {

class SampleStreamFromVAD;

/// Finds segments of speech. A plug-in decides what is speech. Serves one thread at a time: reading
/// a segment also reads the source as far as needed.
class VoiceActivityDetectorFramework : public VoiceActivityDetectorContext {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/VoiceActivityDetectorFramework",
               IVoiceActivityDetector)

public:
    explicit VoiceActivityDetectorFramework(VoiceActivityDetectorSPI* plugin) : plugin_(plugin) {}
    ~VoiceActivityDetectorFramework() override;
    static Ref<VoiceActivityDetectorFramework> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() {
        registerReader<VoiceActivityDetectorFramework>();
    }

    Ref<VoiceActivityDetectorSPI> getSpi() const { return plugin_; }
    String toString() const override { return plugin_->toString(); }

    void setSensitivity(float value) override { plugin_->setSensitivity(value); }
    float getSensitivity() const override { return plugin_->getSensitivity(); }
    float getThresholdForSensitivity(float value) const override {
        return plugin_->getThresholdForSensitivity(value);
    }
    void setTimeout(int ms) override { plugin_->setTimeout(ms); }
    int getTimeout() const override { return plugin_->getTimeout(); }
    /// Sets a new source. A segment that is being read ends there. Null only does that.
    void setAudioSource(IAudioStream* source) override;
    Ref<IAudioStream> getAudioSource() const override;
    /// The next segment. The rest of the previous one can still be read.
    Ref<ISampleStream> getNextSegment() override;
    Ref<ISampleStream> getNextSegment(int maxMs) override;
    bool wasCurrentSegmentDrained() const override { return !current_; }
    bool isFinished() const override { return !source_ && segments_.empty(); }
    /// For any thread.
    float getCurrentAudioLevel() const override { return level_.load(std::memory_order_relaxed); }
    long long getEndTimeOfFinalizedAudio() const override;
    void write(ObjectOutputStream* out) const override;

    unsigned int getSampleRate() const override { return sampleRate_; }
    void readChunk(unsigned int n) override;
    unsigned int getChunkSize() const override {
        return static_cast<unsigned>(getChunkEndTime() - chunkStart_);
    }
    unsigned long long getChunkStartTime() const override { return chunkStart_; }
    unsigned long long getChunkEndTime() const override {
        return historyStart_ + (samples_.size() - dropped_);
    }
    const short* getChunkBegin() const override {
        return samples_.data() + dropped_ + static_cast<std::size_t>(chunkStart_ - historyStart_);
    }
    void emitSamples(unsigned long long startTime, unsigned long long endTime) override;
    void discardSamplesBefore(unsigned long long endTime) override;
    unsigned long long getHistoryStartTime() const override { return firstNotDiscarded_; }
    unsigned long long getHistoryEndTime() const override { return chunkStart_; }
    void sendAudioLevel(float level, int) override {
        level_.store(level, std::memory_order_relaxed);
    }

private:
    friend class SampleStreamFromVAD;

    struct SegmentBoundaries {
        unsigned long long startTime;
        unsigned long long endTime;
        unsigned long long readPtrTime;  ///< The next sample that the reader of the segment gets.
    };

    Ref<ISampleStream> findSegment(long long maxSamples);
    Ref<ISampleStream> continueSearchForSegmentStart();
    void triggerReadChunk();
    void dropSamplesBefore(unsigned long long time);
    long long timeOf(unsigned long long sample) const;
    /// Whether the first segment may still get longer: no later audio was found to be silence.
    bool isOpen() const { return firstNotDiscarded_ <= segments_.front().endTime; }
    bool canGrow() const { return source_ && isOpen(); }
    unsigned int readSegment(short* buffer, unsigned int n);
    void detachStream();

    /// The stream of the segment that is being read. Not owned.
    SampleStreamFromVAD* current_ = nullptr;
    Ref<VoiceActivityDetectorSPI> plugin_;
    Ref<ISampleStream> source_;  ///< Null once it has ended.
    unsigned int sampleRate_ = 0;
    long long sourceStart_ = 0;  ///< The start time of the source, in milliseconds.

    /// The history, followed by the present chunk. Samples that were dropped are removed now and
    /// then.
    std::vector<short> samples_;
    std::size_t dropped_ = 0;
    unsigned long long historyStart_ = 0;
    unsigned long long chunkStart_ = 0;
    unsigned long long firstNotDiscarded_ = 0;
    std::deque<SegmentBoundaries> segments_;  ///< The segments that weren't read to their end.
    std::atomic<float> level_{0};
    long long samplesRead_ = 0;
};

/// The samples of one segment.
class SampleStreamFromVAD : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamFromVAD", ISampleStream)

public:
    SampleStreamFromVAD(VoiceActivityDetectorFramework* detector, long long startTime)
        : detector_(detector), frameRate_(detector->getSampleRate()), startTime_(startTime) {}
    ~SampleStreamFromVAD() override { cutSegmentTail(); }

    /// How many samples were saved when the detector went on. 0 before that.
    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

    /// Copies the rest of the segment into this stream, so that the detector can go on.
    void bufferSegmentTail();
    void cutSegmentTail();

private:
    Ref<VoiceActivityDetectorFramework> detector_;  ///< Null once the segment is complete.
    unsigned int frameRate_;
    long long startTime_;
    std::vector<short> tail_;
    std::size_t tailPosition_ = 0;
};

}  // namespace QEL
