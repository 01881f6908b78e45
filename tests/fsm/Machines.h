#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "fsm/FsmGraph.h"
#include "fsm/FsmWalk.h"

namespace QEL {

/// A vocabulary with the words a, b, c and so on.
inline Ref<Vocab> letters(int n = 26) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    for (int i = 0; i < n; ++i)
        vocab->put(String(std::string(1, static_cast<char>('a' + i)).c_str()));
    return vocab;
}

struct TestArc {
    int from;
    const char* word;  ///< Null for an arc without a word.
    int cost;          ///< A raw number.
    int to;
};
struct TestExit {
    int state;
    int cost = 0;  ///< A raw number.
};

/// Makes a graph of these arcs. The source of the first arc is the initial state.
inline Ref<FsmGraph> graphOf(Vocab* vocab, std::initializer_list<TestArc> arcs,
                             std::initializer_list<TestExit> exits) {
    const Ref<FsmGraph> graph(new FsmGraph(vocab, nullptr));
    for (const TestArc& a : arcs) {
        graph->put(static_cast<unsigned>(a.from), a.word ? vocab->getIndex(a.word) : VOCABINDEXNULL,
                   VOCABINDEXNULL, ModelScore::fromRaw(a.cost), static_cast<unsigned>(a.to));
    }
    for (const TestExit& e : exits) {
        graph->setCost(static_cast<unsigned>(e.state), ModelScore::fromRaw(e.cost));
    }
    return graph;
}

/// What a machine accepts: each sequence of words with its lowest cost, as a raw number.
using Language = std::map<std::string, int>;

/// Lists all paths with up to `arcN` arcs. Labels are shown as letters.
inline Language languageOf(const Fsm* fsm, int arcN) {
    Language language;
    const auto follow = [&](auto& self, unsigned long long state, int cost, std::string text,
                            int left) -> void {
        const ModelScore exitCost = fsm->cost(state);
        if (exitCost < WORSTSCORE) {
            const int total = cost + exitCost.raw();
            const auto [at, isNew] = language.emplace(text, total);
            if (!isNew) at->second = std::min(at->second, total);
        }
        if (left == 0) return;
        struct Step {
            unsigned int label;
            int cost;
            unsigned long long next;
        };
        std::vector<Step> steps;
        forEachArc(fsm, state, [&](const FsmArcIterator& arc) {
            steps.push_back({arc.inpLabel, arc.cost.raw(), arc.next});
        });
        for (const Step& step : steps) {
            std::string longer = text;
            if (step.label != VOCABINDEXNULL) longer += static_cast<char>('a' + step.label);
            self(self, step.next, cost + step.cost, longer, left - 1);
        }
    };
    if (fsm->initial() != FSMSTATENULL) follow(follow, fsm->initial(), 0, "", arcN);
    return language;
}

/// Removes sequences with more than n words. Machines with different paths can only be compared up
/// to that length.
inline Language upTo(const Language& language, int n) {
    Language result;
    for (const auto& [text, cost] : language) {
        if (static_cast<int>(text.size()) <= n) result[text] = cost;
    }
    return result;
}

inline Language withoutCosts(Language language) {
    for (auto& [text, cost] : language) cost = 0;
    return language;
}

struct RandomShape {
    int stateN = 6;
    int arcN = 12;
    int labelN = 3;
    bool isAcyclic = false;
    int epsilonPercent = 0;
};

/// Makes a random machine with the states 0 to stateN - 1. Some of them are final; 0 is the initial
/// state.
inline Ref<FsmGraph> randomGraph(std::mt19937& random, Vocab* vocab, const RandomShape& shape) {
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    const Ref<FsmGraph> graph(new FsmGraph(vocab, nullptr));
    graph->setInitial(0);
    for (int i = 0; i < shape.arcN; ++i) {
        int from = below(shape.stateN), to = below(shape.stateN);
        if (shape.isAcyclic) {
            if (from == to) continue;
            if (from > to) std::swap(from, to);
        }
        const unsigned int label = below(100) < shape.epsilonPercent
                                       ? VOCABINDEXNULL
                                       : static_cast<unsigned>(below(shape.labelN));
        graph->put(static_cast<unsigned>(from), label, VOCABINDEXNULL,
                   ModelScore::fromRaw(below(20)), static_cast<unsigned>(to));
    }
    for (int i = 0; i < shape.stateN; ++i) {
        if (below(3) == 0) graph->setCost(static_cast<unsigned>(i), ModelScore::fromRaw(below(9)));
    }
    return graph;
}

}  // namespace QEL
