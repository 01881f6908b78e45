/*
 * Times the work on a word lattice after the search: posteriors, pruning and the making of a
 * confusion network. latticeOf turns an artificial graph into a Lattice over the made-up words of
 * words(), and graphOf wraps one in an XLattice. On that graph computePosteriors runs first, then
 * prune, then CnfNet. The two arguments of a benchmark go to BenchmarkLattice::sentence. What is
 * built before the loop over the state is not timed.
 */
#include <benchmark/benchmark.h>

#include "BenchmarkLattice.h"
#include "lattice/CnfNet.h"
#include "training/RecognizerBuilder.h"
#include "word/Vocab.h"

using namespace QEL;

namespace {

// OpenFstBenchmark.cpp divides its costs by the same 15, so change both together to keep the two
// posterior benchmarks on one scale.
constexpr float kScale = 15;

Ref<Dict> words() {
    constexpr int kPhoneN = 40;
    std::vector<build::Unit> phones;
    std::mt19937 random(2);
    // Takes remainders instead of a standard distribution, whose results differ between libraries,
    // so that the fixed seed gives the same words everywhere.
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    for (int p = 0; p < kPhoneN; ++p) {
        phones.push_back({"p" + std::to_string(p), {p, below(6), below(6), below(3)}});
    }
    const auto values = [](int n) {
        std::vector<std::string> names;
        for (int i = 0; i < n; ++i) names.push_back("v" + std::to_string(i));
        return names;
    };
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(
        new DictBase(vocab.get(), build::makeInstMap({{"phone", values(kPhoneN)},
                                                      {"place", values(6)},
                                                      {"manner", values(6)},
                                                      {"voice", values(3)}},
                                                     phones)
                                      .get()));
    for (int w = 0; w < BenchmarkLattice::kVocabularySize; ++w) {
        Array<unsigned short> units;
        // Gives a word 3 to 7 phones, as below(5) is 0 to 4.
        for (int n = 3 + below(5); n > 0; --n) {
            units.pushBack(static_cast<unsigned short>(below(kPhoneN)));
        }
        dict->append(vocab->put(("w" + std::to_string(w)).c_str()), units, ModelScore(0));
    }
    return dict;
}

Ref<Lattice> latticeOf(const BenchmarkLattice::Graph& graph) {
    const Ref<Lattice> lattice(new Lattice(words().get()));
    // Nodes are put before the arcs, which name their ends by the index in graph.frames.
    for (std::size_t i = 0; i < graph.frames.size(); ++i) {
        lattice->putNode(graph.frames[i], i, 0xFFFF, 0xFFFF, LatticeIndexNULL);
    }
    for (const BenchmarkLattice::Arc& arc : graph.arcs) {
        lattice->putArc(arc.from, arc.word, false, ModelScore(arc.cost), ModelScore(0), arc.to,
                        false);
    }
    // The last node gets the cost 0, like the final weight One of the last state in the OpenFst
    // benchmark. The graph must have at least one node.
    lattice->nodeAt(lattice->getNodeN() - 1).cost = ModelScore(0);
    return lattice;
}

Ref<XLattice> graphOf(benchmark::State& state) {
    const BenchmarkLattice::Graph graph = BenchmarkLattice::sentence(
        static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    return new XLattice(latticeOf(graph).get(), 1, 1, 0, 0, 0, true);
}

void posteriors(benchmark::State& state) {
    const Ref<XLattice> graph = graphOf(state);
    for (auto _ : state) {
        graph->computePosteriors(kScale);
        benchmark::DoNotOptimize(graph->arcs[0].logpost);
    }
    state.counters["arcs"] = graph->getArcN();
}
BENCHMARK(posteriors)->Args({175, 4})->Unit(benchmark::kMicrosecond);

/// Measures all work that a result with confidences needs, besides the search.
void confusionNetwork(benchmark::State& state) {
    const Ref<Lattice> lattice = latticeOf(BenchmarkLattice::sentence(
        static_cast<int>(state.range(0)), static_cast<int>(state.range(1))));
    int arcN = 0;
    for (auto _ : state) {
        // Pruning works on the graph itself, so each pass needs a new one; the lattice is made
        // once, outside the timing.
        const Ref<XLattice> graph(new XLattice(lattice.get(), 1, 1, 0, 0, 0, true));
        graph->computePosteriors(kScale);
        graph->prune(1e-5f);
        arcN = Ref<CnfNet>(new CnfNet(graph.get(), {}, false, false))->arcs.size();
    }
    state.counters["alternatives"] = arcN;
}
BENCHMARK(confusionNetwork)
    ->Args({10, 4})
    ->Args({175, 4})
    ->Args({220, 13})
    ->Unit(benchmark::kMicrosecond);

/// Only finds the slots.
void clustering(benchmark::State& state) {
    // Scores and prunes before the loop, so that the difference to confusionNetwork is the cost of
    // these steps.
    const Ref<XLattice> graph = graphOf(state);
    graph->computePosteriors(kScale);
    graph->prune(1e-5f);
    for (auto _ : state) {
        benchmark::DoNotOptimize(Ref<CnfNet>(new CnfNet(graph.get(), {}, false, false)).get());
    }
}
BENCHMARK(clustering)->Args({175, 4})->Args({220, 13})->Unit(benchmark::kMicrosecond);

}  // namespace
