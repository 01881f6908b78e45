#include "training/Mixture.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace training {

namespace {

constexpr float kMinVariance = 0.02f;
constexpr int kMaxGaussN = 64;
/// When a Gaussian is split, how far the halves are from its mean, in deviations.
constexpr float kSplit = 0.3f;
constexpr int kStepN = 4;
constexpr int kLastStepN = 6;  // For each of the two kinds of `Share`.

}  // namespace

void Mixture::resize(int n) {
    n_ = n;
    weights_.resize(std::size_t(n));
    constants_.resize(std::size_t(n));
    for (auto* v : {&means_, &variances_, &precisions_}) v->resize(std::size_t(n * dimN_));
}

void Mixture::updateConstants() {
    for (int g = 0; g < n_; ++g) {
        double sum = dimN_ * std::log(2 * std::numbers::pi);
        for (int d = 0; d < dimN_; ++d) {
            variances_[at(d, g)] = std::max(variances_[at(d, g)], kMinVariance);
            precisions_[at(d, g)] = 0.5f / variances_[at(d, g)];
            sum += std::log(double(variances_[at(d, g)]));
        }
        constants_[std::size_t(g)] =
            static_cast<float>(0.5 * sum - std::log(std::max(weights_[std::size_t(g)], 1e-10)));
    }
}

void Mixture::distances(const float* x, float* costs) const {
    std::copy_n(constants_.data(), n_, costs);
    const float* mean = means_.data();
    const float* precision = precisions_.data();
    for (int d = 0; d < dimN_; ++d, mean += n_, precision += n_) {
        for (int g = 0; g < n_; ++g) {
            const float difference = x[d] - mean[g];
            costs[g] += difference * difference * precision[g];
        }
    }
}

float Mixture::cost(const float* x) const {
    float costs[kMaxGaussN];
    distances(x, costs);
    const float best = *std::min_element(costs, costs + n_);
    float sum = 0;
    for (int g = 0; g < n_; ++g) {
        if (costs[g] < best + 15) sum += std::exp(best - costs[g]);
    }
    return best - std::log(sum);
}

void Mixture::split(int g) {
    const Mixture old = *this;
    resize(old.n_ + 1);
    const int added = old.n_;
    for (int i = 0; i <= added; ++i) {
        const int from = i == added ? g : i;
        weights_[std::size_t(i)] = old.weight(from) / (from == g ? 2 : 1);
        const float step = i == g ? kSplit : i == added ? -kSplit : 0.0f;
        for (int d = 0; d < dimN_; ++d) {
            variances_[at(d, i)] = old.variance(from, d);
            means_[at(d, i)] = old.mean(from, d) + step * std::sqrt(old.variance(from, d));
        }
    }
    updateConstants();
}

Mixture::Sums Mixture::sumUp(const Frames& frames, Share share) const {
    Sums sums{std::vector<double>(std::size_t(n_)), std::vector<double>(means_.size()),
              std::vector<double>(means_.size())};
    float parts[kMaxGaussN];
    for (const float* x : frames) {
        distances(x, parts);
        const float best = *std::min_element(parts, parts + n_);
        const float beam = share == Share::Parts ? 10 : 0;
        float total = 0;
        for (int g = 0; g < n_; ++g) {
            parts[g] = parts[g] <= best + beam ? std::exp(best - parts[g]) : 0;
            total += parts[g];
        }
        for (int g = 0; g < n_; ++g) sums.counts[std::size_t(g)] += parts[g] /= total;
        double* sum = sums.values.data();
        double* square = sums.squares.data();
        for (int d = 0; d < dimN_; ++d, sum += n_, square += n_) {
            for (int g = 0; g < n_; ++g) {
                const float part = parts[g] * x[d];
                sum[g] += part;
                square[g] += part * x[d];
            }
        }
    }
    return sums;
}

void Mixture::improve(const Frames& frames, Share share) {
    const Sums sums = sumUp(frames, share);
    for (int g = 0; g < n_; ++g) {
        const double n = sums.counts[std::size_t(g)];
        weights_[std::size_t(g)] = n / double(frames.size());
        if (n < 3) continue;
        for (int d = 0; d < dimN_; ++d) {
            const double mean = sums.values[at(d, g)] / n;
            means_[at(d, g)] = static_cast<float>(mean);
            variances_[at(d, g)] = static_cast<float>(sums.squares[at(d, g)] / n - mean * mean);
        }
    }
    updateConstants();
}

void Mixture::fit(const Frames& frames, int n, Share last) {
    resize(1);
    weights_[0] = 1;
    std::fill(means_.begin(), means_.end(), 0.0f);
    std::fill(variances_.begin(), variances_.end(), 1.0f);
    updateConstants();
    improve(frames);
    while (n_ < n) {
        split(static_cast<int>(std::max_element(weights_.begin(), weights_.end()) -
                               weights_.begin()));
        if (n_ < n && (n_ & (n_ - 1)) != 0) continue;
        for (int step = 0; step < (n_ < n ? kStepN : kLastStepN); ++step) improve(frames);
    }
    for (int step = 0; step < kLastStepN; ++step) improve(frames, last);
}

}  // namespace training
