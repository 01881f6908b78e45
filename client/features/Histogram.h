#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace ORV {

/// Counts values in bins whose edges it takes from the first values.
template <class T>
class Histogram {
public:
    Histogram(int binCount, int startUpCount)
        : bins_(static_cast<std::size_t>(binCount)),
          edges_(bins_.size() + 1),
          startUpCount_(static_cast<std::size_t>(startUpCount)) {}

    /// How many values are in bins.
    int getTotal() const { return total_; }

    void add(T value) {
        if (startUp_.size() < startUpCount_) {
            startUp_.push_back(value);
            if (startUp_.size() == startUpCount_) initializeFromData();
            return;
        }
        count(value);
    }

    /// Scales all counts so that their total becomes about `total`: the past counts less then.
    void scaleTo(int total) {
        int sum = 0;
        for (int& bin : bins_) {
            bin = static_cast<int>(std::int64_t{total} * bin / total_);
            sum += bin;
        }
        total_ = sum;
    }

    /// The lower edge of the bin where the values from below add up to `count`.
    T getQuantile(int count) const {
        int sum = 0;
        for (std::size_t i = 0; i < bins_.size(); ++i) {
            if ((sum += bins_[i]) >= count) return edges_[i];
        }
        return edges_.back();
    }

private:
    void initializeFromData() {
        const auto [low, high] = std::minmax_element(startUp_.begin(), startUp_.end());
        const std::int64_t margin = (std::int64_t{*high} - *low) / 3;
        const std::int64_t lower = std::max<std::int64_t>(0, *low - margin);
        const std::int64_t upper = *high + margin;
        const auto n = static_cast<std::int64_t>(bins_.size());
        for (std::int64_t i = 0; i <= n; ++i) {
            const double edge = static_cast<float>(i * (upper - lower)) / static_cast<float>(n) +
                                static_cast<float>(lower);
            edges_[static_cast<std::size_t>(i)] = static_cast<T>(std::min(edge, 2147483647.0));
        }
        for (const T value : startUp_) count(value);
    }

    void count(T value) {
        const std::size_t last = bins_.size() - 1;
        std::size_t bin;
        if (value <= edges_[1]) {
            bin = 0;
            edges_[0] = std::min(edges_[0], value);
        } else if (value >= edges_[last]) {
            bin = last;
            edges_[last + 1] = std::max(edges_[last + 1], value);
        } else {
            const std::int64_t range = std::int64_t{edges_[last]} - edges_[1];
            const std::int64_t i = 1 + (std::int64_t{value} - edges_[1]) *
                                           static_cast<std::int64_t>(bins_.size() - 2) / range;
            bin = static_cast<std::size_t>(
                std::clamp<std::int64_t>(i, 0, static_cast<std::int64_t>(last)));
        }
        ++bins_[bin];
        ++total_;
    }

    int total_ = 0;
    std::vector<int> bins_;
    std::vector<T> edges_;  ///< The lower edge of each bin, and the top one.
    std::vector<T> startUp_;
    std::size_t startUpCount_;
};

}  // namespace ORV
