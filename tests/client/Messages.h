#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "client/link/Connector.h"

namespace ORV {

/// Collects the messages of a connector. Each consists of its type and body.
class Messages : public ConnectorListener {
public:
    void dataReceived(char type, const char* body) override {
        const std::lock_guard lock(mutex_);
        all_.push_back(std::string(1, type) + body);
        changed_.notify_all();
    }

    /// Waits until there are `count` messages, ten seconds at most.
    std::vector<std::string> waitFor(std::size_t count) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(10), [&] { return all_.size() >= count; });
        return all_;
    }
    std::vector<std::string> all() { return waitFor(0); }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> all_;
};

}  // namespace ORV
