#pragma once

#include <vector>

#include "training/Corpus.h"

namespace training {

/// Gaussians with diagonal covariances. Dimension by dimension, so that all Gaussians of a mixture
/// are scored side by side.
class Mixture {
public:
    /// Rows of `dimN` values.
    using Frames = std::vector<const float*>;

    explicit Mixture(int dimN = kDimN) : dimN_(dimN) {}

    /// Whose a frame is: of all Gaussians in parts, or of the nearest alone.
    enum class Share { Parts, Nearest };

    /// Fits n Gaussians to the frames. In the end frames are shared as they will be scored.
    void fit(const Frames& frames, int n, Share last = Share::Nearest);
    /// Moves towards other frames. Each Gaussian stays where it is as if so many had put it there.
    void adapt(const Frames& frames, double priorFrameN);
    /// A frame that is to fit better, or with a weight below 0 worse.
    struct Weighted {
        const float* frame;
        float weight;
    };
    /// Moves towards some frames and away from others. Each Gaussian stays where it is as if so
    /// many had put it there.
    void contrast(const std::vector<Weighted>& frames, double priorFrameN);
    /// The negative logarithm of the density.
    float cost(const float* x) const;
    /// A Gaussian, and what a frame costs with it alone.
    struct Nearest {
        int gauss;
        float cost;
    };
    /// The Gaussian that a frame fits best.
    Nearest nearest(const float* x) const;

    int size() const { return n_; }
    double weight(int g) const { return weights_[std::size_t(g)]; }
    float mean(int g, int d) const { return means_[at(d, g)]; }
    float variance(int g, int d) const { return variances_[at(d, g)]; }
    /// The cost at the mean, with the Gaussian's weight.
    float constant(int g) const { return constants_[std::size_t(g)]; }

private:
    std::size_t at(int d, int g) const { return std::size_t(d * n_ + g); }
    void resize(int n);
    void split(int g);
    /// One step of expectation and maximization.
    void improve(const Frames& frames, Share share = Share::Parts);
    struct Sums {
        std::vector<double> counts;  // By Gaussian.
        std::vector<double> values;  // As the means.
        std::vector<double> squares;
    };
    Sums sumUp(const Frames& frames, Share share) const;
    /// Moves a Gaussian towards its sums. It stays where it is as if so many frames had put it
    /// there.
    void move(int g, const Sums& sums, double priorFrameN);
    void updateConstants();
    void distances(const float* x, float* costs) const;

    int dimN_;
    int n_ = 0;
    std::vector<double> weights_;
    std::vector<float> means_;  // By dimension and Gaussian.
    std::vector<float> variances_;
    std::vector<float> precisions_;  // 1 / (2 variance)
    std::vector<float> constants_;
};

}  // namespace training
