#include "audio/DsrStreamLogger.h"

#include <algorithm>

#include "base/Exception.h"

namespace QEL {

namespace {

unsigned int skip(IDsrStream& stream, unsigned int n) {
    Array<float> frame(stream.getDimension());
    unsigned int done = 0;
    while (done < n && stream.read(frame.data())) ++done;
    return done;
}

}  // namespace

Ref<DsrStreamLogger> DsrStreamLogger::construct(IDsrStream* source) {
    return new DsrStreamLogger(source);
}

long long DsrStreamLogger::getStartTime() const {
    const std::lock_guard lock(mutex_);
    return startTime();
}

void DsrStreamLogger::setStartTime(long long ms) {
    const std::lock_guard lock(mutex_);
    startTime_ = ms;
}

unsigned int DsrStreamLogger::skipFrames(unsigned int n) { return skip(*this, n); }

bool DsrStreamLogger::read(float* frame) {
    const bool got = source_->read(frame);
    const std::lock_guard lock(mutex_);
    if (got) log_.append(frame, 1);
    changed_.notify_all();  // Also when there was no frame, since the stream may have ended.
    return got;
}

unsigned int DsrStreamLogger::getCurrentEndTimeInSamples() const {
    const std::lock_guard lock(mutex_);
    return log_.size();
}

Ref<DsrStreamFromLogger> DsrStreamLogger::extractAll() {
    return new DsrStreamFromLogger(this, 0, -1);
}

Ref<DsrStreamFromLogger> DsrStreamLogger::extract(unsigned int startFrame, unsigned int endFrame) {
    return new DsrStreamFromLogger(this, static_cast<int>(startFrame), static_cast<int>(endFrame));
}

DsrStreamFromLogger::DsrStreamFromLogger(DsrStreamLogger* logger, int startFrame, int endFrame)
    : logger_(logger), position_(startFrame), end_(endFrame) {
    const std::lock_guard lock(logger->mutex_);
    if (startFrame < 0 || static_cast<unsigned>(startFrame) > logger->log_.size()) {
        throwException("audio segment not available yet");
    }
    startTime_ = logger->startTime();
    const unsigned int rate = logger->getFrameRate();
    if (rate > 0) startTime_ += startFrame * 1000LL / rate;
}

unsigned int DsrStreamFromLogger::available() const {
    const std::lock_guard lock(logger_->mutex_);
    const long long end = end_ < 0 ? logger_->log_.size() : end_;
    return static_cast<unsigned>(std::max(end - position_, 0LL));
}

bool DsrStreamFromLogger::isActive() const {
    const std::lock_guard lock(logger_->mutex_);
    return end_ < 0 ? logger_->isActive() : end_ > logger_->log_.size();
}

unsigned int DsrStreamFromLogger::skipFrames(unsigned int n) { return skip(*this, n); }

bool DsrStreamFromLogger::read(float* frame) {
    // Keeps this reader alive: others may give it up while it waits here.
    Ref<DsrStreamFromLogger> self;
    std::unique_lock lock(logger_->mutex_);
    if (end_ >= 0 && position_ >= end_) return false;
    while (logger_->log_.copy(static_cast<unsigned>(position_), frame, 1) == 0) {
        if (!logger_->isActive()) return false;
        self = this;
        logger_->changed_.wait(lock);
    }
    ++position_;
    return true;
}

}  // namespace QEL
