#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <fstream>
#include <functional>
#include <iterator>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/TempDir.h"
#include "client/OrvDsrsRecognizer.h"

/// The shipped recognizer for English.
inline constexpr char kRecognizer[] = "recognizer/en.tn.gz";

struct Seen {
    int state;
    std::string body;
    bool operator==(const Seen&) const = default;
};
inline void PrintTo(const Seen& s, std::ostream* out) { *out << s.state << " \"" << s.body << '"'; }

/// Reads a recording of the recognition tests, as 16-bit samples at 16 kHz.
inline std::string recording(const std::string& name) {
    std::ifstream file("tests/recognition/data/" + name + ".wav", std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {}).substr(44);
}

/// A facade with a callback that collects its events.
class Host {
public:
    explicit Host(bool multiThread)
        : handle(orvInitialize(multiThread, nullptr, (directory_ / "log").c_str())) {
        orvSetResultEvent(handle, take, this, nullptr, nullptr);
    }
    ~Host() { EXPECT_EQ(orvTerminate(handle), 1); }

    OrvDsrsRecognizer& facade() { return *static_cast<OrvDsrsRecognizer*>(handle); }

    /// Recognises 16-bit samples on the calling thread.
    void hear(const std::string& sound) {
        EXPECT_EQ(facade().feedDataResume(false, 1, 1), 1);
        facade().feedData(sound.data(), static_cast<int>(sound.size()));
        facade().feedDataPause(false, false);
        EXPECT_EQ(facade().decode(), 1);
    }

    static int count(const std::vector<Seen>& events, int state) {
        return static_cast<int>(std::count_if(events.begin(), events.end(),
                                              [&](const Seen& s) { return s.state == state; }));
    }
    std::vector<Seen> waitFor(int state, int n = 1) {
        return waitUntil([&](const std::vector<Seen>& all) { return count(all, state) >= n; });
    }
    std::vector<Seen> waitUntil(const std::function<bool(const std::vector<Seen>&)>& isThere) {
        std::unique_lock lock(mutex_);
        EXPECT_TRUE(changed_.wait_for(lock, std::chrono::seconds(60), [&] {
            return isThere(events_);
        })) << "what the test waits for never came";
        return events_;
    }
    std::vector<Seen> events() { return waitFor(-1, 0); }
    std::string log() { return directory_.read("log"); }

    /// Sets the function that is called for each event. Waits until the old one has returned,
    /// unless it is the caller.
    void onEvent(std::function<void(const Seen&)> reaction) {
        std::unique_lock lock(mutex_);
        reaction_ = std::move(reaction);
        changed_.wait(lock, [&] {
            return reacting_ == std::thread::id() || reacting_ == std::this_thread::get_id();
        });
    }

private:
    static void take(OrvResult* result, void* user) {
        Host& host = *static_cast<Host*>(user);
        const Seen seen{result->state, result->body ? result->body : ""};
        std::unique_lock lock(host.mutex_);
        if (const auto reaction = host.reaction_) {
            // A reaction may cause another event before it returns.
            const auto outer = std::exchange(host.reacting_, std::this_thread::get_id());
            lock.unlock();
            reaction(seen);
            lock.lock();
            host.reacting_ = outer;
        }
        host.events_.push_back(seen);
        host.changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<Seen> events_;
    std::function<void(const Seen&)> reaction_;
    std::thread::id reacting_;  ///< The thread that is calling the reaction, if there is one.
    const QEL::TempDir directory_;

public:
    void* handle;
};

/// Returns silence with a loud noise in the middle, at 16 kHz.
inline std::vector<short> burst() {
    std::vector<short> samples(3 * 16000);
    unsigned int random = 1;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        random = random * 1103515245 + 12345;
        const int amplitude = i > 16000 && i < 28000 ? 12000 : 10;
        samples[i] = static_cast<short>(
            static_cast<int>(random >> 16 & 0x7FFF) * amplitude / 16384 - amplitude);
    }
    return samples;
}

/// Returns the same as a microphone with 48 kHz would record it.
inline std::string burstFor48kHz() {
    std::string samples;
    for (const short x : burst()) {
        const short three[] = {x, x, x};
        samples.append(reinterpret_cast<const char*>(three), sizeof three);
    }
    return samples;
}

inline void feed(OrvDsrsRecognizer& facade, const std::vector<short>& samples, int pieceBytes) {
    const char* bytes = reinterpret_cast<const char*>(samples.data());
    const int size = static_cast<int>(2 * samples.size());
    for (int i = 0; i < size; i += pieceBytes) {
        ASSERT_EQ(facade.feedData(bytes + i, std::min(pieceBytes, size - i)), 1);
    }
}
