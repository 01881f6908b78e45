#pragma once

#include <atomic>
#include <thread>

#include "base/os/linux/Mutex.h"
#include "base/os/linux/Signal.h"

namespace QEL {

/// Work on a thread of its own. Can be started again once it is finished. Owned by another thread
/// than its own.
class Thread {
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    virtual ~Thread();

    /// Returns once the new thread has begun; does nothing while it runs.
    void start();
    bool isRunning() const { return running_; }

    /// Sleeps. Returns 0, or -1 when a signal has interrupted it.
    static int sleep(int milliseconds);

protected:
    /// The thread's work. Exceptions that leave it go to the error log and end the thread.
    virtual void run() = 0;

    /// Returns when `run` has ended. Every subclass calls this first in its destructor, since `run`
    /// uses members that are gone when the destructor of this class begins.
    void waitUntilFinished();

    Mutex mutex_;  ///< For the use of derived classes.

private:
    static void threadEntryFct(Thread* thread);

    std::thread thread_;
    std::atomic<bool> running_{false};
    Signal started_;
};

}  // namespace QEL
