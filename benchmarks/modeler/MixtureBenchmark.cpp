/*
 * Times the training of a mixture of diagonal Gaussians beside Armadillo's gmm_diag on the same
 * frames, and then single steps: gathering statistics, scoring a block of Gaussians and making a
 * MixGaussDiagMap8. The recordings are read once, before any timed loop, and shared by the
 * benchmarks that train, which skip themselves if there are none. A mixture starts with one
 * Gaussian from freshMixture() and is then split and run through learn() in turn until it has 64.
 * The last two benchmarks take their Gaussians from speechModels() instead.
 */
#include <benchmark/benchmark.h>

#include <armadillo>
#include <cstdlib>
#include <filesystem>

#include "modeler/GaussAccuPoolDiag.h"
#include "modeler/GaussPoolDiag.h"
#include "modeler/MixGaussDiagMap8.h"
#include "modeler/MixtureAccuPoolLinear.h"
#include "modeler/MixtureMap.h"
#include "modeler/SpeechModels.h"
#include "training/Corpus.h"

// Trains a mixture of 64 Gaussians with the recordings of training/data/get-data. A fifth of the
// recordings is left out and used to judge it. "fit" is the logarithm of a frame's likelihood.

namespace QEL {
namespace {

constexpr int kTrainedGaussN = 64;

struct Frames {
    std::vector<Vector<float>> training;
    std::vector<Vector<float>> judging;
};

const Frames& recordedFrames() {
    static const Frames frames = [] {
        const char* data = std::getenv("EVAL_DATA");
        const char* home = std::getenv("HOME");
        const std::string folder =
            data ? data : std::string(home ? home : "") + "/.cache/speech-eval";
        std::vector<std::string> lists;
        for (const auto& list : std::filesystem::directory_iterator(TRAINING_LISTS)) {
            lists.push_back(list.path());
        }
        // A directory is listed in no fixed order. Sorting keeps the same recordings in the
        // judging part from run to run.
        std::sort(lists.begin(), lists.end());
        Frames all;
        int i = 0;
        for (const training::Utterance& u : training::readUtterances(lists, folder + "/wav")) {
            // i counts recordings, not frames: 0, 5, 10 and so on go to the judging part as a
            // whole. Neighbouring frames are much alike, so a split by frames would make the fit
            // look too good.
            auto& part = i++ % 5 == 0 ? all.judging : all.training;
            for (int t = 0; t < u.frameN(); ++t) {
                Vector<float> x(training::kDimN);
                std::copy_n(u.frame(t), training::kDimN, x.begin());
                part.push_back(x);
            }
        }
        return all;
    }();
    return frames;
}

// SkipWithError() doesn't leave the benchmark, so the caller must return on false. The judging
// part is tested because it gets the first recording and fitOf() divides by its size.
bool hasFrames(benchmark::State& state) {
    if (!recordedFrames().judging.empty()) return true;
    state.SkipWithError("no recordings: run training/data/get-data");
    return false;
}

void report(benchmark::State& state, double logLikelihood) {
    state.counters["fit"] = logLikelihood;
    state.counters["frames"] = static_cast<double>(recordedFrames().training.size());
}

/// Makes a mixture with one Gaussian and no statistics.
Ref<MixtureMap> freshMixture() {
    const Ref<GaussPool> pool(new GaussPoolDiag(kTrainedGaussN, training::kDimN));
    const Ref<GaussAccuPool> accus(new GaussAccuPoolDiag(kTrainedGaussN, training::kDimN));
    const Ref<GaussSetMap> sets(new GaussSetMap(pool.get(), accus.get()));
    const Ref<MixtureAccuPool> counts(new MixtureAccuPoolLinear);
    const Ref<MixtureMap> map(new MixtureMap(counts.get(), sets.get()));
    sets->put("speech", 1, "", INDEXNULL);
    map->put("speech", "speech", INDEXNULL);
    map->mle(0);
    return map;
}

void gather(MixtureMap& map) {
    for (const Vector<float>& x : recordedFrames().training) {
        map.modelAccu(x, INDEXNULL, 0, ModelScore(1));
    }
}

// Runs passes of expectation maximisation. gather() only adds to the statistics, so they must be
// cleared before it; otherwise an estimate would mix in what was gathered with older parameters.
void learn(MixtureMap& map, int passN) {
    for (int pass = 0; pass < passN; ++pass) {
        map.gaussSetMap->clearAccusModel("speech");
        map.mixtureAccuPool->initSingle(0);
        gather(map);
        map.gaussSetMap->mapEstModel("speech", 1, 0.01, 0, 0);
        map.mleModel("speech", 1);
    }
}

// Costs are negative logarithms. The least one is taken out before the sum, since exp(-1000) is 0
// in a double and its logarithm infinite. If 1000 and 1001 were the only costs, the sum would be 1
// + 0.368, its logarithm 0.313, and the frame would add 0.313 - 1000 = -999.687.
double fitOf(const MixtureMap& map) {
    const Vector<float>& weights = map.mixturePool->getAt(0);
    Vector<double> costs(kTrainedGaussN);
    double sum = 0;
    for (const Vector<float>& x : recordedFrames().judging) {
        map.gaussSetMap->gaussPool->scoreN(x, INDEXNULL, 0, 0, weights, costs, false);
        unsigned int unused;
        const double best = costs.minimum(unused);
        double likelihood = 0;
        for (const double cost : costs) likelihood += std::exp(best - cost);
        sum += std::log(likelihood) - best;
    }
    return sum / static_cast<double>(recordedFrames().judging.size());
}

void trainMixture(benchmark::State& state) {
    if (!hasFrames(state)) return;
    Ref<MixtureMap> map;
    for (auto _ : state) {
        map = freshMixture();
        learn(*map, 1);
        // n takes the values 2, 4, 8, 16, 32 and 64. With the pass before the loop, that makes 1 +
        // 5 * 4 + 30 = 51 passes over the training frames.
        for (int n = 2; n <= kTrainedGaussN; n *= 2) {
            map->thresholdSplit("speech", 1, n, 0.2, 0.2, true);
            learn(*map, n == kTrainedGaussN ? 30 : 4);
        }
    }
    report(state, fitOf(*map));
}
BENCHMARK(trainMixture)->Unit(benchmark::kMillisecond)->Iterations(1);

arma::mat matrixOf(const std::vector<Vector<float>>& frames) {
    arma::mat m(training::kDimN, frames.size());
    for (std::size_t t = 0; t < frames.size(); ++t) {
        for (unsigned d = 0; d < training::kDimN; ++d) m(d, t) = frames[t][static_cast<int>(d)];
    }
    return m;
}

void armadilloTrainMixture(benchmark::State& state) {
    if (!hasFrames(state)) return;
    const arma::mat training = matrixOf(recordedFrames().training);
    const arma::mat judging = matrixOf(recordedFrames().judging);
    arma::gmm_diag model;
    for (auto _ : state) {
        // Up to 10 rounds of k-means, then up to 30 of expectation maximisation, the number that
        // learn() gets at the full size. avg_log_p() is a mean natural logarithm per frame, as in
        // fitOf(), so the two fits can be compared.
        model.learn(training, kTrainedGaussN, arma::maha_dist, arma::random_subset, 10, 30, 0.01,
                    false);
    }
    report(state, model.avg_log_p(judging));
}
BENCHMARK(armadilloTrainMixture)->Unit(benchmark::kMillisecond)->Iterations(1);

// One pass over all frames

void gatherPosteriors(benchmark::State& state) {
    if (!hasFrames(state)) return;
    const Ref<MixtureMap> map = freshMixture();
    learn(*map, 1);
    for (int n = 2; n <= kTrainedGaussN; n *= 2) {
        map->thresholdSplit("speech", 1, n, 0.2, 0.2, true);
        learn(*map, 2);
    }
    for (auto _ : state) gather(*map);
    state.SetItemsProcessed(state.iterations() *
                            static_cast<long>(recordedFrames().training.size()));
}
BENCHMARK(gatherPosteriors)->Unit(benchmark::kMillisecond);

// As many Gaussians as in a large recognizer

Ref<GaussPoolDiag> largePool() {
    const MixGaussDiagMap32& map = *speechModels();
    const Ref<GaussPoolDiag> pool(new GaussPoolDiag(kGaussN, kDimN));
    pool->add(kGaussN);
    Vector<float> values;
    for (int g = 0; g < kGaussN; ++g) {
        map.getMean(g, values);
        pool->setMean(g, values);
        map.getInvCov(g, values);
        pool->setIvar(g, values);
    }
    return pool;
}

void scorePool(benchmark::State& state) {
    const Ref<GaussPoolDiag> pool = largePool();
    Vector<float> x(kDimN);
    Vector<double> costs(kTrainedGaussN);
    int first = 0;
    for (auto _ : state) {
        pool->scoreN_(x, first, costs);
        benchmark::DoNotOptimize(costs.data());
        // Blocks start at 0, 64 and so on up to 896; then (896 + 64) % 960 is 0 again. So the
        // first 960 Gaussians are scored in turn, not the whole pool.
        first = (first + kTrainedGaussN) % (1024 - kTrainedGaussN);
    }
    state.SetItemsProcessed(state.iterations() * kTrainedGaussN);
}
BENCHMARK(scorePool);

void makeTables(benchmark::State& state) {
    const Ref<GaussPoolDiag> pool = largePool();
    const Ref<GaussSetMap> sets(new GaussSetMap(pool.get(), nullptr));
    sets->put("all", kGaussN, "", 0);
    const Ref<MixtureAccuPool> counts(new MixtureAccuPoolLinear);
    MixtureMap map(counts.get(), sets.get());
    map.put("all", "all", INDEXNULL);
    map.mle(0);
    // The object dies at the end of the statement, so the time includes its destruction.
    for (auto _ : state) MixGaussDiagMap8(&map, 256, true);
}
BENCHMARK(makeTables)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
