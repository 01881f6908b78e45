#include <benchmark/benchmark.h>

#include "hmm/HmmSet.h"
#include "hmm/ScoreCacheAllModels.h"
#include "hmm/ScoreCacheAllModelsThread.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kModelN = 2000;
constexpr int kGaussN = 8;
constexpr int kDimN = 39;
constexpr int kFrameN = 100;

/// The best of some Gaussians for each model.
class GaussModeler : public build::FunctionModeler {
public:
    GaussModeler() : FunctionModeler(kModelN, nullptr), means(kModelN * kGaussN * kDimN) {
        for (int i = 0; i < means.size(); ++i) means[i] = static_cast<float>(i % 17);
    }

    struct Prepared : PreparedFeature {
        float values[kDimN];
    };

    Ref<PreparedFeature> prepareFeature(FeatureFrame* frame, int) override {
        const Ref<Prepared> prepared(new Prepared);
        convert(*frame, prepared->values);
        return prepared;
    }
    void modelScore(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                    unsigned int count) override {
        float x[kDimN];
        convert(*frame, x);
        for (unsigned int i = 0; i < count; ++i) costs[i] = costOf(x, models[i]);
    }
    void modelScore(const Array<Ref<PreparedFeature>>& frames, const Array<int>& models,
                    Array<ModelScore*>& costs) override {
        for (int m : models) {
            for (int f = 0; f < frames.size(); ++f) {
                costs[f][m] = costOf(static_cast<const Prepared&>(*frames[f]).values, m);
            }
        }
    }

private:
    static void convert(const FeatureFrame& frame, float* x) {
        for (int d = 0; d < kDimN; ++d) x[d] = static_cast<float>(frame.values()[d]) / 65536;
    }
    ModelScore costOf(const float* x, int model) const {
        const float* mean = means.data() + model * kGaussN * kDimN;
        float best = 1e6f;
        for (int g = 0; g < kGaussN; ++g, mean += kDimN) {
            float sum = 0;
            for (int d = 0; d < kDimN; ++d) sum += (x[d] - mean[d]) * (x[d] - mean[d]);
            best = std::min(best, sum);
        }
        return ModelScore(best);
    }

    Array<float> means;
};

struct Speech {
    Speech()
        : units(build::makeInstMap({{"s", {"x"}}}, {{"x", {0}}})),
          modeler(new GaussModeler),
          set(new HmmSet(Ref<TopoMap>(new TopoMap(units.get())).get(), modeler.get())) {
        for (int t = 0; t < kFrameN; ++t) {
            frames.pushBack(new FeatureFrame(kDimN));
            for (int d = 0; d < kDimN; ++d) frames[t]->values()[d] = (t * d % 17) << 16;
        }
    }

    Ref<ImmutableInstMap> units;
    Ref<GaussModeler> modeler;
    Ref<HmmSet> set;
    Array<Ref<FeatureFrame>> frames;
};

/// The models alone.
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

/// A second of speech, in which the search asks for all models and adds frames this far ahead.
void scoreFrames(benchmark::State& state, ScoreCache* newCache(HmmSet*), int ahead) {
    const Speech speech;
    const Ref<ScoreCache> cache(newCache(speech.set.get()));
    for (auto _ : state) {
        cache->clear();
        int added = 0;
        for (int t = 0; t < kFrameN; ++t) {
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
BENCHMARK_CAPTURE(
    scoreFrames, onThread,
    [](HmmSet* set) -> ScoreCache* { return new ScoreCacheAllModelsThread(set, 0, 32); }, 16)
    ->UseRealTime();

}  // namespace
}  // namespace QEL
