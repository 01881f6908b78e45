#pragma once

#include <condition_variable>
#include <mutex>

#include "audio/FrameLog.h"
#include "audio/IAudioStream.h"

namespace QEL {

class DsrStreamFromLogger;

/// Keeps all feature frames that are read through it, for any number of readers on other threads.
class DsrStreamLogger : public IDsrStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/DsrStreamLogger", IDsrStream)

public:
    explicit DsrStreamLogger(IDsrStream* source)
        : source_(source), dimension_(source->getDimension()), log_(dimension_) {}
    static Ref<DsrStreamLogger> construct(IDsrStream* source);

    unsigned int available() const override { return source_->available(); }
    bool isActive() const override { return source_->isActive(); }
    long long getStartTime() const override;
    unsigned int getFrameRate() const override { return source_->getFrameRate(); }
    /// What is skipped is kept, too.
    unsigned int skipFrames(unsigned int n) override;
    using IDsrStream::read;
    bool read(float* frame) override;
    unsigned int getDimension() const override { return dimension_; }

    /// In place of the source's start time.
    void setStartTime(long long ms);
    /// In frames.
    unsigned int getCurrentEndTimeInSamples() const;

    /// Follows the recording.
    Ref<DsrStreamFromLogger> extractAll();
    Ref<DsrStreamFromLogger> extract(unsigned int startFrame, unsigned int endFrame);

private:
    friend class DsrStreamFromLogger;

    long long startTime() const { return startTime_ == -1 ? source_->getStartTime() : startTime_; }

    mutable std::mutex mutex_;  ///< Taken before that of the source.
    std::condition_variable changed_;
    const Ref<IDsrStream> source_;
    unsigned int dimension_;
    FrameLog<float, 100> log_;
    long long startTime_ = -1;  ///< -1 for that of the source.
};

/// Reads what a logger has kept. Waits at the end of the recording while its source is active.
class DsrStreamFromLogger : public IDsrStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/DsrStreamFromLogger", IDsrStream)

public:
    /// An end of -1 follows the recording.
    DsrStreamFromLogger(DsrStreamLogger* logger, int startFrame, int endFrame);

    /// Up to the end, if there is one, even if that was not recorded yet.
    unsigned int available() const override;
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return logger_->getFrameRate(); }
    unsigned int skipFrames(unsigned int n) override;
    using IDsrStream::read;
    bool read(float* frame) override;
    unsigned int getDimension() const override { return logger_->getDimension(); }

private:
    Ref<DsrStreamLogger> logger_;
    // Guarded by the logger's mutex.
    long long position_;
    long long end_;
    long long startTime_;
};

}  // namespace QEL
