/*
 * Runs an object's `run` on a POSIX thread and lets other threads wait for its end. `start` hands
 * the new thread its own shared pointer to `State`, so the running flag, its mutex and the
 * condition variable outlast the object if `run` destroys it. Both `join` methods wait for that
 * flag, while only the destructor joins or detaches the POSIX thread itself.
 */
#include "client/runtime/Thread.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "base/Exception.h"

namespace ORV {

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr std::size_t kStackSize = 8 << 20;
#else
constexpr std::size_t kStackSize = 1 << 20;
#endif

const char* errorName(int error) {
    switch (error) {
        case EAGAIN:
            return "EAGAIN";
        case EINVAL:
            return "EINVAL";
        case EPERM:
            return "EPERM";
        default:
            return "UNKNOWN";
    }
}

}  // namespace

// The mutex guards `running` alone. The two pointers are written before the thread exists and
// don't change afterwards, so `threadEntry` reads them without it.
struct Thread::State {
    std::mutex mutex;
    std::condition_variable ended;
    bool running = false;
    Thread* thread = nullptr;
    Logger* logger = nullptr;

    void set(bool isRunning) {
        const std::lock_guard lock(mutex);
        running = isRunning;
        ended.notify_all();
    }
};

Thread::Thread(Logger* logger) : logger_(logger), state_(std::make_shared<State>()) {
    state_->thread = this;
    state_->logger = logger;
}

Thread::~Thread() {
    if (!created_) return;
    // A thread can't join itself, so one that destroys its own object is detached, and the system
    // frees its resources when it ends.
    if (pthread_equal(handle_, pthread_self())) {
        pthread_detach(handle_);
        return;
    }
    pthread_join(handle_, nullptr);
}

void Thread::start() {
    const MutexLock lock(mutex_);
    if (logger_) logger_->logging("Thread::start() [START]");
    // After a failure `created_` stays false, so a later call tries again and the destructor has
    // nothing to join.
    if (!created_) {
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        pthread_attr_setstacksize(&attributes, kStackSize);
        auto state = std::make_unique<std::shared_ptr<State>>(state_);
        // Set before the thread exists, or it could end before it is said to run.
        state_->set(true);
        const int error = pthread_create(&handle_, &attributes, threadEntry, state.get());
        pthread_attr_destroy(&attributes);
        if (error) {
            state_->set(false);
            if (logger_) {
                logger_->logging(
                    "Thread::start() -> can't create and start thread (error: %d [%s])", error,
                    errorName(error));
            }
            return;
        }
        state.release();  // The thread owns the state from here on.
        created_ = true;
    }
    if (logger_) logger_->logging("Thread::start() [END]");
}

void* Thread::threadEntry(void* argument) {
    const std::unique_ptr<std::shared_ptr<State>> holder(
        static_cast<std::shared_ptr<State>*>(argument));
    State* const state = holder->get();
    // Read before `run`, because the object may be gone when that returns; everything after `run`
    // goes through `state`.
    Logger* const logger = state->logger;
    Thread* const thread = state->thread;
    {
        // `start` may still be writing the handle, which the destructor reads.
        const MutexLock lock(thread->mutex_);
    }
    thread->self_ = pthread_self();
    try {
        thread->run();
    } catch (const QEL::Exception& e) {
        if (logger) {
            logger->logging("Thread::run() -> exception %s [%s]", e.getName(),
                            e.message() ? e.message() : "");
        }
    } catch (const std::exception& e) {
        if (logger) logger->logging("Thread::run() -> exception [%s]", e.what());
    }
    state->set(false);
    return nullptr;
}

bool Thread::isRunning() const {
    const std::lock_guard lock(state_->mutex);
    return state_->running;
}

void Thread::join() {
    std::unique_lock lock(state_->mutex);
    state_->ended.wait(lock, [this] { return !state_->running; });
}

void Thread::join(unsigned milliseconds) {
    std::unique_lock lock(state_->mutex);
    // Rounds up: 1 gives 100, 101 gives 200, and 0 stays 0, which only tests the flag. `ull` keeps
    // the addition from overflowing for the largest limits.
    const std::chrono::milliseconds limit((milliseconds + 99ull) / 100 * 100);
    state_->ended.wait_for(lock, limit, [this] { return !state_->running; });
}

}  // namespace ORV
