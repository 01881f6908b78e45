#include "training/Mixture.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace training {

namespace {

constexpr float kMinVariance = 0.05f;
constexpr int kMaxGaussN = 64;

}  // namespace

void Mixture::resize(int n) {
    n_ = n;
    weights_.resize(std::size_t(n));
    constants_.resize(std::size_t(n));
    for (auto* v : {&means_, &variances_, &precisions_}) v->resize(std::size_t(n * kDimN));
}

void Mixture::updateConstants() {
    for (int g = 0; g < n_; ++g) {
        double sum = kDimN * std::log(2 * std::numbers::pi);
        for (int d = 0; d < kDimN; ++d) {
            variances_[at(d, g)] = std::max(variances_[at(d, g)], kMinVariance);
            precisions_[at(d, g)] = 0.5f / variances_[at(d, g)];
            sum += std::log(double(variances_[at(d, g)]));
        }
        constants_[std::size_t(g)] =
            static_cast<float>(0.5 * sum - std::log(std::max(weights_[std::size_t(g)], 1e-10)));
    }
}

void Mixture::estimate(const Frames& frames) {
    resize(1);
    weights_[0] = 1;
    std::vector<double> sum(kDimN), square(kDimN);
    for (const float* x : frames) {
        for (int d = 0; d < kDimN; ++d) {
            sum[std::size_t(d)] += x[d];
            square[std::size_t(d)] += double(x[d]) * x[d];
        }
    }
    const double n = std::max<double>(double(frames.size()), 1);
    for (int d = 0; d < kDimN; ++d) {
        const double mean = sum[std::size_t(d)] / n;
        means_[at(d, 0)] = static_cast<float>(mean);
        variances_[at(d, 0)] =
            frames.empty() ? 1.0f : static_cast<float>(square[std::size_t(d)] / n - mean * mean);
    }
    updateConstants();
}

void Mixture::distances(const float* x, float* costs) const {
    std::copy_n(constants_.data(), n_, costs);
    const float* mean = means_.data();
    const float* precision = precisions_.data();
    for (int d = 0; d < kDimN; ++d, mean += n_, precision += n_) {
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
        const float step = i == g ? 0.2f : i == added ? -0.2f : 0.0f;
        for (int d = 0; d < kDimN; ++d) {
            variances_[at(d, i)] = old.variance(from, d);
            means_[at(d, i)] = old.mean(from, d) + step * std::sqrt(old.variance(from, d));
        }
    }
    updateConstants();
}

void Mixture::reestimate(const Frames& frames) {
    std::vector<double> counts(std::size_t(n_), 0.0);
    std::vector<double> sums(means_.size(), 0.0);
    std::vector<double> squares(means_.size(), 0.0);
    float costs[kMaxGaussN];
    for (const float* x : frames) {
        distances(x, costs);
        const float best = *std::min_element(costs, costs + n_);
        float total = 0;
        for (int g = 0; g < n_; ++g) total += costs[g] = std::exp(best - costs[g]);
        for (int g = 0; g < n_; ++g) {
            const double p = costs[g] / total;
            if (p < 1e-4) continue;
            counts[std::size_t(g)] += p;
            for (int d = 0; d < kDimN; ++d) {
                sums[at(d, g)] += p * x[d];
                squares[at(d, g)] += p * x[d] * x[d];
            }
        }
    }
    for (int g = 0; g < n_; ++g) {
        const double n = counts[std::size_t(g)];
        weights_[std::size_t(g)] = n / double(frames.size());
        if (n < 3) continue;
        for (int d = 0; d < kDimN; ++d) {
            const double mean = sums[at(d, g)] / n;
            means_[at(d, g)] = static_cast<float>(mean);
            variances_[at(d, g)] = static_cast<float>(squares[at(d, g)] / n - mean * mean);
        }
    }
    updateConstants();
}

void Mixture::refine(const Frames& frames, int n) {
    if (frames.empty()) return;
    if (n_ == 0 || n == 1) estimate(frames);
    while (n_ < n && frames.size() >= 25 * std::size_t(n_ + 1)) {
        split(static_cast<int>(std::max_element(weights_.begin(), weights_.end()) -
                               weights_.begin()));
    }
    if (n_ == 1) return;
    for (int step = 0; step < 4; ++step) reestimate(frames);
}

}  // namespace training
