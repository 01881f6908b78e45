#pragma once

#include <vector>

#include "training/Corpus.h"

namespace training {

/// A mixture of Gaussians with diagonal covariances. Values are stored dimension by dimension, so
/// that all Gaussians can be scored side by side.
class Mixture {
public:
    /// Each frame is a row of `dimN` values.
    using Frames = std::vector<const float*>;

    explicit Mixture(int dimN = kDimN) : dimN_(dimN) {}

    /// How a frame is shared among the Gaussians: `Parts` gives a part to each one, `Nearest` all
    /// of it to the nearest one.
    enum class Share { Parts, Nearest };

    /// Fits n Gaussians to the frames. `last` tells how frames are shared in the last steps; this
    /// should be the way in which the mixture will be used.
    void fit(const Frames& frames, int n, Share last = Share::Nearest);
    /// The negative logarithm of the density at this frame.
    float cost(const float* x) const;

    int size() const { return n_; }
    double weight(int g) const { return weights_[std::size_t(g)]; }
    float mean(int g, int d) const { return means_[at(d, g)]; }
    float variance(int g, int d) const { return variances_[at(d, g)]; }

private:
    std::size_t at(int d, int g) const { return std::size_t(d * n_ + g); }
    void resize(int n);
    void split(int g);
    /// Does one step of expectation and maximisation.
    void improve(const Frames& frames, Share share = Share::Parts);
    struct Sums {
        std::vector<double> counts;  // By Gaussian.
        std::vector<double> values;  // In the order of `means_`.
        std::vector<double> squares;
    };
    Sums sumUp(const Frames& frames, Share share) const;
    void updateConstants();
    void distances(const float* x, float* costs) const;

    int dimN_;
    int n_ = 0;
    std::vector<double> weights_;
    std::vector<float> means_;  // By dimension, then by Gaussian.
    std::vector<float> variances_;
    std::vector<float> precisions_;  // 1 / (2 variance)
    std::vector<float> constants_;
};

}  // namespace training
