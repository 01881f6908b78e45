#pragma once

#include <condition_variable>
#include <mutex>

#include "audio/FrameLog.h"
#include "audio/IAudioStream.h"

namespace QEL {

class SampleStreamFromLogger;

/// Keeps all that is read through it, for any number of readers on other threads.
class SampleStreamLogger : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamLogger", ISampleStream)

public:
    explicit SampleStreamLogger(ISampleStream* source) : source_(source) {}
    static Ref<SampleStreamLogger> construct(ISampleStream* source);

    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override;
    unsigned int getFrameRate() const override;
    /// Keeps the samples that it skips, too.
    unsigned int skipFrames(unsigned int n) override { return ISampleStream::skipFrames(n); }
    /// Closes the source. Readers can go on.
    void close() override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

    unsigned int getCurrentEndTimeInSamples() const;
    /// How much was read, in milliseconds from the start.
    unsigned int getCurrentEndTime() const;
    unsigned int getLogBeginTime() const { return 0; }

    /// A reader for the samples up to before `endSample`, even if they weren't read from the source
    /// yet.
    Ref<SampleStreamFromLogger> extractSamples(int startSample, int endSample);
    /// A reader that goes on as long as the recording does.
    Ref<SampleStreamFromLogger> extractSamplesAfter(int startSample);
    Ref<SampleStreamFromLogger> extract(int startMs, int endMs);
    Ref<SampleStreamFromLogger> extractAfter(int startMs);
    /// A reader that goes backwards from `startMs` and ends with the sample after `endMs`.
    Ref<SampleStreamFromLogger> reverseExtract(int startMs, int endMs);

private:
    friend class SampleStreamFromLogger;
    friend class ReverseSampleStreamFromLogger;

    // The caller holds the mutex.
    bool isSourceActive() const { return source_ && source_->isActive(); }
    void askSource() const;

    int sampleAt(int ms) const;

    mutable std::mutex mutex_;  ///< Locked before the source's mutex.
    std::condition_variable changed_;
    Ref<ISampleStream> source_;  ///< Null once it has ended.
    FrameLog<short, 16384> log_;
    mutable unsigned int frameRate_ = 0;  ///< 0 until the source was asked for it.
    mutable long long startTime_ = 0;
};

/// Reads what a logger has kept. Waits at the end of the recording while its source is active.
class SampleStreamFromLogger : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamFromLogger", ISampleStream)

public:
    /// With the end -1, the reader goes on as long as the recording does.
    SampleStreamFromLogger(SampleStreamLogger* logger, int startSample, int endSample);

    /// How many samples there are up to the end. Without an end, those that were recorded.
    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    unsigned int skipFrames(unsigned int n) override { return ISampleStream::skipFrames(n); }
    /// Makes `read` throw, also one that is waiting.
    void close() override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

protected:
    Ref<SampleStreamLogger> logger_;
    // Guarded by the logger's mutex.
    long long position_;
    long long end_;
    bool closed_ = false;

private:
    unsigned int frameRate_;
    long long startTime_;
};

/// Goes backwards and never waits.
class ReverseSampleStreamFromLogger : public SampleStreamFromLogger {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/ReverseSampleStreamFromLogger", ISampleStream)

public:
    /// Ends before `endSample`. When `startSample` is the next one to be recorded, begins with the
    /// last sample that there is.
    ReverseSampleStreamFromLogger(SampleStreamLogger* logger, int startSample, int endSample);

    unsigned int available() const override;
    bool isActive() const override { return false; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;
};

}  // namespace QEL
