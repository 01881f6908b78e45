#include "base/ProgressIndicator.h"

#include "base/Exception.h"

namespace QEL {

namespace {

void check(bool accepted) {
    if (!accepted) QEL_THROW(IllegalArgumentException, static_cast<const char*>(nullptr));
}

bool isPercent(int n) { return n >= 0 && n <= 100; }

}  // namespace

void ProgressIndicator::setRange(int start, int end) {
    check(isPercent(start) && isPercent(end) && start < end);
    const MutexLock lock(mutex_);
    rangeStart_ = start;
    rangeEnd_ = end;
    localPercent_ = 0;
}

void ProgressIndicator::reset() {
    const MutexLock lock(mutex_);
    setRange(0, 100);
    percentDone_ = 0;
}

void ProgressIndicator::setPercentDone(int percent) {
    check(isPercent(percent));
    const MutexLock lock(mutex_);
    percentDone_ = percent;
}

int ProgressIndicator::getPercentDone() const {
    const MutexLock lock(mutex_);
    return percentDone_;
}

void ProgressIndicator::setLocalPercentDone(int percent) {
    check(isPercent(percent));
    const MutexLock lock(mutex_);
    localPercent_ = percent;
    percentDone_ = rangeStart_ + static_cast<int>((rangeEnd_ - rangeStart_) * 0.01 * percent);
}

int ProgressIndicator::getLocalPercentDone() const {
    const MutexLock lock(mutex_);
    return localPercent_;
}

}  // namespace QEL
