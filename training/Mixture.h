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
    /// Adapts the Gaussians to other frames. The old values of each one count as much as
    /// `priorFrameN` frames.
    void adapt(const Frames& frames, double priorFrameN);
    /// A frame that the mixture is to fit better, or worse if the weight is below 0.
    struct Weighted {
        const float* frame;
        float weight;
    };
    /// Moves the Gaussians towards some frames and away from others. The old values of each one
    /// count as much as `priorFrameN` frames.
    void contrast(const std::vector<Weighted>& frames, double priorFrameN);
    /// The negative logarithm of the density at this frame.
    float cost(const float* x) const;
    /// A Gaussian and what the frame costs if it were the only one.
    struct Nearest {
        int gauss;
        float cost;
    };
    /// The Gaussian that fits the frame best.
    Nearest nearest(const float* x) const;

    int size() const { return n_; }
    double weight(int g) const { return weights_[std::size_t(g)]; }
    float mean(int g, int d) const { return means_[at(d, g)]; }
    float variance(int g, int d) const { return variances_[at(d, g)]; }
    /// What a frame costs that is equal to the Gaussian's mean. This includes the weight of the
    /// Gaussian.
    float constant(int g) const { return constants_[std::size_t(g)]; }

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
    /// Adapts a Gaussian to its sums. Its old values count as much as `priorFrameN` frames.
    void move(int g, const Sums& sums, double priorFrameN);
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
