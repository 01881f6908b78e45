/*
 * Times how FLANN builds a tree over the Gaussians' means and how it finds the ones near a frame.
 * Both benchmarks get their index from newIndex over the flat array of allMeans.
 */
#include <benchmark/benchmark.h>

#include <flann/flann.hpp>

#include "modeler/SpeechModels.h"

namespace QEL {
namespace {

using Index = flann::Index<flann::L2<float>>;

// Puts the means one after another, so Gaussian g begins at g * kDimN, as a FLANN matrix with a
// row for each Gaussian expects.
std::vector<float> allMeans() {
    std::vector<float> means;
    for (int g = 0; g < kGaussN; ++g) {
        for (int d = 0; d < kDimN; ++d) {
            means.push_back(speechModels()->getMeanScalar(g, d));
        }
    }
    return means;
}

/// Makes an index that halves the Gaussians by their means again and again.
Index newIndex(std::vector<float>& means) {
    // The matrix does not own the values, so the caller's vector must outlive the index.
    Index index(flann::Matrix<float>(means.data(), kGaussN, kDimN), flann::KMeansIndexParams(2));
    index.buildIndex();
    return index;
}

void buildFlannTree(benchmark::State& state) {
    std::vector<float> means = allMeans();
    for (auto _ : state) benchmark::DoNotOptimize(newIndex(means));
}
BENCHMARK(buildFlannTree)->Unit(benchmark::kMillisecond);

/// Finds a number of Gaussians near each frame.
void selectWithFlann(benchmark::State& state) {
    std::vector<float> means = allMeans();
    const Index index = newIndex(means);
    const int n = static_cast<int>(state.range(0));
    auto frames = speechFrames();
    std::vector<int> found(n);
    std::vector<float> distances(n);
    // These wrap the vectors above, so that each search writes into the same memory.
    flann::Matrix<int> foundRow(found.data(), 1, n);
    flann::Matrix<float> distanceRow(distances.data(), 1, n);
    for (auto _ : state) {
        for (auto& frame : frames) {
            const flann::Matrix<float> query(frame.data(), 1, kDimN);
            // Here n is both the number of neighbours and the limit of leaves to check, so the
            // result is approximate.
            index.knnSearch(query, foundRow, distanceRow, n, flann::SearchParams(n));
            benchmark::DoNotOptimize(found.data());
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(selectWithFlann)->Arg(100)->Arg(1000);

}  // namespace
}  // namespace QEL
