#pragma once

#include <random>
#include <vector>

/// Makes lattices like those of real speech. Words last a third of a second. Each has several
/// rivals, and several places where it may begin and end.
namespace BenchmarkLattice {

struct Arc {
    int from;
    int to;
    int word;
    float cost;  ///< What the arc costs in a path, at a scale of 1.
};

struct Graph {
    std::vector<int> frames;  ///< The frame of each node.
    std::vector<Arc> arcs;
};

inline constexpr int kBoundaryN = 5;
inline constexpr int kWordLength = 33;
inline constexpr int kVocabularySize = 700;

/// Makes a sentence of `wordN` words. Node 0 is the beginning, the last node the end.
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
