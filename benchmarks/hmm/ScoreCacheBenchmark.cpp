/*
 * Times the scoring of 100 frames against 2,000 random mixtures, first by direct calls of the
 * modeler and then through three kinds of score cache. Speech supplies the models and frames for
 * all of them. In scoreFrames, a frame is added before its models are registered, and the scores
 * are computed and read last.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "hmm/HmmSet.h"
#include "hmm/ScoreCacheAllModels.h"
#include "hmm/ScoreCacheAllModelsThread.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kModelN = 2000;
constexpr int kGaussN = 16;
constexpr int kDimN = 39;
constexpr int kFrameN = 100;

/// Makes random mixtures of the recognizer's size.
Ref<ModelerFeature> randomModels() {
    // The fixed seed gives the same mixtures in every run.
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    std::vector<build::GaussMixture> mixtures;
    for (int m = 0; m < kModelN; ++m) {
        mixtures.push_back({std::to_string(m), std::vector<build::Gauss>(kGaussN)});
        for (build::Gauss& gauss : mixtures.back().gauss) {
            for (int d = 0; d < kDimN; ++d) gauss.mean.push_back(normal(random));
            gauss.precision.assign(kDimN, 1.0f);
            gauss.weight = 1.0f;
        }
    }
    return new MixGaussDiagMap8Linear(*build::makeModels(mixtures, false), 0.001f, 0.001f);
}

struct Speech {
    Speech()
        : units(build::makeInstMap({{"s", {"x"}}}, {{"x", {0}}})),
          modeler(randomModels()),
          set(new HmmSet(Ref<TopoMap>(new TopoMap(units.get())).get(), modeler.get())) {
        for (int t = 0; t < kFrameN; ++t) {
            frames.pushBack(new FeatureFrame(kDimN));
            // Spreads values evenly over -8 to 8, times 16,384. For t = 3 and d = 7, 21 % 17 - 8
            // is -4, which gives -65,536.
            for (int d = 0; d < kDimN; ++d) frames[t]->values()[d] = (t * d % 17 - 8) << 14;
        }
    }

    Ref<ImmutableInstMap> units;
    Ref<ModelerFeature> modeler;
    Ref<HmmSet> set;
    Array<Ref<FeatureFrame>> frames;
};

/// Scores the models without a cache.
void scoreModels(benchmark::State& state) {
    const Speech speech;
    Array<int> models;
    for (int m = 0; m < kModelN; ++m) models.pushBack(m);
    Array<ModelScore> costs(kModelN);
    for (auto _ : state) {
        for (int t = 0; t < kFrameN; ++t) {
            speech.modeler->modelScore(speech.frames[t].get(), t, models.data(), costs.data(),
                                       kModelN);
            benchmark::DoNotOptimize(costs.data());
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(scoreModels);

/// Scores a second of speech. The search asks for all models and adds frames `ahead` frames early.
void scoreFrames(benchmark::State& state, ScoreCache* newCache(HmmSet*), int ahead) {
    const Speech speech;
    const Ref<ScoreCache> cache(newCache(speech.set.get()));
    for (auto _ : state) {
        // The next round adds frames from 0 again, so the cache has to be emptied.
        cache->clear();
        int added = 0;
        for (int t = 0; t < kFrameN; ++t) {
            // With `ahead` at 8, the first step adds frames 0 to 7 and later steps one each, until
            // frame 99 is added at t = 92. `ahead` must be at least 1, or frame t would be missing
            // when its scores are computed.
            for (; added < std::min(t + ahead, kFrameN); ++added) {
                cache->add(added, speech.frames[added].get());
            }
            for (int m = 0; m < kModelN; ++m) cache->registerModel(m);
            cache->computeScores(t);
            benchmark::DoNotOptimize(cache->getScores());
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK_CAPTURE(
    scoreFrames, registered,
    [](HmmSet* set) -> ScoreCache* { return new ScoreCacheRegisteredModels(set, 0); }, 1);
BENCHMARK_CAPTURE(
    scoreFrames, together,
    [](HmmSet* set) -> ScoreCache* { return new ScoreCacheAllModels(set, 0, 8); }, 8);
// Real time is measured, since the CPU time of the calling thread leaves out what another thread
// does.
BENCHMARK_CAPTURE(
    scoreFrames, onThread,
    [](HmmSet* set) -> ScoreCache* { return new ScoreCacheAllModelsThread(set, 0, 32); }, 16)
    ->UseRealTime();

}  // namespace
}  // namespace QEL
