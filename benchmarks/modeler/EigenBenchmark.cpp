/*
 * Computes Gaussian costs for a block of frames with one matrix product in Eigen. The parameters
 * are prepared once, and each pass builds the input, multiplies and reduces the costs by mixture.
 * The two benchmarks differ in the function for the last step, which takes the minimum or a sum of
 * probabilities.
 */
#include <benchmark/benchmark.h>

#include <Eigen/Dense>

#include "modeler/SpeechModels.h"

namespace QEL {
namespace {

using Matrix = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::ColMajor>;

/// Computes the costs of all Gaussians as a product of [x^2, x, 1] and their parameters. `finish`
/// computes the cost of a mixture from those of its Gaussians.
template <class Finish>
void productWithFrames(benchmark::State& state, Finish finish) {
    const MixGaussDiagMap32& map = *speechModels();
    Matrix parameters(kGaussN, 2 * kDimN + 1);
    for (int g = 0; g < kGaussN; ++g) {
        // Expands ivar * (x - mean)^2, so that the parts without x are summed here. With ivar 2,
        // mean 3 and x 5, 2 * 25 - 12 * 5 + 18 = 8, which is 2 * 2^2.
        float constant = map.getWeight(g);
        for (int d = 0; d < kDimN; ++d) {
            const float mean = map.getMeanScalar(g, d);
            const float ivar = map.getInvCovScalar(g, d);
            parameters(g, d) = ivar;
            parameters(g, kDimN + d) = -2 * ivar * mean;
            constant += ivar * mean * mean;
        }
        parameters(g, 2 * kDimN) = constant;
    }
    const auto frames = speechFrames();
    Matrix costs(kGaussN, kFrameN);
    Matrix result(kGaussN / kPerMixture, kFrameN);
    for (auto _ : state) {
        Matrix x(2 * kDimN + 1, kFrameN);
        for (int f = 0; f < kFrameN; ++f) {
            const Eigen::Map<const Eigen::VectorXf> frame(frames[f].data(), kDimN);
            x.col(f) << frame.cwiseAbs2(), frame, 1.0f;
        }
        // Without noalias, Eigen would write the product to a temporary first.
        costs.noalias() = parameters * x;
        for (int f = 0; f < kFrameN; ++f) {
            for (int m = 0; m < kGaussN / kPerMixture; ++m) {
                result(m, f) = finish(costs.col(f).segment<kPerMixture>(m * kPerMixture));
            }
        }
        benchmark::DoNotOptimize(result.data());
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}

void eigenBestGaussian(benchmark::State& state) {
    productWithFrames(state, [](const auto& costs) { return costs.minCoeff(); });
}
BENCHMARK(eigenBestGaussian);

void eigenLogSum(benchmark::State& state) {
    productWithFrames(state, [](const auto& costs) {
        const float best = costs.minCoeff();
        // Taking out the best cost leaves one term at 1, so the logarithm never sees 0. Two costs
        // of 200 give 200 - log(2), about 199.3, while exp(-200) would vanish in a float.
        return best - std::log((best - costs.array()).exp().sum());
    });
}
BENCHMARK(eigenLogSum);

}  // namespace
}  // namespace QEL
