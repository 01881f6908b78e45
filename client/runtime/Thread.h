#pragma once

#include <pthread.h>

#include <atomic>
#include <memory>

#include "client/runtime/Logger.h"
#include "client/runtime/Mutex.h"

namespace ORV {

/// A thread that runs its body once. A derived class makes `run` return and joins in its own
/// destructor: when the one of this class begins, `run` has lost its object.
class Thread {
public:
    explicit Thread(Logger* logger);
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Does nothing after the first time. A failure is only logged.
    void start();
    /// Returns when `run` has ended, at once when it never began.
    void join();
    /// Waits for so long at most, rounded up to a multiple of 100 ms.
    void join(unsigned milliseconds);
    bool isRunning() const;

protected:
    virtual void run() = 0;
    /// Whether the caller is this thread, inside of `run`.
    bool isOwnThread() const { return pthread_equal(self_, pthread_self()); }

public:
    /// When the thread itself destroys the object, it goes on without it.
    virtual ~Thread();

protected:
    Logger* logger_;

private:
    /// What the thread still needs when the object is gone.
    struct State;

    static void* threadEntry(void* state);

    Mutex mutex_;
    std::shared_ptr<State> state_;
    pthread_t handle_{};
    bool created_ = false;
    std::atomic<pthread_t> self_{};  ///< Set by the thread itself.
};

}  // namespace ORV
