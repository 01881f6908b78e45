#pragma once

#include <algorithm>
#include <cstdint>

#include "base/FixedPointNumber.h"

namespace QEL {

/// Tells whether the latest frames fit noise, or sounds that form no words, better than the best
/// path of a search.
class NoiseWatch {
public:
    /// Adds a frame. `best` is what the best path has cost so far, `noise` what the last frame
    /// costs as noise. Returns how much more a frame costs the path than noise, on average over a
    /// short and a long time; the lower average counts. So noise has to last until it is noticed,
    /// while speech shows at once. Returns `-WORSTSCORE` until the long time is over.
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

    // For each of the last frames how much more the path had cost than noise since the start.
    std::int64_t excess_[kSize];
    std::int64_t noise_ = 0;
    int frameN_ = 0;
};

}  // namespace QEL
