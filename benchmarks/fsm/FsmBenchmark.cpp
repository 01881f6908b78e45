/*
 * Measures label look-up, cached arcs, determinization, minimization and the search for a best
 * path on generated machines. Each benchmark turns a plain Machine into an FsmGraph with graphOf
 * before its loop, so only the operation itself is timed. The generators use fixed seeds, so every
 * run sees the same machines, and the OpenFst program gives the matching benchmarks the same names
 * and sizes.
 */
#include <benchmark/benchmark.h>

#include "BenchmarkMachines.h"
#include "fsm/FsmCache.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmPath.h"
#include "fsm/FsmTools.h"
#include "fsm/FsmZeroCosts.h"

using namespace QEL;

namespace {

Ref<FsmGraph> graphOf(const BenchmarkMachines::Machine& machine, Vocab* vocab = nullptr) {
    const Ref<FsmGraph> graph(new FsmGraph(vocab, nullptr));
    for (const BenchmarkMachines::Arc& arc : machine.arcs) {
        graph->graph.putArc_(static_cast<unsigned>(arc.from),
                             {static_cast<unsigned>(arc.label), VOCABINDEXNULL,
                              ModelScore::fromRaw(arc.cost), static_cast<unsigned>(arc.to)});
    }
    // Comes after the last arc is put, since seekLabel is used on these graphs and an arc added
    // later would be out of order.
    graph->graph.sortArcs();
    for (int state : machine.finals) graph->setCost(static_cast<unsigned>(state), ModelScore{});
    return graph;
}

/// Looks up labels from state to state, as a decoder does at the ends of words.
void lookUpLabels(benchmark::State& state, const Fsm* fsm) {
    const auto lookUps = BenchmarkMachines::lookUps(static_cast<int>(state.range(0)));
    std::size_t i = 0;
    for (auto _ : state) {
        // Goes round the 4096 prepared pairs, so that drawing random numbers is not timed. For 50
        // arcs the labels sought are 1 to 100, of which fans has the odd ones; an even one finds
        // nothing and leaves the cost at 0.
        const BenchmarkMachines::LookUp& lookUp = lookUps[i++ % 4096];
        const Ref<FsmArcIterator> arc = fsm->arcs(static_cast<unsigned>(lookUp.state));
        int cost = 0;
        for (bool more = arc->seekLabel(static_cast<unsigned>(lookUp.label)); more;
             more = arc->nextArc(true)) {
            cost += arc->cost.raw();
        }
        benchmark::DoNotOptimize(cost);
    }
}

void graphSeekLabel(benchmark::State& state) {
    const auto graph = graphOf(BenchmarkMachines::fans(static_cast<int>(state.range(0))));
    lookUpLabels(state, graph.get());
}
BENCHMARK(graphSeekLabel)->Arg(50)->Arg(2000);

void packedSeekLabel(benchmark::State& state) {
    BenchmarkMachines::Machine machine = BenchmarkMachines::fans(static_cast<int>(state.range(0)));
    for (BenchmarkMachines::Arc& arc : machine.arcs) arc.cost = 0;
    const Ref<Fsm> packed(new FsmZeroCosts(graphOf(machine).get()));
    lookUpLabels(state, packed.get());
}
BENCHMARK(packedSeekLabel)->Arg(50)->Arg(2000);

void cachedArcs(benchmark::State& state) {
    const auto graph = graphOf(BenchmarkMachines::bigrams(1000, 4));
    const Ref<Fsm> cached(new FsmCache(graph.get(), static_cast<int>(state.range(0))));
    unsigned i = 0;
    // 7 and 1000 share no factor, so 1000 calls in a row reach every state once: 0, 7, up to 994,
    // then 1. A state thus comes back only after all the others.
    for (auto _ : state) benchmark::DoNotOptimize(cached->arcs(7 * i++ % 1000)->valid);
}
BENCHMARK(cachedArcs)->Arg(1000)->Arg(500);

void determinize(benchmark::State& state) {
    const auto graph = graphOf(BenchmarkMachines::wordList(100000));
    for (auto _ : state) benchmark::DoNotOptimize(FsmTools::determinizeWeightedFsm(graph.get()));
}
BENCHMARK(determinize)->Unit(benchmark::kMillisecond);

void minimize(benchmark::State& state) {
    const auto graph = graphOf(BenchmarkMachines::wordList(100000));
    // Done once outside the loop, so that the time covers minimization alone.
    const Ref<Fsm> deterministic = FsmTools::determinizeFsm(graph.get());
    Ref<Fsm> minimal;
    for (auto _ : state) minimal = FsmTools::minimizeFsm(deterministic.get());
    state.counters["states"] = checkedCast<FsmGraph>(minimal.get())->getStateN();
}
BENCHMARK(minimize)->Unit(benchmark::kMillisecond);

void bestPath(benchmark::State& state) {
    const Ref<VocabZeroSize> vocab(new VocabZeroSize(true));
    vocab->put("200");
    const auto words = graphOf(BenchmarkMachines::wordGraph(200, 5, 200), vocab.get());
    // Has an arc for each of the 200 labels in every state, 40,000 in all, so no path of the word
    // graph is cut off for want of a label.
    const auto model = graphOf(BenchmarkMachines::bigrams(200, 200), vocab.get());
    const ModelScore one(1);
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            words->bestPath(model.get(), one, one, one, one, ModelScore{})->finalCost);
    }
}
BENCHMARK(bestPath)->Unit(benchmark::kMicrosecond);

}  // namespace
