#pragma once

#include <condition_variable>
#include <mutex>

namespace QEL {

/// An event that releases one waiter and then clears itself. Events do not add up.
class Signal {
public:
    Signal() = default;
    Signal(const Signal&) = delete;
    Signal& operator=(const Signal&) = delete;
    virtual ~Signal() = default;

    void signal();
    void clear();
    void wait();
    /// Returns after the time at the latest, false then; the signal is clear in any case. Setting
    /// the wall clock makes no difference.
    bool wait(unsigned milliseconds);

private:
    std::mutex mutex_;
    std::condition_variable condition_;
    bool signaled_ = false;
};

}  // namespace QEL
