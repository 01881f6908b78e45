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
    /// What is skipped is kept, too.
    unsigned int skipFrames(unsigned int n) override { return ISampleStream::skipFrames(n); }
    /// Closes the source. Readers are not affected.
    void close() override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

    unsigned int getCurrentEndTimeInSamples() const;
    /// In milliseconds from the start.
    unsigned int getCurrentEndTime() const;
    unsigned int getLogBeginTime() const { return 0; }

    /// Up to before endSample, whether it was read yet or not.
    Ref<SampleStreamFromLogger> extractSamples(int startSample, int endSample);
    /// Follows the recording.
    Ref<SampleStreamFromLogger> extractSamplesAfter(int startSample);
    Ref<SampleStreamFromLogger> extract(int startMs, int endMs);
    Ref<SampleStreamFromLogger> extractAfter(int startMs);
    /// Backwards, down to the sample after endMs.
    Ref<SampleStreamFromLogger> reverseExtract(int startMs, int endMs);

private:
    friend class SampleStreamFromLogger;
    friend class ReverseSampleStreamFromLogger;

    // With the mutex held.
    bool isSourceActive() const { return source_ && source_->isActive(); }
    void askSource() const;

    int sampleAt(int ms) const;

    mutable std::mutex mutex_;  ///< Taken before that of the source.
    std::condition_variable changed_;
    Ref<ISampleStream> source_;  ///< Null once it has ended.
    FrameLog<short, 16384> log_;
    mutable unsigned int frameRate_ = 0;  ///< 0 until the source was asked.
    mutable long long startTime_ = 0;
};

/// Reads what a logger has kept. Waits at the end of the recording while its source is active.
class SampleStreamFromLogger : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamFromLogger", ISampleStream)

public:
    /// An end of -1 follows the recording.
    SampleStreamFromLogger(SampleStreamLogger* logger, int startSample, int endSample);

    /// Up to the end, if there is one, even if that was not recorded yet.
    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    unsigned int skipFrames(unsigned int n) override { return ISampleStream::skipFrames(n); }
    /// Makes a waiting `read` and all later ones throw.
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
    /// The end is not delivered. Starts at the last sample if startSample is the one to come.
    ReverseSampleStreamFromLogger(SampleStreamLogger* logger, int startSample, int endSample);

    unsigned int available() const override;
    bool isActive() const override { return false; }
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;
};

}  // namespace QEL
