/*
 * Compares two ways to select Gaussians for a frame, XTree8Linear and BbiTree, both made with the
 * same depth from the same models. The templates take the function that makes a selector, so both
 * kinds go through the same steps: one benchmark times the building, the other times score() on
 * frames converted beforehand.
 */
#include <benchmark/benchmark.h>

#include "modeler/BbiTree.h"
#include "modeler/SpeechModels.h"
#include "modeler/XTree.h"

namespace QEL {
namespace {

constexpr int kDepth = 8;

Ref<XTree8Linear> newXTree() {
    return new XTree8Linear(speechModels().get(), kDepth, kDimN, nullptr);
}
Ref<BbiTree> newBbiTree() { return new BbiTree(speechModels().get(), kDepth, 0.5, nullptr); }

template <auto newSelector>
void buildSelector(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(newSelector());
}
BENCHMARK(buildSelector<newXTree>)->Unit(benchmark::kMillisecond);
BENCHMARK(buildSelector<newBbiTree>)->Unit(benchmark::kMillisecond);

template <auto newSelector>
void selectGaussians(benchmark::State& state) {
    const auto selector = newSelector();
    std::vector<Vector<float>> frames;
    for (const auto& values : speechFrames()) {
        frames.push_back(FrameFloats(*frameOf(values)).toVector());
    }
    for (auto _ : state) {
        for (const Vector<float>& frame : frames) {
            benchmark::DoNotOptimize(selector->score(frame));
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
    // Counted in a pass of its own, so that it isn't timed. The counter is a mean per frame:
    // 24,000 active Gaussians in 16 frames give 1500.
    std::size_t selectedN = 0;
    for (const Vector<float>& frame : frames) {
        selectedN += activeOf(*selector->score(frame), kGaussN).size();
    }
    state.counters["selected"] = static_cast<double>(selectedN) / kFrameN;
}
BENCHMARK(selectGaussians<newXTree>);
BENCHMARK(selectGaussians<newBbiTree>);

}  // namespace
}  // namespace QEL
