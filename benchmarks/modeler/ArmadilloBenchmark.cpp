/*
 * Measures Armadillo's mixture models on the Gaussians and frames of SpeechModels.h, once with
 * double and once with float. It makes a model for each mixture beforehand, then computes the
 * log-likelihood of each frame under each model.
 */
#include <benchmark/benchmark.h>

#include <armadillo>

#include "modeler/SpeechModels.h"

namespace QEL {
namespace {

/// Uses one of the library's mixture models for each mixture.
template <class Model, class Number>
void armadilloLogSum(benchmark::State& state) {
    const MixGaussDiagMap32& map = *speechModels();
    std::vector<Model> models(kGaussN / kPerMixture);
    for (std::size_t m = 0; m < models.size(); ++m) {
        arma::Mat<Number> means(kDimN, kPerMixture);
        arma::Mat<Number> variances(kDimN, kPerMixture);
        for (unsigned k = 0; k < kPerMixture; ++k) {
            // The Gaussians of a mixture follow one another, so number k of mixture m is m *
            // kPerMixture + k.
            const int g = static_cast<int>(m * kPerMixture + k);
            for (int d = 0; d < kDimN; ++d) {
                means(d, k) = map.getMeanScalar(g, d);
                // The map keeps the inverse variance with the factor 1/2 in it, so 2 stands for
                // the variance 0.25.
                variances(d, k) = 0.5f / map.getInvCovScalar(g, d);
            }
        }
        // The weights are equal and add up to 1; those of the map are not used.
        models[m].set_params(means, variances,
                             arma::Row<Number>(kPerMixture, arma::fill::value(1.0 / kPerMixture)));
    }
    std::vector<arma::Col<Number>> frames;
    for (const auto& values : speechFrames()) {
        frames.push_back(arma::conv_to<arma::Col<Number>>::from(values));
    }
    for (auto _ : state) {
        for (const auto& frame : frames) {
            for (const Model& model : models) benchmark::DoNotOptimize(model.log_p(frame));
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(armadilloLogSum<arma::gmm_diag, double>);
BENCHMARK(armadilloLogSum<arma::fgmm_diag, float>);

}  // namespace
}  // namespace QEL
