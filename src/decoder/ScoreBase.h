#pragma once

#include <climits>

#include "base/Array.h"
#include "base/FixedPointNumber.h"

namespace QEL {

/// Adds scores. The sum is valid even if some of them are `WORSTSCORE`.
template <class... Scores>
inline ModelScore sumOf(Scores... scores) {
    return ModelScore::fromRawSaturated((std::int64_t{scores.raw()} + ...));
}
/// The same for two scores.
inline ModelScore sumOf(ModelScore a, ModelScore b) {
    int sum;
    if (!__builtin_add_overflow(a.raw(), b.raw(), &sum)) [[likely]]
        return ModelScore::fromRaw(sum);
    return ModelScore::fromRaw(b.raw() < 0 ? INT_MIN : INT_MAX);
}

/// Keeps track of what a search has subtracted from its scores. Scores grow, and after some ten
/// minutes without a pause they would reach `WORSTSCORE`, so the search lowers them from time to
/// time. Scores that were recorded before aren't changed: to compare scores of two frames, add
/// `at(frame)` to each.
class ScoreBase {
public:
    /// When its best score is above this, a search lowers all scores.
    static constexpr ModelScore kLimit = ModelScore::fromRaw(1 << 29);
    /// The highest score that a path may have.
    static constexpr ModelScore kWorstAlive = ModelScore::fromRaw(0x3FF00000);

    /// What to subtract from all scores, mostly 0. Below 0 when words with a huge bonus have made
    /// the scores too low. Then it is only half of the best score, since paths inside such words
    /// don't have the bonus yet.
    static constexpr ModelScore excessOf(ModelScore best) {
        if (best > kLimit) return best;
        return ModelScore::fromRaw(best < -kLimit ? best.raw() / 2 : 0);
    }

    void clear() { steps_.resize(0); }
    /// Notes that scores are lower by `by` from this frame on.
    void lower(int frame, ModelScore by) { steps_.pushBack({frame, total() + by.raw()}); }
    long long total() const { return steps_.empty() ? 0 : steps_.back().sum; }
    long long at(int frame) const {
        int i = steps_.size();
        while (i > 0 && steps_[i - 1].frame > frame) --i;
        return i == 0 ? 0 : steps_[i - 1].sum;
    }
    /// Turns a sum from the start of the utterance into a score that a path may have.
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
