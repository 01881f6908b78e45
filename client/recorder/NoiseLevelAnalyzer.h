#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <numeric>

#include "client/recorder/IRecorderListener.h"
#include "client/runtime/Tools.h"

namespace ORV {

/// Finds out how loud the noise is, from the first samples that are enough for it.
class NoiseLevelAnalyzer : public IRecorderListener {
public:
    void audioRecorded(const void* data, int byteCount) override {
        const auto* samples = static_cast<const short*>(data);
        const int n = byteCount / 2;
        const std::lock_guard lock(mutex_);
        if (!samples || n <= 0 || level_ != -1) return;
        const auto mean =
            static_cast<int>(std::accumulate(samples, samples + n, std::int64_t{0}) / n);
        for (int i = 0; i < n; i += kStep) {
            const std::int64_t d = (samples[i] - mean) / 8;
            squares_ += d * d;
            if (++pickedN_ < kBlock) continue;
            const auto m = static_cast<int>(squares_ / pickedN_);
            const int volume = squares_ > 23999999 ? Tools::logInt12((m >> 11) + 1)
                                                   : Tools::logInt12(m / 8 + 256) - kLog256;
            levelSum_ += std::clamp(volume, 0, 32767);
            ++blockN_;
            level_ = levelSum_ / blockN_ * 21 / 32768;
            if (blockN_ > 9) break;
            squares_ = 0;
            pickedN_ = 0;
        }
        known_.notify_all();
    }

    /// Waits until the level is known, but not for ever.
    void wait() {
        std::unique_lock lock(mutex_);
        known_.wait_for(lock, std::chrono::seconds(3), [&] { return level_ != -1; });
    }

    /// The noise level from 0 to 20, or -1 while it isn't known.
    int getLevel() {
        const std::lock_guard lock(mutex_);
        return level_;
    }

private:
    static constexpr int kStep = 7;
    static constexpr int kBlock = 64;
    static constexpr int kLog256 = 22713;

    std::mutex mutex_;
    std::condition_variable known_;
    std::int64_t squares_ = 0;
    int pickedN_ = 0;
    int levelSum_ = 0;
    int blockN_ = 0;
    int level_ = -1;
};

}  // namespace ORV
