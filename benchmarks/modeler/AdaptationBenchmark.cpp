/*
 * Times the steps that adapt a model to a speaker: gathering statistics, adapting the Gaussians,
 * estimating a transform and building the tree of Gaussians. They start from heardModel(), which
 * is made once and shared, so benchmarks that change a model work on a copy. The transform and the
 * split are also done with Eigen and Armadillo on the same means, to have times to compare.
 */
#include <benchmark/benchmark.h>

#include <Eigen/Dense>
#include <armadillo>

#include "modeler/GaussAdaptTree.h"
#include "modeler/SpeechModels.h"

namespace QEL {
namespace {

/// A coded model with the statistics of a user who has spoken for a while.
const Ref<MixGaussDiagMap8Linear>& heardModel() {
    static const Ref<MixGaussDiagMap8Linear> map = [] {
        const Ref<MixGaussDiagMap8Linear> coded(
            new MixGaussDiagMap8Linear(*speechModels(), 0.001f, 0.001f));
        coded->createAccus();
        for (int g = 0; g < kGaussN; ++g) {
            Vector<ModelScore> sums(kDimN);
            for (int d = 0; d < kDimN; ++d) {
                // Acts as if 10 frames had been heard for each Gaussian, with a mean that is 0.1
                // higher. A mean of 0.5 gives the sum 6, and 6 / 10 = 0.6.
                sums[d] = ModelScore(10 * (coded->getMeanScalar(g, d) + 0.1f));
            }
            coded->getAccus()->setAccu(g, ModelScore(10), sums, sums);
        }
        return coded;
    }();
    return map;
}

// Adds the Gaussians before the tree is built from them. The depth is 0 for the transform and 1 or
// 7 for the splits.
Ref<GaussAdaptTree> newTree(int depth) {
    const Ref<GaussAdaptTree> tree(new GaussAdaptTree(heardModel().get()));
    tree->addAll();
    tree->build(depth, 4, 12345.6);
    return tree;
}

void accumulateFrames(benchmark::State& state) {
    const Ref<ModelerFeature> copy = heardModel()->copy();
    auto* map = dynamicCast<MixGaussMap>(copy);
    // The copy needs accumulators of its own before modelAccu adds to them. Nothing resets them in
    // the loop, so they go on growing from pass to pass.
    map->createAccus();
    std::vector<Ref<FeatureFrame>> frames;
    // Frames are converted beforehand, to keep this out of the timing.
    for (const auto& values : speechFrames()) frames.push_back(frameOf(values));
    for (auto _ : state) {
        for (int f = 0; f < kFrameN; ++f) map->modelAccu(frames[f].get(), f, f, ModelScore(1));
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(accumulateFrames);

void adaptAllGaussians(benchmark::State& state) {
    const Ref<ModelerFeature> copy = heardModel()->copy();
    auto* map = dynamicCast<MixGaussMap>(copy);
    map->setAccus(heardModel()->getAccus().get());
    for (auto _ : state) map->mapEst(0.1, 1e-5, 4, 20, 4, nullptr);
}
BENCHMARK(adaptAllGaussians)->Unit(benchmark::kMillisecond);

void estimateFullTransform(benchmark::State& state) {
    const Ref<GaussAdaptTree> tree = newTree(0);
    for (auto _ : state) benchmark::DoNotOptimize(tree->estimateSingle(true));
}
BENCHMARK(estimateFullTransform)->Unit(benchmark::kMillisecond);

/// Solves the same equations with Eigen. They must have a solution here.
void estimateFullTransformWithEigen(benchmark::State& state) {
    const MixGaussDiagMap8Linear& map = *heardModel();
    const MixGaussDiagAccu& accus = *map.getAccus();
    for (auto _ : state) {
        Eigen::MatrixXd means(kDimN + 1, kGaussN);
        Eigen::MatrixXd sums(kDimN, kGaussN);
        Eigen::MatrixXd invCovs(kDimN, kGaussN);
        for (int g = 0; g < kGaussN; ++g) {
            const Vector<double> sum = accus.getAccuMean(g);
            for (int d = 0; d < kDimN; ++d) {
                means(d, g) = static_cast<double>(map.getMeanScalar(g, d));
                invCovs(d, g) = static_cast<double>(map.getInvCovScalar(g, d));
                sums(d, g) = sum[d];
            }
            // The constant 1 below each mean lets the last column of the transform act as an
            // offset.
            means(kDimN, g) = 1.0;
        }
        Eigen::MatrixXd transform(kDimN, kDimN + 1);
        for (int r = 0; r < kDimN; ++r) {
            const Eigen::ArrayXd weights = invCovs.row(r).transpose().array();
            // Scales by the root because rankUpdate multiplies the matrix by its own transpose.
            // The 10 is the count from heardModel: a weight of 0.4 scales a mean by 2, which adds
            // 4 times its outer product.
            const Eigen::MatrixXd scaled = means * (weights * 10.0).sqrt().matrix().asDiagonal();
            Eigen::MatrixXd g = Eigen::MatrixXd::Zero(kDimN + 1, kDimN + 1);
            // Fills the lower triangle alone, so the solver below must read g through the same
            // view.
            g.selfadjointView<Eigen::Lower>().rankUpdate(scaled);
            const Eigen::VectorXd z = means * (weights * sums.row(r).transpose().array()).matrix();
            // Each row of the transform has its own equations, since the inverse variances differ
            // between dimensions.
            transform.row(r) = g.selfadjointView<Eigen::Lower>().ldlt().solve(z).transpose();
        }
        benchmark::DoNotOptimize(transform.data());
    }
}
BENCHMARK(estimateFullTransformWithEigen)->Unit(benchmark::kMillisecond);

void splitGaussians(benchmark::State& state) {
    // Times the whole making of a tree, with adding the Gaussians and freeing it.
    for (auto _ : state) benchmark::DoNotOptimize(newTree(static_cast<int>(state.range(0))));
}
BENCHMARK(splitGaussians)->Arg(1)->Arg(7)->Unit(benchmark::kMillisecond);

void splitGaussiansWithArmadillo(benchmark::State& state) {
    for (auto _ : state) {
        arma::fmat means(kDimN, kGaussN);
        for (int g = 0; g < kGaussN; ++g) {
            for (int d = 0; d < kDimN; ++d) means(d, g) = heardModel()->getMeanScalar(g, d);
        }
        arma::fmat centres;
        // Makes 2 clusters in at most 4 iterations, beginning with means picked at random.
        arma::kmeans(centres, means, 2, arma::random_subset, 4, false);
        benchmark::DoNotOptimize(centres.memptr());
    }
}
BENCHMARK(splitGaussiansWithArmadillo)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
