#pragma once

#include <algorithm>
#include <cstdint>

#include "base/FixedPointNumber.h"

namespace QEL {

/// Compares the best path of a search with noise and other sounds, frame by frame.
class NoiseWatch {
public:
    /// What the path has cost so far, and what the last frame costs as one of these. Returns how
    /// much more a frame costs the path, on average: the lower mean of a short and a long span, and
    /// `-WORSTSCORE` before these are over. Noise thus has to last, and speech shows at once.
    ModelScore add(std::int64_t best, ModelScore noise) {
        noise_ += noise.raw();
        const int t = frameN_++;
        const std::int64_t excess = excess_[t % kSize] = best - noise_;
        if (t < kLong) return ModelScore::fromRaw(-WORSTSCORE.raw());
        const auto meanSince = [&](int n) { return (excess - excess_[(t - n) % kSize]) / n; };
        return ModelScore::fromRawSaturated(std::min(meanSince(kShort), meanSince(kLong)));
    }

private:
    static constexpr int kShort = 15;
    static constexpr int kLong = 45;
    static constexpr int kSize = kLong + 1;

    std::int64_t excess_[kSize];  // Of the last frames, from the start on.
    std::int64_t noise_ = 0;
    int frameN_ = 0;
};

}  // namespace QEL
