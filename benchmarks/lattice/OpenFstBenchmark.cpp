/*
 * Gives a time to compare with the posteriors benchmark, which has the same arguments. The graph's
 * nodes become states with the same numbers, and costs become weights of the log semiring, where
 * parallel paths add their probabilities.
 */
#include <benchmark/benchmark.h>
#include <fst/fstlib.h>

#include "BenchmarkLattice.h"

namespace {

/// Computes with OpenFst what `posteriors` needs: the distances from the beginning and to the end.
void openFstPosteriors(benchmark::State& state) {
    const BenchmarkLattice::Graph graph = BenchmarkLattice::sentence(
        static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    fst::VectorFst<fst::Log64Arc> fst;
    for (std::size_t i = 0; i < graph.frames.size(); ++i) fst.AddState();
    for (const BenchmarkLattice::Arc& arc : graph.arcs) {
        // Labels are shifted by one because OpenFst reserves 0 for epsilon, so word 0 becomes
        // label 1.
        fst.AddArc(arc.from,
                   {arc.word + 1, arc.word + 1, static_cast<double>(arc.cost) / 15, arc.to});
    }
    fst.SetStart(0);
    fst.SetFinal(static_cast<int>(graph.frames.size()) - 1, fst::Log64Weight::One());
    std::vector<fst::Log64Weight> alphas, betas;
    for (auto _ : state) {
        fst::ShortestDistance(fst, &alphas);
        // The last argument reverses the direction, which gives the distances to the final state.
        fst::ShortestDistance(fst, &betas, true);
        // Adding up the arcs' path costs makes use of both distances.
        double sum = 0;
        for (const BenchmarkLattice::Arc& arc : graph.arcs) {
            sum += alphas[static_cast<std::size_t>(arc.from)].Value() +
                   static_cast<double>(arc.cost) / 15 +
                   betas[static_cast<std::size_t>(arc.to)].Value();
        }
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(openFstPosteriors)->Args({175, 4})->Unit(benchmark::kMicrosecond);

}  // namespace
