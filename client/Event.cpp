#include "client/Event.h"

#include <chrono>
#include <utility>

namespace ORV {

void Event::signal() {
    const std::lock_guard lock(mutex_);
    signalled_ = true;
    // Under the lock, since the waiter may destroy the event as soon as it has it.
    condition_.notify_one();
}

bool Event::wait() {
    std::unique_lock lock(mutex_);
    condition_.wait(lock, [this] { return signalled_; });
    signalled_ = false;
    return true;
}

bool Event::wait(unsigned milliseconds) {
    std::unique_lock lock(mutex_);
    condition_.wait_for(lock, std::chrono::milliseconds(milliseconds),
                        [this] { return signalled_; });
    return std::exchange(signalled_, false);
}

void Event::clear() {
    const std::lock_guard lock(mutex_);
    signalled_ = false;
}

}  // namespace ORV
