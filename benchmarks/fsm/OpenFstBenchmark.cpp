// Measures OpenFst with the same machines. This is a program of its own, since OpenFst's headers
// don't compile as C++20.
#include <benchmark/benchmark.h>
#include <fst/fstlib.h>

#include "BenchmarkMachines.h"

namespace {

using fst::StdArc;
using fst::StdVectorFst;

// Builds an acceptor: each label serves as input and output. Raw costs are divided by 256, so 128
// becomes 0.5. All states are added before the arcs that name them, and the arcs are sorted by
// label at the end, which SortedMatcher and Compose rely on.
StdVectorFst fstOf(const BenchmarkMachines::Machine& machine) {
    StdVectorFst result;
    for (int i = 0; i < machine.stateN; ++i) result.AddState();
    result.SetStart(0);
    for (const BenchmarkMachines::Arc& arc : machine.arcs) {
        result.AddArc(arc.from, StdArc(arc.label, arc.label, float(arc.cost) / 256, arc.to));
    }
    // Weight 0 is a free end in the tropical semiring. States left out here keep an infinite
    // weight and are not final.
    for (int state : machine.finals) result.SetFinal(state, 0);
    fst::ArcSort(&result, fst::ILabelCompare<StdArc>());
    return result;
}

void graphSeekLabel(benchmark::State& state) {
    const int arcN = static_cast<int>(state.range(0));
    const StdVectorFst machine = fstOf(BenchmarkMachines::fans(arcN));
    const auto lookUps = BenchmarkMachines::lookUps(arcN);
    fst::SortedMatcher<StdVectorFst> matcher(machine, fst::MATCH_INPUT);
    std::size_t i = 0;
    for (auto _ : state) {
        const BenchmarkMachines::LookUp& lookUp = lookUps[i++ % 4096];
        // Find searches the state set last, so this has to come first. A label without an arc
        // leaves the cost at 0.
        matcher.SetState(lookUp.state);
        float cost = 0;
        if (matcher.Find(lookUp.label)) {
            for (; !matcher.Done(); matcher.Next()) cost += matcher.Value().weight.Value();
        }
        benchmark::DoNotOptimize(cost);
    }
}
BENCHMARK(graphSeekLabel)->Arg(50)->Arg(2000);

void determinize(benchmark::State& state) {
    const StdVectorFst machine = fstOf(BenchmarkMachines::wordList(100000));
    for (auto _ : state) {
        StdVectorFst result;
        fst::Determinize(machine, &result);
        benchmark::DoNotOptimize(result.NumStates());
    }
}
BENCHMARK(determinize)->Unit(benchmark::kMillisecond);

void minimize(benchmark::State& state) {
    StdVectorFst deterministic;
    fst::Determinize(fstOf(BenchmarkMachines::wordList(100000)), &deterministic);
    int stateN = 0;
    for (auto _ : state) {
        // Minimize works in place, so each pass needs a fresh copy; otherwise later passes would
        // get a machine that is minimal already.
        StdVectorFst result = deterministic;
        fst::Minimize(&result);
        stateN = result.NumStates();
    }
    state.counters["states"] = stateN;
}
BENCHMARK(minimize)->Unit(benchmark::kMillisecond);

void bestPath(benchmark::State& state) {
    const StdVectorFst words = fstOf(BenchmarkMachines::wordGraph(200, 5, 200));
    const StdVectorFst model = fstOf(BenchmarkMachines::bigrams(200, 200));
    for (auto _ : state) {
        StdVectorFst both, path;
        // Builds the whole combined machine before the search for one best path starts, and both
        // steps are timed.
        fst::Compose(words, model, &both);
        fst::ShortestPath(both, &path);
        benchmark::DoNotOptimize(path.NumStates());
    }
}
BENCHMARK(bestPath)->Unit(benchmark::kMicrosecond);

}  // namespace
