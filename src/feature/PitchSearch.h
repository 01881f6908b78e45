#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <type_traits>
#include <vector>

namespace QEL {

/// Chooses one candidate for each frame, so that their scores add up to the most while the pitch
/// moves by no more than part of an octave from frame to frame.
class PitchPath {
public:
    /// Only candidates from `firstCandidate` on take part. Frames are kept until `lookAhead` more
    /// have come.
    PitchPath(int candidateCount, int firstCandidate, double frameDistanceMs, int lookAhead)
        : count_(candidateCount),
          first_(firstCandidate),
          rows_(static_cast<std::size_t>(lookAhead) + 2),
          low_(static_cast<std::size_t>(candidateCount)),
          high_(low_),
          previous_(low_.size()),
          current_(low_.size()),
          origins_(rows_ * low_.size()) {
        const float factor = std::pow(2.0f, static_cast<float>(octaveCost(frameDistanceMs)));
        for (int i = 0; i < count_; ++i) {
            int low = static_cast<int>(static_cast<float>(i) * (1 / factor));
            int high = static_cast<int>(static_cast<float>(i) * factor);
            if (low == i) --low;
            if (high == i) ++high;
            low_[at(i)] = std::max(low, first_);
            high_[at(i)] = std::min(high, count_ - 1);
        }
    }

    /// By which share of an octave the pitch may move in so many milliseconds.
    static double octaveCost(double ms) {
        constexpr double kMs[] = {12.8, 25.6, 38.4, 51.2};
        constexpr double kOctaves[] = {0.11, 0.125, 0.14, 0.25};
        if (ms < kMs[0]) return kOctaves[0];
        for (int k = 1; k < 4; ++k) {
            if (ms >= kMs[k]) continue;
            const double slope = (kOctaves[k] - kOctaves[k - 1]) / (kMs[k] - kMs[k - 1]);
            return kOctaves[k] - slope * (kMs[k] - ms);
        }
        return kOctaves[3];
    }

    void restart() {
        std::fill(previous_.begin(), previous_.end(), 0.0f);
        row_ = 0;
    }

    /// Takes the next frame, with a score for each candidate.
    void add(const float* scores) {
        row_ = (row_ + 1) % rows_;
        int* const origin = &origins_[row_ * low_.size()];
        best_ = first_;
        for (int i = first_; i < count_; ++i) {
            int from = low_[at(i)];
            for (int j = from + 1; j <= high_[at(i)]; ++j) {
                if (previous_[at(j)] > previous_[at(from)]) from = j;
            }
            origin[i] = from;
            current_[at(i)] = scores[i] + previous_[at(from)];
            if (current_[at(i)] > current_[at(best_)]) best_ = i;
        }
        previous_.swap(current_);
    }

    /// The candidate of an earlier frame that lies on the best path, `framesBack` before the latest
    /// frame.
    int getCandidate(int framesBack) const {
        int candidate = best_;
        for (std::size_t row = row_; framesBack > 0; --framesBack) {
            candidate = origins_[row * low_.size() + at(candidate)];
            row = (row + rows_ - 1) % rows_;
        }
        return candidate;
    }

private:
    static std::size_t at(int i) { return static_cast<std::size_t>(i); }

    int count_;
    int first_;
    std::size_t rows_;
    /// For each candidate, the range of candidates in the frame before from which the path may
    /// come.
    std::vector<int> low_, high_;
    std::vector<float> previous_, current_;
    std::vector<int> origins_;  ///< Has a row for each frame; rows are used in turn.
    std::size_t row_ = 0;
    int best_ = 0;
};

/// The lag between `lowest` and `highest` at which a signal is most like itself. `guess` when it is
/// like itself nowhere. Looks at every `step`th sample. With a threshold, 0 when the likeness is
/// below it.
template <class Sample>
int searchPeriod(const Sample* signal, int length, int step, int guess, int lowest, int highest,
                 float voicingThreshold) {
    using Product = std::conditional_t<std::is_integral_v<Sample>, std::int64_t, Sample>;
    int period = guess;
    float best = 0;
    for (int lag = lowest; lag <= highest && lag < length; ++lag) {
        Product sum = 0;
        for (int k = lag; k < length; k += step) sum += Product{signal[k]} * signal[k - lag];
        const auto correlation = static_cast<float>(sum);
        if (correlation > best) {
            best = correlation;
            period = lag;
        }
    }
    if (!(voicingThreshold > 0)) return period;
    float energy = 0;
    for (int k = 0; k < length; k += step) {
        energy += static_cast<float>(Product{signal[k]} * signal[k]);
    }
    return !(energy > 0) || best / energy < voicingThreshold ? 0 : period;
}

}  // namespace QEL
