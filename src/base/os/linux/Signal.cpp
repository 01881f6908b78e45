#include "base/os/linux/Signal.h"

#include <chrono>
#include <utility>

namespace QEL {

void Signal::signal() {
    const std::lock_guard lock(mutex_);
    signaled_ = true;
    // Notifies while the lock is held, since the waiter may destroy the signal as soon as it gets
    // the lock.
    condition_.notify_one();
}

void Signal::clear() {
    const std::lock_guard lock(mutex_);
    signaled_ = false;
}

void Signal::wait() {
    std::unique_lock lock(mutex_);
    condition_.wait(lock, [this] { return signaled_; });
    signaled_ = false;
}

bool Signal::wait(unsigned milliseconds) {
    std::unique_lock lock(mutex_);
    condition_.wait_for(lock, std::chrono::milliseconds(milliseconds),
                        [this] { return signaled_; });
    return std::exchange(signaled_, false);
}

}  // namespace QEL
