#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "decoder/Decoder.h"
#include "hmm/HmmWorld.h"

namespace QEL {
namespace {

using Units = Array<unsigned short>;

/// A machine from a list of arcs.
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

private:
    Ref<Vocab> vocab_;

public:
    std::vector<Arc> all;
    std::vector<ModelScore> finals;
};

struct Task {
    explicit Task(std::mt19937& random)
        : costs(32, std::vector<ModelScore>(HmmWorld::kModelN)),
          world(random,
                [this](int t, int m) {
                    return costs[static_cast<std::size_t>(t)][static_cast<std::size_t>(m)];
                }),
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
                // Some are removed.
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

    bool isFiller(int entry) const {
        return dict->getVocabIndex(entry) < static_cast<unsigned>(fillerN);
    }
    Ref<TrellisTree> makeTree() const {
        const Ref<TrellisTree> tree(new TrellisTree(hmms.get(), ModelScore(0.5f), lmWeight,
                                                    lmPenalty, ModelScore(3), ModelScore(1),
                                                    nullptr));
        tree->putAll();
        for (int w = 0; w < fillerN; ++w) tree->put(static_cast<unsigned>(w), true);
        tree->beamWidth = tree->wordBeamWidth = tree->heapBeamWidth = ModelScore::fromRaw(1 << 28);
        return tree;
    }
    void decode(Decoder& decoder) const {
        const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(world.map.get(), 0));
        const Ref<FeatureFrame> frame(new FeatureFrame(1));
        for (int t = 0; t < frameN; ++t) {
            cache->add(t, frame.get());
            decoder.registerModels(cache.get());
            cache->computeScores(t);
            decoder.processRegisteredModels(cache.get());
        }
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
};

/// The best total over all sequences of words: a plain dynamic programme over states of the
/// machine, words and their neighbours.
long long bestTotal(const Task& task, const TrellisTree& tree, bool anywhere) {
    constexpr long long kNever = 1LL << 40;
    // Words that end at a frame: by state behind them, their last unit and the next one's first.
    using Place = std::tuple<int, int, int>;
    std::vector<std::map<Place, long long>> ends(static_cast<std::size_t>(task.frameN) + 1);
    const Dict& dict = *task.dict;
    for (int unit = 0; unit < 8; ++unit) ends[0][{0, InstIndexNULL, unit}] = 0;
    for (int t = 0; t < task.frameN; ++t) {
        const auto starts = ends[static_cast<std::size_t>(t)];
        for (int e = 0; e < dict.getSize(); ++e) {
            if (dict.getCost(e) >= WORSTSCORE) continue;
            const Units units = dict.getPron(e);
            const ModelScore wordCost =
                weigh(task.lmWeight, weigh(ModelScore(0.5f), dict.getCost(e))) + task.lmPenalty;
            for (const auto& [place, total] : starts) {
                const auto [state, left, first] = place;
                if (first != units[0]) continue;
                // The sounds of this word between both neighbours, from here to every later frame.
                for (int next = 0; next <= 8; ++next) {
                    const auto right =
                        static_cast<unsigned short>(next == 8 ? InstIndexNULL : next);
                    Array<int> hmms;
                    task.hmms->getHmmArray(static_cast<unsigned short>(left), e, right, hmms);
                    std::vector<int> models;
                    for (int h : hmms) {
                        const Hmm& hmm = task.world.map->at(h);
                        for (int s = 0; s < 2; ++s) models.push_back(hmm.getModels()[s]);
                    }
                    std::vector<long long> column(models.size() + 1, kNever);
                    column[0] = total;
                    for (int u = t; u < task.frameN; ++u) {
                        std::vector<long long> after(column.size(), kNever);
                        for (std::size_t i = 0; i < models.size(); ++i) {
                            if (column[i] >= kNever) continue;
                            const long long passed = column[i] +
                                                     task.costs[static_cast<std::size_t>(u)]
                                                               [static_cast<std::size_t>(models[i])]
                                                                   .raw() +
                                                     256;
                            after[i] = std::min(after[i], passed);
                            after[i + 1] = std::min(after[i + 1], passed);
                        }
                        column = after;
                        const long long exit = std::exchange(column.back(), kNever);
                        if (exit >= kNever) continue;
                        const auto finish = [&](int target, ModelScore lm) {
                            const Place behind{target, units.back(), right};
                            auto& ended = ends[static_cast<std::size_t>(u) + 1];
                            const long long sum =
                                exit + weigh(task.lmWeight, lm).raw() + wordCost.raw();
                            const auto known = ended.try_emplace(behind, sum).first;
                            known->second = std::min(known->second, sum);
                        };
                        if (task.isFiller(e)) {
                            finish(state, tree.fillerLmCost);
                            continue;
                        }
                        for (const TableFsm::Arc& arc : task.fsm->all) {
                            if (arc.from == state && arc.word == dict.getVocabIndex(e) &&
                                arc.cost < WORSTSCORE) {
                                finish(arc.to, arc.cost);
                            }
                        }
                    }
                }
            }
        }
    }
    long long best = WORSTSCORE.raw();
    for (const auto& [place, total] : ends.back()) {
        const auto [state, last, next] = place;
        if (next != InstIndexNULL) continue;
        const ModelScore final = task.fsm->cost(static_cast<unsigned>(state));
        if (anywhere) {
            best = std::min(best, total);
        } else if (final < WORSTSCORE) {
            best = std::min(best, total + weigh(task.lmWeight, final).raw());
        }
    }
    return best;
}

TEST(Decoder, findsTheBestWords) {
    std::mt19937 random(11);
    int foundN = 0;
    for (int round = 0; round < 300; ++round) {
        const Task task(random);
        const Ref<TrellisTree> tree = task.makeTree();
        for (bool lookAhead : {false, true}) {
            if (lookAhead) {
                tree->createFirstInstCache(task.fsm.get(), 3);
                tree->fillCaches(task.fsm.get(), 2);
            }
            const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), task.fsm.get()));
            decoder->topN = 0;
            decoder->cleanUpN = 1 + static_cast<int>(random() % 3);
            task.decode(*decoder);
            ASSERT_EQ(decoder->getFrameIndex(), task.frameN);
            for (bool anywhere : {true, false}) {
                const ModelScore weight(anywhere ? 0 : 1);
                const long long best = bestTotal(task, *tree, anywhere);
                ModelScore finalCost(0);
                ASSERT_EQ(decoder->bestBacktraceScore(weight, Decoder::ALL, finalCost).raw(), best)
                    << "round " << round << " look-ahead " << lookAhead << " anywhere " << anywhere;
                const Ref<Hypo> hypo = decoder->hypo(weight, -1);
                if (best >= WORSTSCORE.raw()) {
                    ASSERT_FALSE(hypo->endsInLastFrame);
                    continue;
                }
                ++foundN;
                ASSERT_TRUE(hypo->endsInLastFrame);
                long long sum = finalCost.raw();
                int from = 0;
                for (const HypoItem& item : hypo->items) {
                    ASSERT_EQ(item.from, from);
                    from = item.to + 1;
                    sum += item.score.raw() + item.cost.raw();
                }
                ASSERT_EQ(from, task.frameN);
                ASSERT_EQ(sum, best);
                if (!anywhere) {
                    ASSERT_EQ(hypo->finalCost, finalCost);
                }
            }
            ASSERT_LT(decoder->getLastFinalizedFrame(), task.frameN);
            if (decoder->getBestScore() < WORSTSCORE) {
                ASSERT_LE(decoder->getAcousticPortionOfBestScore(), decoder->getBestScore());
            }
        }
    }
    EXPECT_GT(foundN, 300);
}

TEST(Decoder, putsPunctuationBehindWords) {
    std::mt19937 random(12);
    int punctN = 0;
    for (int round = 0; round < 200; ++round) {
        const Task task(random);
        // In every state a word leads to one other.
        std::set<std::pair<int, unsigned>> known;
        std::erase_if(task.fsm->all, [&](const TableFsm::Arc& arc) {
            return !known.emplace(arc.from, arc.word).second;
        });
        const Ref<TrellisTree> tree = task.makeTree();
        const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), task.fsm.get()));
        decoder->topN = 0;
        decoder->autoPunctCost = ModelScore::fromRaw(-700);
        decoder->autoPunctBeamWidth = ModelScore(0);
        decoder->setAutoPunctTokens({task.vocab->getWord(task.vocab->getSize() - 1)});
        task.decode(*decoder);
        ModelScore finalCost(0);
        const ModelScore best = decoder->bestBacktraceScore(ModelScore(0), Decoder::ALL, finalCost);
        if (best >= WORSTSCORE) continue;
        const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
        ModelScore sum(0);
        unsigned long long state = hypo->startState;
        int lastFrame = -1;
        for (const HypoItem& item : hypo->items) {
            sum += item.score + item.cost;
            ASSERT_EQ(item.from, item.isAutoPunct ? lastFrame : lastFrame + 1);
            lastFrame = item.to;
            if (item.isFiller) {
                ASSERT_EQ(item.toState, state);
                continue;
            }
            const Ref<FsmArcIterator> arc = task.fsm->arcs(state);
            ASSERT_TRUE(arc->seekLabel(task.dict->getVocabIndex(item.word)));
            ASSERT_EQ(item.toState, arc->next);
            state = item.toState;
            if (!item.isAutoPunct) continue;
            ++punctN;
            ASSERT_EQ(item.cost, weigh(task.lmWeight, arc->cost) + decoder->autoPunctCost);
        }
        ASSERT_EQ(sum, best);
    }
    EXPECT_GT(punctN, 20);
}

}  // namespace
}  // namespace QEL
