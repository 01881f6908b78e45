#pragma once

#include <condition_variable>
#include <mutex>

#include "client/RefObject.h"

namespace ORV {

/// Releases one waiter and then clears itself. Several signals before a wait count as one.
class Event : public RefObject {
public:
    void signal();
    bool wait();
    /// False when the time ran out.
    bool wait(unsigned milliseconds);
    void clear();

private:
    std::mutex mutex_;
    std::condition_variable condition_;
    bool signalled_ = false;
};

}  // namespace ORV
