#pragma once

#include <random>
#include <vector>

/// Lattices like those of real speech: words of a third of a second, each with rivals and with
/// several places where it may begin and end.
namespace BenchmarkLattice {

struct Arc {
    int from;
    int to;
    int word;
    float cost;  ///< Of a path at a scale of 1.
};

struct Graph {
    std::vector<int> frames;  ///< By node.
    std::vector<Arc> arcs;
};

inline constexpr int kBoundaryN = 5;
inline constexpr int kWordLength = 33;
inline constexpr int kVocabularySize = 700;

/// A sentence of so many words. Node 0 is the start, the last one the end.
inline Graph sentence(int wordN, int rivalN) {
    std::mt19937 random(1);
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    Graph graph{{0}, {}};
    int first = 0;
    int count = 1;
    for (int k = 1; k <= wordN; ++k) {
        const int next = first + count;
        const int nextN = k == wordN ? 1 : kBoundaryN;
        for (int i = 0; i < nextN; ++i) graph.frames.push_back(k * kWordLength + 2 * i);
        std::vector<int> words;
        for (int r = 0; r < rivalN; ++r) words.push_back(below(kVocabularySize));
        for (int from = first; from < next; ++from) {
            for (int to = next; to < next + nextN; ++to) {
                for (int r = 0; r < rivalN; ++r) {
                    graph.arcs.push_back({from, to, words[static_cast<std::size_t>(r)],
                                          static_cast<float>(300 + 10 * r + below(60))});
                }
            }
        }
        first = next;
        count = nextN;
    }
    return graph;
}

}  // namespace BenchmarkLattice
