/*
 * Measures tanh over 1024 values and the product of a layer, each with the program's own code and
 * with Eigen, and tanh also with the standard library. The inputs are prepared before the loops,
 * so conversion and filling aren't measured. The items are single values for tanh, and pairs of
 * factors for the layer.
 */
#include <benchmark/benchmark.h>

#include <Eigen/Core>
#include <cmath>
#include <random>
#include <vector>

#include "base/Matrix.h"
#include "base/SampledFunctions.h"

// Computes a row of activations, and the product of a layer.

namespace {

using namespace QEL;

std::vector<float> activations() {
    std::mt19937 random(1);
    // With a deviation of 2, about 95 of 100 values lie between -4 and 4, so both the steep and
    // the flat parts of tanh occur.
    std::normal_distribution<float> gauss(0.0f, 2.0f);
    std::vector<float> x(1024);
    for (float& v : x) v = gauss(random);
    return x;
}

void tanhSampled(benchmark::State& state) {
    std::vector<Fixed16> x;
    for (float v : activations()) x.push_back(Fixed16(v));
    std::vector<Fixed16> y(x.size());
    for (auto _ : state) {
        for (std::size_t i = 0; i < x.size(); ++i) y[i] = sampledTanh(x[i]);
        // This and ClobberMemory() make the compiler assume that y is read, so it can't drop the
        // loop that fills it.
        benchmark::DoNotOptimize(y.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * 1024);
}
BENCHMARK(tanhSampled);

void tanhStd(benchmark::State& state) {
    const std::vector<float> x = activations();
    std::vector<float> y(x.size());
    for (auto _ : state) {
        for (std::size_t i = 0; i < x.size(); ++i) y[i] = std::tanh(x[i]);
        benchmark::DoNotOptimize(y.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * 1024);
}
BENCHMARK(tanhStd);

void tanhEigen(benchmark::State& state) {
    const std::vector<float> x = activations();
    const Eigen::ArrayXf in = Eigen::Map<const Eigen::ArrayXf>(x.data(), 1024);
    Eigen::ArrayXf out(1024);
    for (auto _ : state) {
        // Eigen computes the expression only at this assignment. The size already fits, so no
        // memory is allocated.
        out = in.tanh();
        benchmark::DoNotOptimize(out.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * 1024);
}
BENCHMARK(tanhEigen);

// One pass multiplies 32 * 351 * 200 = 2246400 pairs.
constexpr int kFrames = 32;
constexpr int kInputs = 351;
constexpr int kOutputs = 200;

void layerMulMT(benchmark::State& state) {
    Matrix<float> in(kFrames, kInputs);
    Matrix<float> weights(kOutputs, kInputs);
    in.fill(0.5f);
    weights.fill(0.25f);
    Matrix<float> out;
    // The matrix out lives across the passes and starts empty, unlike the one for Eigen below,
    // which has its size from the start.
    for (auto _ : state) benchmark::DoNotOptimize(out.mulMT(in, weights, false).row(0));
    state.SetItemsProcessed(state.iterations() * kFrames * kInputs * kOutputs);
}
BENCHMARK(layerMulMT);

void layerEigen(benchmark::State& state) {
    using M = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    const M in = M::Constant(kFrames, kInputs, 0.5f);
    const M weights = M::Constant(kOutputs, kInputs, 0.25f);
    M out(kFrames, kOutputs);
    for (auto _ : state) {
        // Here noalias() spares a temporary matrix, which is allowed because out is neither of the
        // factors. Each element becomes 351 * 0.5 * 0.25 = 43.875.
        out.noalias() = in * weights.transpose();
        benchmark::DoNotOptimize(out.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kFrames * kInputs * kOutputs);
}
BENCHMARK(layerEigen);

}  // namespace
