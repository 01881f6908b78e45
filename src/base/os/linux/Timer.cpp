#include "base/os/linux/Timer.h"

#include <sys/time.h>

namespace QEL {

Timer::Timer(bool startNow) {
    if (startNow) start();
}

void Timer::start() {
    if (running_) return;
    startTime_ = getTimeSinceX();
    running_ = true;
}

void Timer::stop() {
    elapsed_ = getElapsed();
    running_ = false;
}

long long Timer::getElapsed() const {
    return running_ ? elapsed_ + getTimeSinceX() - startTime_ : elapsed_;
}

long long Timer::getTimeSinceX() const {
    timeval now{};
    ::gettimeofday(&now, nullptr);
    return static_cast<long long>(now.tv_sec) * 1000000 + now.tv_usec;
}

}  // namespace QEL
