/*
 * Times the scoring of the same 16 frames with the coded models of MixGaussDiagMap8Linear and with
 * the float models they are made from, with the first flag of setSpeedVsAccuracy() on or off.
 * scoreFrames() is the common loop and passes one frame per call, while codesBestGaussianPrepared
 * passes all frames at once. Coded models are made anew for each run, but the float models are one
 * shared object.
 */
#include <benchmark/benchmark.h>

#include "modeler/SpeechModels.h"

// All benchmarks of this program score all mixtures. The items are frames.

namespace QEL {
namespace {

void scoreFrames(benchmark::State& state, ModelerFeature& map) {
    std::vector<Ref<FeatureFrame>> frames;
    for (const auto& values : speechFrames()) frames.push_back(frameOf(values));
    std::vector<int> models;
    for (int m = 0; m < map.getModelN(); ++m) models.push_back(m);
    std::vector<ModelScore> costs(models.size());
    for (auto _ : state) {
        for (const Ref<FeatureFrame>& frame : frames) {
            map.modelScore(frame.get(), 0, models.data(), costs.data(),
                           static_cast<unsigned>(models.size()));
            benchmark::DoNotOptimize(costs.data());
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}

Ref<MixGaussDiagMap8Linear> codedModels() {
    return new MixGaussDiagMap8Linear(*speechModels(), 0.0f, 0.0f);
}

void codesBestGaussian(benchmark::State& state) { scoreFrames(state, *codedModels()); }
BENCHMARK(codesBestGaussian);

void codesBestGaussianPrepared(benchmark::State& state) {
    const Ref<MixGaussDiagMap8Linear> map = codedModels();
    Array<Ref<ModelerFeature::PreparedFeature>> frames;
    for (const auto& values : speechFrames()) {
        // This work is done before the loop, so it isn't in the measured time.
        frames.pushBack(map->prepareFeature(frameOf(values).get(), 0));
    }
    Array<int> models;
    for (int m = 0; m < map->getModelN(); ++m) models.pushBack(m);
    std::vector<std::vector<ModelScore>> costs(
        kFrameN, std::vector<ModelScore>(static_cast<std::size_t>(models.size())));
    Array<ModelScore*> rows;
    // The rows point into costs, which mustn't be resized from here on.
    for (auto& row : costs) rows.pushBack(row.data());
    for (auto _ : state) {
        map->modelScore(frames, models, rows);
        benchmark::DoNotOptimize(rows.data());
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(codesBestGaussianPrepared);

void codesLogSum(benchmark::State& state) {
    const Ref<MixGaussDiagMap8Linear> map = codedModels();
    map->setSpeedVsAccuracy(true, 0);
    scoreFrames(state, *map);
}
BENCHMARK(codesLogSum);

void floatsBestGaussian(benchmark::State& state) {
    // The shared models keep the mode that was set last, so each benchmark of the floats must set
    // its own before it scores.
    speechModels()->setSpeedVsAccuracy(false, 0);
    scoreFrames(state, *speechModels());
}
BENCHMARK(floatsBestGaussian);

void floatsLogSum(benchmark::State& state) {
    speechModels()->setSpeedVsAccuracy(true, 0);
    scoreFrames(state, *speechModels());
}
BENCHMARK(floatsLogSum);

}  // namespace
}  // namespace QEL
