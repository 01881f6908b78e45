#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace ORV {

/// A recursive mutex whose owner can give it back, all levels at once, while it waits for another
/// thread. Threads get it in the order of their asking: one that feeds a long recording hardly ever
/// lets go of it, and must not keep the others out.
class ApiMutex {
public:
    void lock() {
        std::unique_lock guard(mutex_);
        if (isOwn()) {
            ++depth_;
        } else {
            take(guard, 1);
        }
    }

    void unlock() {
        const std::lock_guard guard(mutex_);
        if (--depth_ == 0) pass();
    }

    /// Gives the mutex back for the length of a scope. Does nothing on a thread that doesn't own
    /// it.
    class GivenBack {
    public:
        explicit GivenBack(ApiMutex& mutex) : mutex_(mutex) {
            const std::lock_guard guard(mutex_.mutex_);
            if (!mutex_.isOwn()) return;
            depth_ = std::exchange(mutex_.depth_, 0);
            mutex_.pass();
        }
        ~GivenBack() {
            if (depth_ == 0) return;
            std::unique_lock guard(mutex_.mutex_);
            mutex_.take(guard, depth_);
        }
        GivenBack(const GivenBack&) = delete;
        GivenBack& operator=(const GivenBack&) = delete;

    private:
        ApiMutex& mutex_;
        int depth_ = 0;
    };

private:
    // The caller holds `mutex_`.
    bool isOwn() const { return owner_ == std::this_thread::get_id(); }
    void take(std::unique_lock<std::mutex>& guard, int depth) {
        const unsigned int ticket = nextTicket_++;
        free_.wait(guard, [&] { return ticket == served_; });
        owner_ = std::this_thread::get_id();
        depth_ = depth;
    }
    void pass() {
        owner_ = {};
        ++served_;
        free_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable free_;
    std::thread::id owner_;
    int depth_ = 0;
    unsigned int nextTicket_ = 0;
    unsigned int served_ = 0;  ///< The number of the thread whose turn it is.
};

}  // namespace ORV
