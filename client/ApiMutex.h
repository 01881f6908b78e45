#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

/// A recursive mutex whose owner can give it back, all levels at once, while it waits for another
/// thread.
class ApiMutex {
public:
    void lock() {
        std::unique_lock guard(mutex_);
        const std::thread::id self = std::this_thread::get_id();
        if (owner_ != self) {
            free_.wait(guard, [&] { return depth_ == 0; });
            owner_ = self;
        }
        ++depth_;
    }

    void unlock() {
        const std::lock_guard guard(mutex_);
        if (--depth_ == 0) {
            owner_ = {};
            free_.notify_one();
        }
    }

    /// Without the mutex for the length of a scope. Does nothing on a thread that doesn't own it.
    class GivenBack {
    public:
        explicit GivenBack(ApiMutex& mutex) : mutex_(mutex) {
            const std::lock_guard guard(mutex_.mutex_);
            if (mutex_.owner_ != std::this_thread::get_id()) return;
            depth_ = std::exchange(mutex_.depth_, 0);
            mutex_.owner_ = {};
            mutex_.free_.notify_one();
        }
        ~GivenBack() {
            if (depth_ == 0) return;
            std::unique_lock guard(mutex_.mutex_);
            mutex_.free_.wait(guard, [&] { return mutex_.depth_ == 0; });
            mutex_.owner_ = std::this_thread::get_id();
            mutex_.depth_ = depth_;
        }
        GivenBack(const GivenBack&) = delete;
        GivenBack& operator=(const GivenBack&) = delete;

    private:
        ApiMutex& mutex_;
        int depth_ = 0;
    };

private:
    std::mutex mutex_;
    std::condition_variable free_;
    std::thread::id owner_;
    int depth_ = 0;
};
