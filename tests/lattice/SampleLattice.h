#pragma once

#include <random>
#include <vector>

#include "lattice/Lattice.h"
#include "training/RecognizerBuilder.h"
#include "word/Vocab.h"

namespace QEL::sample {

/// "one" has two pronunciations, and "uh" is a noise. The number of an entry is that of its row.
inline Ref<DictBase> dictionary() {
    const Ref<Vocab> vocab(new VocabBase(true));
    const Ref<DictBase> dict(new DictBase(
        vocab.get(),
        build::makeInstMap({{"place", {"front", "back"}}, {"voice", {"yes", "no"}}},
                           {{"p", {0, 1}}, {"b", {0, 0}}, {"k", {1, 1}}, {"x", {-1, -1}}})
            .get()));
    const struct {
        const char* word;
        const char* units;
    } rows[] = {{"one", "p b"},   {"one", "p b k"}, {"two", "k"},
                {"three", "b k"}, {"uh", "x"},      {"four", "k k p"}};
    for (const auto& row : rows) {
        dict->append(vocab->put(row.word), dict->getInstMap()->getIndices(row.units),
                     ModelScore(0));
    }
    return dict;
}
inline constexpr int kOne = 0, kOneLong = 1, kTwo = 2, kThree = 3, kNoise = 4, kFour = 5;

struct Arc {
    int from;  ///< The frame and state of a node as one number: 12 is state 2 in frame 1.
    int word;
    int to;
    int score = 0;
    int cost = 0;
    bool isPunctuation = false;
};

inline int node(Lattice& lattice, int place) {
    return lattice.putNode(place / 10, static_cast<unsigned long long>(place % 10), 0xFFFF, 0xFFFF,
                           LatticeIndexNULL);
}

/// Makes a lattice of these arcs. The utterance may end at the nodes of the last frame.
inline Ref<Lattice> lattice(Dict* dict, const std::vector<Arc>& arcs) {
    const Ref<Lattice> result(new Lattice(dict));
    for (const Arc& arc : arcs) {
        const int from = node(*result, arc.from);
        const int to = node(*result, arc.to);
        result->putArc(from, arc.word, arc.word == kNoise, ModelScore(arc.score),
                       ModelScore(arc.cost), to, arc.isPunctuation);
    }
    for (int i = result->getFirstNode(result->getFrameN() - 1); i != LatticeIndexNULL;
         i = result->nodeAt(i).next) {
        result->nodeAt(i).cost = ModelScore(0);
    }
    return result;
}

/// Makes a random lattice of about `nodeN` nodes. The last frame can be reached from all of them.
inline Ref<Lattice> randomLattice(std::mt19937& random, Dict* dict, int frameN, int nodeN) {
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    std::vector<int> places{0};
    for (int i = 1; i < nodeN; ++i) {
        places.push_back((1 + below(frameN - 2)) * 10 + below(3));
    }
    places.push_back((frameN - 1) * 10);
    std::sort(places.begin(), places.end());
    places.erase(std::unique(places.begin(), places.end()), places.end());
    std::vector<Arc> arcs;
    const auto connect = [&](std::size_t from, std::size_t to) {
        if (places[from] / 10 == places[to] / 10) return;
        arcs.push_back({places[from], below(6), places[to], 20 + below(60), below(9)});
    };
    const auto n = places.size();
    for (std::size_t i = 0; i < n; ++i) {
        for (int k = 0; k < 3 && i + 1 < n; ++k) {
            connect(i, std::min(n - 1, i + 1 + static_cast<std::size_t>(below(4))));
        }
        if (i > 0) connect(i - std::min<std::size_t>(i, 1 + static_cast<std::size_t>(below(3))), i);
        if (i > 0) connect(0, i);
        if (i + 1 < n) connect(i, n - 1);
    }
    return lattice(dict, arcs);
}

}  // namespace QEL::sample
