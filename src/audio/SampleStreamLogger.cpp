/*
 * Records the samples read through it and lets other readers replay parts of the log while it
 * still grows. SampleStreamLogger::read() pulls from the source, appends to log_ and signals
 * changed_, on which forward readers wait for samples not logged yet. The readers use the logger's
 * mutex for their own state too. A short read ends the recording and drops the source. Reverse
 * readers go back over samples that are already logged, so they never wait.
 */
#include "audio/SampleStreamLogger.h"

#include <algorithm>
#include <climits>
#include <cstdint>

#include "base/Exception.h"

namespace QEL {

Ref<SampleStreamLogger> SampleStreamLogger::construct(ISampleStream* source) {
    return new SampleStreamLogger(source);
}

// The caller holds the mutex. Once a rate above 0 is known, the stored values stay and the source
// isn't asked again.
void SampleStreamLogger::askSource() const {
    if (frameRate_ > 0 || !source_) return;
    startTime_ = source_->getStartTime();
    frameRate_ = source_->getFrameRate();
}

unsigned int SampleStreamLogger::available() const {
    const std::lock_guard lock(mutex_);
    return source_ ? source_->available() : 0;
}

bool SampleStreamLogger::isActive() const {
    const std::lock_guard lock(mutex_);
    return isSourceActive();
}

long long SampleStreamLogger::getStartTime() const {
    const std::lock_guard lock(mutex_);
    askSource();
    return startTime_;
}

unsigned int SampleStreamLogger::getFrameRate() const {
    const std::lock_guard lock(mutex_);
    askSource();
    return frameRate_;
}

void SampleStreamLogger::close() {
    const std::lock_guard lock(mutex_);
    if (source_) source_->close();
}

unsigned int SampleStreamLogger::read(short* buffer, unsigned int n) {
    Ref<ISampleStream> source;  // Destroyed after the lock is released.
    {
        const std::lock_guard lock(mutex_);
        // This reference keeps the source alive during the read below, which runs without the lock
        // so that others can use the log meanwhile.
        source = source_;
    }
    if (!source) return 0;
    const unsigned int got = source->read(buffer, n);

    const std::lock_guard lock(mutex_);
    log_.append(buffer, got);
    // Fewer samples than requested count as the end of the source. Its start time and rate must be
    // fetched before it is dropped, or they would be lost if nobody had asked for them.
    if (got < n) {
        askSource();
        source_ = nullptr;
    }
    // Several readers may wait at different positions, so all of them have to look again.
    changed_.notify_all();
    return got;
}

unsigned int SampleStreamLogger::getCurrentEndTimeInSamples() const {
    const std::lock_guard lock(mutex_);
    return log_.size();
}

unsigned int SampleStreamLogger::getCurrentEndTime() const {
    const std::lock_guard lock(mutex_);
    askSource();
    if (frameRate_ == 0) return 0;
    // Multiplies in 64 bits, as the product passes 32 bits after about 4.3 million samples. 12000
    // samples at 8000 Hz give 1500 ms.
    return static_cast<unsigned>(std::uint64_t{log_.size()} * 1000 / frameRate_);
}

// Must be called without the mutex, because getFrameRate() locks it. 250 ms at 8000 Hz give sample
// 2000, and results outside the int range are clamped.
int SampleStreamLogger::sampleAt(int ms) const {
    const std::int64_t sample = std::int64_t{ms} * getFrameRate() / 1000;
    return static_cast<int>(std::clamp<std::int64_t>(sample, INT_MIN, INT_MAX));
}

Ref<SampleStreamFromLogger> SampleStreamLogger::extractSamples(int startSample, int endSample) {
    // Equal values are allowed and give an empty stream.
    if (endSample < startSample) {
        throwException("SampleStreamLogger::extractSamples end<start time");
    }
    return new SampleStreamFromLogger(this, startSample, endSample);
}

Ref<SampleStreamFromLogger> SampleStreamLogger::extractSamplesAfter(int startSample) {
    // A negative end means that the part is open and follows the log as it grows.
    return new SampleStreamFromLogger(this, startSample, -1);
}

Ref<SampleStreamFromLogger> SampleStreamLogger::extract(int startMs, int endMs) {
    return extractSamples(sampleAt(startMs), sampleAt(endMs));
}

Ref<SampleStreamFromLogger> SampleStreamLogger::extractAfter(int startMs) {
    return extractSamplesAfter(sampleAt(startMs));
}

Ref<SampleStreamFromLogger> SampleStreamLogger::reverseExtract(int startMs, int endMs) {
    // Here the start is the later time, since the samples come out backwards.
    if (endMs > startMs) {
        throwException("SampleStreamLogger::extractReverseSignal end>start time");
    }
    return new ReverseSampleStreamFromLogger(this, sampleAt(startMs), sampleAt(endMs));
}

SampleStreamFromLogger::SampleStreamFromLogger(SampleStreamLogger* logger, int startSample,
                                               int endSample)
    : logger_(logger), position_(startSample), end_(endSample) {
    const int startInSamples = startSample;
    QEL_ASSERT(startInSamples >= 0);
    const std::lock_guard lock(logger->mutex_);
    // A start equal to the size of the log is accepted: the reader then begins with the next
    // sample to arrive.
    if (static_cast<unsigned>(startSample) > logger->log_.size()) {
        throwException("audio segment not available yet");
    }
    logger->askSource();
    frameRate_ = logger->frameRate_;
    startTime_ = logger->startTime_;
    // 4000 samples at 8000 Hz put the start 500 ms after that of the logger.
    if (frameRate_ > 0) startTime_ += startSample * 1000LL / frameRate_;
}

unsigned int SampleStreamFromLogger::available() const {
    const std::lock_guard lock(logger_->mutex_);
    const long long end = end_ < 0 ? logger_->log_.size() : end_;
    return static_cast<unsigned>(std::max(end - position_, 0LL));
}

bool SampleStreamFromLogger::isActive() const {
    const std::lock_guard lock(logger_->mutex_);
    // A part with a fixed end stays active until the log has reached that end, however far it has
    // been read.
    return end_ < 0 ? logger_->isSourceActive() : end_ > logger_->log_.size();
}

void SampleStreamFromLogger::close() {
    const std::lock_guard lock(logger_->mutex_);
    // Set under the mutex and signalled, so that a read() waiting in another thread wakes up and
    // throws.
    closed_ = true;
    logger_->changed_.notify_all();
}

unsigned int SampleStreamFromLogger::read(short* buffer, unsigned int n) {
    if (n == 0) return 0;
    // Keeps this reader alive: others may give it up while it waits here.
    Ref<SampleStreamFromLogger> self;
    std::unique_lock lock(logger_->mutex_);
    if (end_ >= 0) {
        // Limits the request to the part, so that the loop doesn't wait for samples beyond it. At
        // position 480 with end 500, a request for 100 becomes 20.
        n = static_cast<unsigned>(std::clamp<long long>(end_ - position_, 0, n));
    }
    unsigned int done = 0;
    for (;;) {
        if (closed_) throwException("SampleStreamFromLogger::read: stream was closed");
        const unsigned int got =
            logger_->log_.copy(static_cast<unsigned>(position_), buffer + done, n - done);
        position_ += got;
        done += got;
        // Checked after the copy, so samples logged just before the source ended are still
        // delivered.
        if (done == n || !logger_->isSourceActive()) return done;
        self = this;
        // Releases the mutex while waiting, which lets the logger append. Waking up without new
        // samples is harmless, as the loop just copies nothing and checks again.
        logger_->changed_.wait(lock);
    }
}

ReverseSampleStreamFromLogger::ReverseSampleStreamFromLogger(SampleStreamLogger* logger,
                                                             int startSample, int endSample)
    : SampleStreamFromLogger(logger, startSample, endSample) {
    // The base constructor has released the mutex by now, so it can be locked again.
    const std::lock_guard lock(logger->mutex_);
    // The base class accepts a start just past the last sample. Reading backwards has to begin at
    // the last one.
    position_ = std::min(position_, static_cast<long long>(logger->log_.size()) - 1);
    // The end is exclusive: from 3 to 0 gives samples 3, 2 and 1. An end of -1 includes sample 0,
    // and nothing lies before that.
    end_ = std::max(end_, -1LL);
}

unsigned int ReverseSampleStreamFromLogger::available() const {
    const std::lock_guard lock(logger_->mutex_);
    return static_cast<unsigned>(std::max(position_ - end_, 0LL));
}

unsigned int ReverseSampleStreamFromLogger::read(short* buffer, unsigned int n) {
    const std::lock_guard lock(logger_->mutex_);
    // Gives 0 once position_ has come down to end_, and also for an empty log, where both are -1.
    n = static_cast<unsigned>(std::clamp<long long>(position_ - end_, 0, n));
    for (unsigned int i = 0; i < n; ++i) {
        buffer[i] = *logger_->log_[static_cast<unsigned>(position_--)];
    }
    return n;
}

}  // namespace QEL
