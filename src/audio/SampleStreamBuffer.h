#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "audio/IAudioStream.h"

namespace QEL {

/// Hands samples from the thread that writes them to the one that reads them. Close or deactivate
/// it before the last reference goes while somebody may still wait.
class SampleStreamBuffer : public ISampleStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SampleStreamBuffer", ISampleStream)

public:
    /// Makes a buffer for 2048 samples.
    SampleStreamBuffer(unsigned int frameRate, long long startTime)
        : samples_(2048), frameRate_(frameRate), startTime_(startTime) {}

    unsigned int available() const override;
    unsigned int availableSpace() const;
    /// False once the writer has ended the stream, even if samples are left.
    bool isActive() const override;
    long long getStartTime() const override { return startTime_; }
    unsigned int getFrameRate() const override { return frameRate_; }
    unsigned int skipFrames(unsigned int n) override { return ISampleStream::skipFrames(n); }
    /// Ends reading and writing at once: reads return what they have so far, writes throw.
    void close() override;
    using ISampleStream::read;
    unsigned int read(short* buffer, unsigned int n) override;

    /// Writes as many samples as fit. Returns how many.
    unsigned int writeNonBlocking(const short* samples, unsigned int n);
    /// Waits until there is room for all samples. When there are more than the buffer can hold,
    /// makes it larger.
    void writeBlocking(const short* samples, unsigned int n);
    void writeResizing(const short* samples, unsigned int n);
    /// Tells that no more samples will be written.
    void deactivate();
    /// Sets how many samples the buffer can hold. Does nothing when those in it wouldn't fit.
    void setBufferSize(unsigned int n);

private:
    // The caller holds the mutex.
    unsigned int space() const { return static_cast<unsigned>(samples_.size()) - count_; }
    unsigned int append(const short* samples, unsigned int n);
    void resize(unsigned int n);

    mutable std::mutex mutex_;
    std::condition_variable dataArrived_;
    std::condition_variable spaceArrived_;
    std::vector<short> samples_;  ///< A ring.
    unsigned int first_ = 0;
    unsigned int count_ = 0;
    unsigned int frameRate_;
    long long startTime_;
    bool active_ = true;
    bool closed_ = false;
};

}  // namespace QEL
