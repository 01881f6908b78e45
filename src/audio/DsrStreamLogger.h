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
    /// Keeps the frames that it skips, too.
    unsigned int skipFrames(unsigned int n) override;
    using IDsrStream::read;
    bool read(float* frame) override;
    unsigned int getDimension() const override { return dimension_; }

    /// Sets a start time in place of that of the source.
    void setStartTime(long long ms);
    /// How many frames were read.
    unsigned int getCurrentEndTimeInSamples() const;

    /// A reader for everything, also for what will be recorded later.
    Ref<DsrStreamFromLogger> extractAll();
    Ref<DsrStreamFromLogger> extract(unsigned int startFrame, unsigned int endFrame);

private:
    friend class DsrStreamFromLogger;

    long long startTime() const { return startTime_ == -1 ? source_->getStartTime() : startTime_; }

    mutable std::mutex mutex_;  ///< Locked before the source's mutex.
    std::condition_variable changed_;
    const Ref<IDsrStream> source_;
    unsigned int dimension_;
    FrameLog<float, 100> log_;
    long long startTime_ = -1;  ///< -1 means the start time of the source.
};

/// Reads what a logger has kept. Waits at the end of the recording while its source is active.
class DsrStreamFromLogger : public IDsrStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/DsrStreamFromLogger", IDsrStream)

public:
    /// With the end -1, the reader goes on as long as the recording does.
    DsrStreamFromLogger(DsrStreamLogger* logger, int startFrame, int endFrame);

    /// How many frames there are up to the end. Without an end, those that were recorded.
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
