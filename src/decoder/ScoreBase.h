#pragma once

#include <climits>

#include "base/Array.h"
#include "base/FixedPointNumber.h"

namespace QEL {

/// A sum of costs and thresholds, of which some may be `WORSTSCORE`.
template <class... Scores>
inline ModelScore sumOf(Scores... scores) {
    return ModelScore::fromRawSaturated((std::int64_t{scores.raw()} + ...));
}
/// The same with one addition.
inline ModelScore sumOf(ModelScore a, ModelScore b) {
    int sum;
    if (!__builtin_add_overflow(a.raw(), b.raw(), &sum)) [[likely]]
        return ModelScore::fromRaw(sum);
    return ModelScore::fromRaw(b.raw() < 0 ? INT_MIN : INT_MAX);
}

/// What a search has taken off its scores. They grow, and after some ten minutes without a pause
/// they would reach `WORSTSCORE`. What was recorded keeps its numbers: whoever compares two frames
/// adds `at` of each.
class ScoreBase {
public:
    /// A search whose best score passes this takes it off all scores.
    static constexpr ModelScore kLimit = ModelScore::fromRaw(1 << 29);
    /// The highest score of a search that is alive.
    static constexpr ModelScore kWorstAlive = ModelScore::fromRaw(0x3FF00000);

    /// What to take off all scores, mostly 0. Words with a huge bonus take them down. Then it is
    /// half, since paths inside these words are still without it.
    static constexpr ModelScore excessOf(ModelScore best) {
        if (best > kLimit) return best;
        return ModelScore::fromRaw(best < -kLimit ? best.raw() / 2 : 0);
    }

    void clear() { steps_.resize(0); }
    /// From the frame on, scores are lower by this much more.
    void lower(int frame, ModelScore by) { steps_.pushBack({frame, total() + by.raw()}); }
    long long total() const { return steps_.empty() ? 0 : steps_.back().sum; }
    long long at(int frame) const {
        int i = steps_.size();
        while (i > 0 && steps_[i - 1].frame > frame) --i;
        return i == 0 ? 0 : steps_[i - 1].sum;
    }
    /// A sum from the start of the utterance as the score of a search that is alive.
    static ModelScore limit(long long sum) {
        return ModelScore::fromRaw(static_cast<int>(sum > kWorstAlive.raw() ? kWorstAlive.raw()
                                                    : sum < INT_MIN         ? INT_MIN
                                                                            : sum));
    }

private:
    struct Step {
        int frame;
        long long sum;
    };
    Array<Step> steps_;
};

}  // namespace QEL
