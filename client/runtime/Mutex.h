#pragma once

#include <atomic>

#include "base/os/linux/Mutex.h"

namespace ORV {

using Mutex = QEL::Mutex;
using MutexLock = QEL::MutexLock;

class ThreadSafeCounter {
public:
    /// The new count.
    int inc() { return ++count_; }

private:
    std::atomic<int> count_{0};
};

}  // namespace ORV
