#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <map>
#include <tuple>

#include "decoder/DecoderBase.h"
#include "hmm/HmmDict.h"
#include "hmm/HmmWorld.h"
#include "hmm/LabelItemIterator.h"
#include "lattice/LatticeIterator.h"

namespace QEL {

using Units = Array<unsigned short>;

/// A machine that consists of a list of arcs.
class TableFsm : public Fsm {
public:
    struct Arc {
        int from;
        int to;
        unsigned int word;
        ModelScore cost;
    };

    TableFsm(Vocab* vocab, std::vector<Arc> arcs, std::vector<ModelScore> finals)
        : vocab_(vocab), all(std::move(arcs)), finals(std::move(finals)) {
        std::stable_sort(all.begin(), all.end(),
                         [](const Arc& a, const Arc& b) { return a.word < b.word; });
    }

    unsigned long long initial() const override { return 0; }
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        const Ref<FsmArrayArcIterator> it(new FsmArrayArcIterator);
        for (const Arc& arc : all) {
            if (arc.from != static_cast<int>(state)) continue;
            it->arcs.pushBack({arc.word, arc.cost, static_cast<unsigned long long>(arc.to)});
        }
        return it;
    }
    ModelScore cost(unsigned long long state) const override { return finals[state]; }
    Ref<Vocab> getInputVocab() const override { return vocab_; }
    void write(ObjectOutputStream*) const override {}
    template <class F>
    void forEachArc(int state, unsigned int word, F f) const {
        for (const Arc& arc : all) {
            if (arc.from == state && arc.word == word && arc.cost < WORSTSCORE) f(arc);
        }
    }

private:
    Ref<Vocab> vocab_;

public:
    std::vector<Arc> all;
    std::vector<ModelScore> finals;
};

/// Lets a decoder process `frameN` frames. `prepare` is called in each frame before the decoder
/// asks for models.
template <class F>
void decodeFrames(DecoderBase& decoder, ScoreCache* cache, int frameN, F prepare) {
    const Ref<FeatureFrame> frame(new FeatureFrame(1));
    for (int t = 0; t < frameN; ++t) {
        cache->add(t, frame.get());
        prepare();
        decoder.registerModels(cache);
        cache->computeScores(t);
        decoder.processRegisteredModels(cache);
    }
}

/// Checks that the summary fits the hypothesis, since contexts are compared by their summaries.
inline void expectSummary(const DecoderBase& decoder) {
    for (const ModelScore weight : {ModelScore(0), ModelScore(1)}) {
        const HypoSummary found = decoder.summarizeHypo(weight);
        const Ref<Hypo> hypo = decoder.hypo(weight, -1);
        EXPECT_EQ(ModelScore::fromRawSaturated(found.score), hypo->getScore());
        EXPECT_EQ(found.to, hypo->items.empty() ? 0 : hypo->items.back().to);
        EXPECT_EQ(found.wordN, std::ranges::count(hypo->items, false, &HypoItem::isFiller));
    }
}

/// A small task with random words, a random machine and random costs.
struct SearchTask {
    explicit SearchTask(std::mt19937& random)
        : costs(32, std::vector<ModelScore>(HmmWorld::kModelN)),
          world(random, [this](int t, int m) { return costOf(t, m); }),
          vocab(new VocabBase(true)),
          dict(new DictBase(vocab.get(), world.units.get())) {
        const auto draw = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
        for (auto& frame : costs) {
            for (ModelScore& cost : frame) cost = ModelScore::fromRaw(draw(3000));
        }
        const int wordN = 4 + draw(3);
        for (int w = 0; w < wordN; ++w) {
            for (int variant = draw(3) == 0 ? 2 : 1; variant > 0; --variant) {
                Units units;
                for (int n = 1 + draw(3); n > 0; --n) {
                    units.pushBack(static_cast<unsigned short>(draw(8)));
                }
                // Some words are forbidden.
                const ModelScore cost = draw(8) == 0 ? WORSTSCORE : ModelScore::fromRaw(draw(500));
                dict->append(vocab->put(String(std::to_string(w).c_str())), units, cost);
            }
        }
        fillerN = draw(2);
        std::vector<TableFsm::Arc> arcs;
        for (int i = 0; i < 12; ++i) {
            const ModelScore cost = draw(8) == 0 ? WORSTSCORE : ModelScore::fromRaw(draw(2000));
            arcs.push_back({draw(4), draw(4), static_cast<unsigned>(draw(wordN)), cost});
        }
        std::vector<ModelScore> finals;
        for (int i = 0; i < 4; ++i) {
            finals.push_back(draw(2) ? ModelScore::fromRaw(draw(500)) : WORSTSCORE);
        }
        fsm = new TableFsm(vocab.get(), arcs, finals);
        hmms = new HmmDict(world.map.get(), dict.get(), 100);
        lmWeight = ModelScore(std::vector<float>{0.5f, 1, 2, 4}[static_cast<std::size_t>(draw(4))]);
        lmPenalty = ModelScore::fromRaw(draw(500));
        frameN = 4 + draw(12);
    }

    ModelScore costOf(int frame, int model) const {
        return costs[static_cast<std::size_t>(frame) % costs.size()]
                    [static_cast<std::size_t>(model)] +
               floor;
    }
    bool isFiller(int entry) const {
        return dict->getVocabIndex(entry) < static_cast<unsigned>(fillerN);
    }
    /// Lets the decoder process all frames.
    void decode(DecoderBase& decoder, ScoreCache* cache) const {
        decodeFrames(decoder, cache, frameN, [] {});
    }
    void decode(DecoderBase& decoder) const {
        decode(decoder, Ref<ScoreCache>(new ScoreCacheRegisteredModels(world.map.get(), 1)).get());
    }

    std::vector<std::vector<ModelScore>> costs;
    HmmWorld world;
    Ref<Vocab> vocab;
    Ref<DictBase> dict;
    Ref<TableFsm> fsm;
    Ref<HmmDict> hmms;
    int fillerN = 0;
    ModelScore lmWeight;
    ModelScore lmPenalty;
    int frameN = 0;
    ModelScore floor{0};  ///< Added to the cost of each model in each frame.
};

/// Returns what a word costs that begins in the frame `from` and stands between these two sounds.
/// The index is the frame behind the word. Costs of `INT_MAX` and more mean that the word can't end
/// there.
inline std::vector<long long> costsOfWord(const SearchTask& task, unsigned short left, int entry,
                                          unsigned short right, int from) {
    constexpr long long kNever = 1LL << 40;
    Array<int> hmms;
    task.hmms->getHmmArray(left, entry, right, hmms);
    std::vector<int> models;
    for (int h : hmms) {
        const Hmm& hmm = task.world.map->at(h);
        for (int s = 0; s < 2; ++s) models.push_back(hmm.getModels()[s]);
    }
    std::vector<long long> costs(static_cast<std::size_t>(task.frameN) + 1, kNever);
    std::vector<long long> column(models.size() + 1, kNever);
    column[0] = 0;
    for (int t = from; t < task.frameN; ++t) {
        std::vector<long long> after(column.size(), kNever);
        for (std::size_t i = 0; i < models.size(); ++i) {
            // Staying in a state and going on both cost 1.
            const long long passed = column[i] + task.costOf(t, models[i]).raw() + 256;
            after[i] = std::min(after[i], passed);
            after[i + 1] = std::min(after[i + 1], passed);
        }
        column = after;
        costs[static_cast<std::size_t>(t) + 1] = std::exchange(column.back(), kNever);
    }
    return costs;
}

/// Computes the lowest total cost of all word sequences, simply by going through all states of the
/// machine, words and neighbours. `follow(state, entry, finish)` calls `finish(target, cost)` for
/// each way to go on with a word. `finalCost(state)` is the cost of ending there.
template <class Follow, class FinalCost>
long long bestTotal(const SearchTask& task, Follow follow, FinalCost finalCost) {
    // For each frame the words that end there. The key has the machine's state behind the word, its
    // last sound and the first sound of the next word.
    using Place = std::tuple<int, int, int>;
    std::vector<std::map<Place, long long>> ends(static_cast<std::size_t>(task.frameN) + 1);
    const Dict& dict = *task.dict;
    for (int unit = 0; unit < 8; ++unit) ends[0][{0, InstIndexNULL, unit}] = 0;
    for (int t = 0; t < task.frameN; ++t) {
        const auto starts = ends[static_cast<std::size_t>(t)];
        for (int e = 0; e < dict.getSize(); ++e) {
            if (dict.getCost(e) >= WORSTSCORE) continue;
            const Units units = dict.getPron(e);
            for (const auto& [place, total] : starts) {
                const auto [state, left, first] = place;
                if (first != units[0]) continue;
                for (int next = 0; next <= 8; ++next) {
                    const auto right =
                        static_cast<unsigned short>(next == 8 ? InstIndexNULL : next);
                    const std::vector<long long> costs =
                        costsOfWord(task, static_cast<unsigned short>(left), e, right, t);
                    for (std::size_t u = 0; u < costs.size(); ++u) {
                        if (costs[u] >= INT_MAX) continue;
                        const long long exit = total + costs[u];
                        follow(state, e, [&](int target, ModelScore cost) {
                            const Place behind{target, units.back(), right};
                            const long long sum = exit + cost.raw();
                            const auto known = ends[u].try_emplace(behind, sum).first;
                            known->second = std::min(known->second, sum);
                        });
                    }
                }
            }
        }
    }
    long long best = WORSTSCORE.raw();
    for (const auto& [place, total] : ends.back()) {
        const auto [state, last, next] = place;
        if (next != InstIndexNULL) continue;
        const ModelScore cost = finalCost(state);
        if (cost < WORSTSCORE) best = std::min(best, total + cost.raw());
    }
    return best;
}

/// Does the same with the costs of the search through a tree of all words.
inline long long bestTotal(const SearchTask& task, ModelScore fillerLmCost, bool anywhere) {
    const auto follow = [&](int state, int entry, const auto& finish) {
        const ModelScore wordCost =
            weigh(task.lmWeight, weigh(ModelScore(0.5f), task.dict->getCost(entry))) +
            task.lmPenalty;
        if (task.isFiller(entry)) {
            finish(state, weigh(task.lmWeight, fillerLmCost) + wordCost);
            return;
        }
        task.fsm->forEachArc(state, task.dict->getVocabIndex(entry), [&](const auto& arc) {
            finish(arc.to, weigh(task.lmWeight, arc.cost) + wordCost);
        });
    };
    return bestTotal(task, follow, [&](int state) {
        return anywhere ? ModelScore(0)
                        : weigh(task.lmWeight, task.fsm->cost(static_cast<unsigned>(state)));
    });
}

/// Returns the lowest total cost of a path through the lattice.
inline long long bestThrough(const Lattice& lattice) {
    std::map<int, long long> totals;
    long long best = WORSTSCORE.raw();
    const auto follow = [&](const LatticeNodeIterator& n) {
        if (n.getNode().frame == 0) totals[n.getNodeIndex()] = 0;
        const auto total = totals.find(n.getNodeIndex());
        if (total == totals.end()) return;
        if (n.getNode().cost < WORSTSCORE) {
            best = std::min(best, total->second + n.getNode().cost.raw());
        }
        for (const Ref<LatticeArcIterator> a = n.arcs(); !a->isNull(); a->next()) {
            const LatticeArc& arc = a->getArc();
            const long long sum = total->second + arc.score.raw() + arc.cost.raw();
            const auto known = totals.try_emplace(arc.to, sum).first;
            known->second = std::min(known->second, sum);
        }
    };
    for (int frame = 0; frame < lattice.getFrameN(); ++frame) {
        // Each frame has two passes, since punctuation leads from one node of the frame to another.
        for (int pass = 0; pass < 2; ++pass) {
            const Ref<LatticeNodeIterator> node = lattice.nodesAt(frame);
            for (; !node->isNull(); node->next()) follow(*node);
        }
    }
    return best;
}

/// Checks that the models in the label have the scores of the words. `entryCost` is added for each
/// word.
template <class EntryCost>
void checkStates(const SearchTask& task, const Hypo& hypo, const Label& label,
                 EntryCost entryCost) {
    const Ref<LabelItemIterator> at = label.begin();
    at->setLabelItemContexts();
    for (const HypoItem& item : hypo.items) {
        // Each frame costs 1 more than its model.
        ModelScore sum = entryCost(item.word) + ModelScore(item.to - item.from + 1);
        for (int t = item.from; t <= item.to; ++t) {
            at->setFrame(t);
            ASSERT_EQ(at->getWord(), task.dict->getVocabIndex(item.word));
            sum += task.costOf(t, at->getModel());
        }
        ASSERT_NEAR(sum.raw(), item.score.raw(), 1);
    }
}

}  // namespace QEL
