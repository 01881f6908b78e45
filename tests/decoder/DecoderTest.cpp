#include <gtest/gtest.h>

#include <compare>
#include <set>

#include "decoder/Decoder.h"
#include "decoder/ResultContainer.h"
#include "decoder/SearchTask.h"

namespace QEL {
namespace {

Ref<TrellisTree> makeTree(const SearchTask& task, HmmDict* hmms) {
    const Ref<TrellisTree> tree(new TrellisTree(hmms, ModelScore(0.5f), task.lmWeight,
                                                task.lmPenalty, ModelScore(3), ModelScore(1),
                                                nullptr));
    tree->beamWidth = tree->wordBeamWidth = tree->heapBeamWidth = ModelScore::fromRaw(1 << 28);
    return tree;
}

Ref<TrellisTree> makeTree(const SearchTask& task) {
    const Ref<TrellisTree> tree = makeTree(task, task.hmms.get());
    tree->putAll();
    for (int w = 0; w < task.fillerN; ++w) tree->put(static_cast<unsigned>(w), true);
    return tree;
}

/// Makes a decoder that follows all word ends.
Ref<Decoder> makeDecoder(const SearchTask& task, const Ref<TrellisTree>& tree) {
    const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), task.fsm.get()));
    decoder->topN = 0;
    return decoder;
}

/// Returns the total cost of the words. Checks that they follow each other through all frames.
long long totalOf(const Hypo& hypo, int frameN) {
    long long sum = 0;
    int from = 0;
    for (const HypoItem& item : hypo.items) {
        EXPECT_EQ(item.from, from);
        from = item.to + 1;
        sum += item.score.raw() + item.cost.raw();
    }
    EXPECT_EQ(from, frameN);
    return sum;
}

TEST(Decoder, findsTheBestWords) {
    std::mt19937 random(11);
    int foundN = 0;
    for (int round = 0; round < 300; ++round) {
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        if (round % 2) tree->arrange();
        for (bool lookAhead : {false, true}) {
            if (lookAhead) {
                tree->createFirstInstCache(task.fsm.get(), 3);
                tree->fillCaches(task.fsm.get(), 2);
            }
            const Ref<Decoder> decoder = makeDecoder(task, tree);
            decoder->cleanUpN = 1 + static_cast<int>(random() % 3);
            task.decode(*decoder);
            ASSERT_EQ(decoder->getFrameIndex(), task.frameN);
            for (bool anywhere : {true, false}) {
                const ModelScore weight(anywhere ? 0 : 1);
                const long long best = bestTotal(task, tree->fillerLmCost, anywhere);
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
                ASSERT_EQ(totalOf(*hypo, task.frameN) + finalCost.raw(), best);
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

/// Whether there are words that begin with different sounds but have equal HMMs. These share a
/// root, which only keeps the best beginning.
bool sharesStarts(const TrellisTree& tree) {
    std::set<int> seen;
    for (const Array<int>& roots : tree.rootsOfClass) {
        for (int r : roots) {
            if (!seen.insert(r).second) return true;
        }
    }
    return false;
}

struct LatticeWord {
    int from;
    int to;
    int word;
    ModelScore cost;
    ModelScore score;
    int rightClass;

    auto operator<=>(const LatticeWord&) const = default;
};

/// Calls f(from, arc) for all arcs of the lattice.
template <class F>
void forEachArc(const Lattice& lattice, F f) {
    for (int frame = 0; frame < lattice.getFrameN(); ++frame) {
        for (const Ref<LatticeNodeIterator> n = lattice.nodesAt(frame); !n->isNull(); n->next()) {
            for (const Ref<LatticeArcIterator> a = n->arcs(); !a->isNull(); a->next()) {
                f(n->getNodeIndex(), a->getArc());
            }
        }
    }
}

LatticeWord wordOf(const Lattice& lattice, int from, const LatticeArc& arc) {
    const LatticeNode& to = lattice.nodeAt(arc.to);
    return {lattice.nodeAt(from).frame, to.frame, arc.word, arc.cost, arc.score, to.inst};
}

std::vector<LatticeWord> wordsOf(const Lattice& lattice) {
    std::vector<LatticeWord> words;
    forEachArc(lattice, [&](int from, const LatticeArc& arc) {
        words.push_back(wordOf(lattice, from, arc));
    });
    std::sort(words.begin(), words.end());
    return words;
}

/// Whether the word's score is what it costs behind the sound `left` and before some other sound.
bool hasOwnScore(const SearchTask& task, const LatticeWord& word, unsigned short left) {
    for (int right = 0; right <= 8; ++right) {
        const auto next = static_cast<unsigned short>(right == 8 ? InstIndexNULL : right);
        if (task.hmms->multiplexer->rightProjector->entryOf(next) != word.rightClass) continue;
        const auto costs = costsOfWord(task, left, word.word, next, word.from);
        if (costs[static_cast<std::size_t>(word.to)] == word.score.raw()) return true;
    }
    return false;
}

/// Whether the word's score is what it costs between any two sounds.
bool hasOwnScore(const SearchTask& task, const LatticeWord& word) {
    for (unsigned short left = 0; left < 8; ++left) {
        if (hasOwnScore(task, word, left)) return true;
    }
    return hasOwnScore(task, word, InstIndexNULL);
}

/// Checks the score of each word, behind all words that may come before it.
void checkScores(const SearchTask& task, const Lattice& lattice) {
    // The last sounds of the words that end at each node.
    std::map<int, std::set<unsigned short>> unitsBefore;
    forEachArc(lattice, [&](int, const LatticeArc& arc) {
        if (!arc.isAutoPunct) unitsBefore[arc.to].insert(task.dict->getLastInst(arc.word));
    });
    forEachArc(lattice, [&](int from, const LatticeArc& arc) {
        if (arc.isAutoPunct) unitsBefore[arc.to].merge(std::set(unitsBefore[from]));
    });
    forEachArc(lattice, [&](int from, const LatticeArc& arc) {
        if (arc.isAutoPunct) return;
        if (lattice.nodeAt(from).frame == 0) unitsBefore[from] = {InstIndexNULL};
        for (unsigned short left : unitsBefore[from]) {
            EXPECT_TRUE(hasOwnScore(task, wordOf(lattice, from, arc), left));
        }
    });
}

TEST(Decoder, findsTheSameWhoeverAskedBefore) {
    std::mt19937 random(12);
    for (int round = 0; round < 100; ++round) {
        SearchTask task(random);
        task.frameN = 60;
        const Ref<TrellisTree> tree = makeTree(task);
        const auto hear = [&](bool asksOften) {
            const Ref<Decoder> decoder = makeDecoder(task, tree);
            decoder->cleanUpN = 2;
            const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 0));
            const auto states = [&](ModelScore weight, int frameN) {
                const Ref<LabelMap> map = decoder->getLabel(cache.get(), weight, frameN);
                const Ref<LabelIterator> found = map->find("foo");
                return found->isNull() ? String() : found->getLabel()->toString();
            };
            int t = 0;
            decodeFrames(*decoder, cache.get(), task.frameN, [&] {
                if (asksOften && t > 0) decoder->hypo(ModelScore(t % 2), t % 7 == 0 ? t / 2 : -1);
                if (asksOften && t % 5 > 2) states(ModelScore(t % 2), t % 7 == 0 ? t / 2 : -1);
                if (asksOften && t % 3 > 0) decoder->getAcousticPortionOfBestScore();
                if (asksOften && t % 4 > 0) expectSummary(*decoder);
                ++t;
            });
            const ModelScore acoustic = decoder->getAcousticPortionOfBestScore();
            return std::tuple(decoder->hypo(ModelScore(0), -1), acoustic,
                              states(ModelScore(0), -1));
        };
        const auto [asked, askedAcoustic, askedStates] = hear(true);
        const auto [alone, aloneAcoustic, aloneStates] = hear(false);
        ASSERT_EQ(askedStates, aloneStates) << round;
        ASSERT_EQ(askedAcoustic, aloneAcoustic) << round;
        ASSERT_EQ(asked->toString(), alone->toString()) << round;
        ASSERT_EQ(asked->startState, alone->startState);
    }
}

TEST(Decoder, makesLattices) {
    std::mt19937 random(13);
    int wordN = 0;
    for (int round = 0; round < 100; ++round) {
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        if (sharesStarts(*tree)) continue;
        const Ref<Decoder> decoder = makeDecoder(task, tree);
        task.decode(*decoder);
        const ModelScore weight(static_cast<int>(random() % 2));
        ModelScore finalCost(0);
        const ModelScore best = decoder->bestBacktraceScore(weight, Decoder::ALL, finalCost);
        if (best >= WORSTSCORE) continue;
        EXPECT_EQ(bestThrough(*decoder->top1Lattice(weight)), best.raw());
        for (int mode : {0, 1, 2, 3}) {
            const Ref<Lattice> lattice = decoder->lattice(weight, ModelScore(20), mode, -1);
            if (mode == 0) {
                ASSERT_EQ(bestThrough(*lattice), best.raw()) << round;
                checkScores(task, *lattice);
            }
            for (const LatticeWord& word : wordsOf(*lattice)) {
                ASSERT_TRUE(hasOwnScore(task, word)) << "round " << round << " mode " << mode;
                ++wordN;
            }
        }
    }
    EXPECT_GT(wordN, 1000);
}

TEST(Decoder, alignsStates) {
    std::mt19937 random(14);
    int frameN = 0;
    for (int round = 0; round < 100; ++round) {
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        if (sharesStarts(*tree)) continue;
        const Ref<Decoder> decoder = makeDecoder(task, tree);
        const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 0));
        task.decode(*decoder, cache.get());
        const Ref<ResultContainer> results(new ResultContainer(decoder.get(), cache.get()));
        const Ref<Hypo> hypo = results->getHypo(ModelScore(0));
        const Ref<LabelIterator> found = results->getLabel(ModelScore(0));
        if (hypo->items.empty()) {
            EXPECT_TRUE(found->isNull());
            continue;
        }
        checkStates(task, *hypo, *found->getLabel(), [](int) { return ModelScore(0); });
        if (HasFatalFailure()) FAIL() << round;
        frameN += found->getLabel()->getFrameN();
    }
    EXPECT_GT(frameN, 300);
}

// If all models cost more by the same amount, the result must be the same, though the scores are
// lowered again and again.
TEST(Decoder, goesOnWhenScoresAreHigh) {
    std::mt19937 random(15);
    int wordN = 0;
    for (int round = 0; round < 50; ++round) {
        SearchTask task(random);
        task.frameN = 60;
        const Ref<TrellisTree> tree = makeTree(task);
        const auto decode = [&](ModelScore floor) {
            task.floor = floor;
            const Ref<Decoder> decoder = makeDecoder(task, tree);
            decoder->cleanUpN = 10;
            task.decode(*decoder);
            return decoder;
        };
        const Ref<Decoder> low = decode(ModelScore(0));
        const Ref<Hypo> expected = low->hypo(ModelScore(1), -1);
        const int finalizedFrame = low->getLastFinalizedFrame();
        ModelScore finalCost(0);
        const ModelScore distance =
            low->bestBacktraceScore(ModelScore(1), Decoder::ALL, finalCost) - low->getBestScore();
        std::vector<LatticeWord> words =
            wordsOf(*low->lattice(ModelScore(1), ModelScore(10), 0, -1));

        // With a huge bonus for words, scores fall as far as they rise otherwise.
        const ModelScore floor = ModelScore::fromRaw(round % 2 ? 1 << 25 : -(1 << 26));
        const auto raised = [&](ModelScore score, long long frameN) {
            return ScoreBase::limit(score.raw() + frameN * floor.raw());
        };
        const Ref<Decoder> high = decode(floor);
        const ModelScore best = low->getBestScore() < WORSTSCORE
                                    ? raised(low->getBestScore(), task.frameN)
                                    : WORSTSCORE;
        EXPECT_EQ(high->getBestScore(), best);
        EXPECT_EQ(high->getAcousticPortionOfBestScore(), best);
        EXPECT_EQ(high->getLastFinalizedFrame(), finalizedFrame);
        const Ref<Hypo> found = high->hypo(ModelScore(1), -1);
        ASSERT_EQ(found->items.size(), expected->items.size()) << round;
        for (int i = 0; i < found->items.size(); ++i, ++wordN) {
            const HypoItem& a = expected->items[i];
            const HypoItem& b = found->items[i];
            ASSERT_EQ(std::tuple(b.word, b.from, b.to, b.cost),
                      std::tuple(a.word, a.from, a.to, a.cost));
            ASSERT_EQ(b.score, raised(a.score, a.to - a.from + 1));
        }
        if (expected->endsInLastFrame && !expected->items.empty()) {
            EXPECT_EQ(high->bestBacktraceScore(ModelScore(1), Decoder::ALL, finalCost) -
                          high->getBestScore(),
                      distance);
        }
        for (LatticeWord& word : words) word.score = raised(word.score, word.to - word.from);
        std::sort(words.begin(), words.end());
        ASSERT_EQ(wordsOf(*high->lattice(ModelScore(1), ModelScore(10), 0, -1)), words) << round;
    }
    EXPECT_GT(wordN, 100);
}

/// Adds words one after the other, and decodes after each.
void checkGrowingTree(const SearchTask& task) {
    task.hmms->putAll();
    const Ref<DictBase> dict(new DictBase(task.vocab.get(), task.world.units.get()));
    const Ref<HmmDict> hmms(new HmmDict(task.world.map.get(), dict.get(), 100));
    const Ref<TrellisTree> tree = makeTree(task, hmms.get());
    for (int e = 0; e < task.dict->getSize(); ++e) {
        dict->append(task.dict->getVocabIndex(e), task.dict->getPron(e), task.dict->getCost(e));
        if (e % 2) hmms->putAll();  // Otherwise the tree finds the HMMs that it needs.
        tree->putDictX(e, task.isFiller(e));
        const Ref<Decoder> decoder = makeDecoder(task, tree);
        task.decode(*decoder);
        if (e + 1 < task.dict->getSize()) continue;
        ModelScore finalCost(0);
        ASSERT_EQ(decoder->bestBacktraceScore(ModelScore(0), Decoder::ALL, finalCost).raw(),
                  bestTotal(task, tree->fillerLmCost, true));
    }
}

// New words have neighbours that the HMMs of old words don't know yet.
TEST(Decoder, takesNewWordsBetweenUtterances) {
    std::mt19937 random(18);
    for (int round = 0; round < 100; ++round) {
        checkGrowingTree(SearchTask(random));
        if (HasFatalFailure()) FAIL() << round;
    }
    // With these seeds, words that shared an HMM need different ones because of the new neighbours.
    for (unsigned seed : {16170u, 22903u}) {
        std::mt19937 other(seed);
        checkGrowingTree(SearchTask(other));
        if (HasFatalFailure()) FAIL() << seed;
    }
}

/// A machine that fails once, after a number of answers.
struct FailingFsm : TableFsm {
    using TableFsm::TableFsm;
    Ref<FsmArcIterator> arcs(unsigned long long state) const override {
        if (answerN-- == 0) throwException("broken");
        return TableFsm::arcs(state);
    }

    mutable int answerN = INT_MAX;
};

TEST(Decoder, findsTheSameAfterItsMachineFailed) {
    std::mt19937 random(19);
    int failureN = 0;
    for (int round = 0; round < 20; ++round) {
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        const Ref<FailingFsm> fsm(
            new FailingFsm(task.vocab.get(), task.fsm->all, task.fsm->finals));
        const auto decode = [&](int answerN) {
            fsm->answerN = answerN;
            const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), fsm.get()));
            decoder->topN = 0;
            task.decode(*decoder);
            ModelScore finalCost(0);
            return decoder->bestBacktraceScore(ModelScore(0), Decoder::ALL, finalCost).raw();
        };
        for (int i = 0; i < 12; ++i) {
            tree->clearCostCache();
            // From here on, the first sounds of words come from a cache of their own.
            if (i >= 4) tree->createFirstInstCache(fsm.get(), 3);
            try {
                decode(i % 4 + (i >= 8 ? 4 : 0));
            } catch (const Exception&) {
                ++failureN;
            }
            ASSERT_EQ(decode(INT_MAX), bestTotal(task, tree->fillerLmCost, true)) << round;
        }
    }
    EXPECT_GT(failureN, 100);
}

// A quarter of an hour without a pause, with costs like those of 39 features.
TEST(Decoder, hearsLongUtterances) {
    std::mt19937 random(16);
    SearchTask task(random);
    task.frameN = 90000;
    task.floor = ModelScore(70);
    for (TableFsm::Arc& arc : task.fsm->all) arc.cost = min(arc.cost, ModelScore(5));
    for (ModelScore& cost : task.fsm->finals) cost = ModelScore(1);
    const Ref<TrellisTree> tree = makeTree(task);
    tree->beamWidth = tree->wordBeamWidth = ModelScore(60);
    const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), task.fsm.get()));
    decoder->cleanUpN = 200;
    task.decode(*decoder);
    const Ref<Hypo> hypo = decoder->hypo(ModelScore(1), -1);
    EXPECT_TRUE(hypo->endsInLastFrame);
    totalOf(*hypo, task.frameN);
    for (const HypoItem& item : hypo->items) {
        const int frameN = item.to - item.from + 1;
        ASSERT_GE(item.score, ModelScore(70 * frameN));
        ASSERT_LT(item.score, ModelScore(90 * frameN));
    }
    EXPECT_GT(hypo->items.size(), 1000);
    EXPECT_EQ(decoder->getBestScore(), ScoreBase::kWorstAlive);
}

TEST(Decoder, findsWordsWithNarrowBeams) {
    std::mt19937 random(17);
    const auto draw = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
    int foundN = 0;
    for (int round = 0; round < 300; ++round) {
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        tree->beamWidth = ModelScore(draw(40));
        tree->wordBeamWidth = ModelScore(draw(40));
        if (draw(2)) tree->leafBeamWidth = ModelScore(draw(40));
        tree->heapBeamWidth = ModelScore(draw(20));
        tree->heapN = static_cast<unsigned short>(1 + draw(3));
        if (draw(2)) tree->globalTopN = draw(8);
        tree->prunesAhead = draw(2) != 0;
        tree->cacheSize = 1 + draw(3);
        const Ref<Decoder> decoder(new Decoder(tree.get(), task.fsm.get(), task.fsm.get()));
        decoder->topN = draw(4);
        decoder->cleanUpN = 1 + draw(3);
        task.decode(*decoder);
        const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
        const int heardN = hypo->items.empty() ? 0 : hypo->items.back().to + 1;
        ASSERT_EQ(hypo->endsInLastFrame, heardN == decoder->getFrameIndex());
        if (!hypo->endsInLastFrame) continue;
        ++foundN;
        ASSERT_GE(totalOf(*hypo, task.frameN), bestTotal(task, tree->fillerLmCost, true));
        decoder->lattice(ModelScore(0), ModelScore(20), draw(4), -1);
        decoder->getAcousticPortionOfBestScore();
        decoder->getLastFinalizedFrame();
    }
    EXPECT_GT(foundN, 100);
}

TEST(Decoder, changesNoFinalizedWords) {
    std::mt19937 random(19);
    const auto draw = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
    int finalizedN = 0;
    for (int round = 0; round < 300; ++round) {
        SearchTask task(random);
        task.frameN = 60;
        const Ref<TrellisTree> tree = makeTree(task);
        tree->beamWidth = ModelScore(5 + draw(40));
        tree->wordBeamWidth = ModelScore(5 + draw(40));
        const Ref<Decoder> decoder = makeDecoder(task, tree);
        decoder->cleanUpN = 1 + draw(9);
        using Word = std::tuple<int, int, int>;
        std::vector<Word> finalized;
        decodeFrames(*decoder, Ref(new ScoreCacheRegisteredModels(task.world.map.get(), 1)).get(),
                     task.frameN, [&] {
                         const int last = decoder->getLastFinalizedFrame();
                         const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
                         std::vector<Word> words;
                         for (const HypoItem& item : hypo->items) {
                             words.emplace_back(item.word, item.from, item.to);
                         }
                         ASSERT_GE(words.size(), finalized.size()) << round;
                         ASSERT_TRUE(std::equal(finalized.begin(), finalized.end(), words.begin()))
                             << round;
                         std::erase_if(words, [&](const Word& w) { return std::get<2>(w) > last; });
                         finalized = words;
                     });
        finalizedN += static_cast<int>(finalized.size());
    }
    EXPECT_GT(finalizedN, 300);
}

// With these seeds, the best path begins a word behind an expensive word end. There it replaces a
// path that is worse still.
TEST(Decoder, goesOnFromDearWordEnds) {
    for (unsigned seed : {263u, 355u, 1184u, 1343u}) {
        std::mt19937 random(seed);
        const SearchTask task(random);
        const Ref<TrellisTree> tree = makeTree(task);
        tree->heapBeamWidth = ModelScore(1);
        const Ref<Decoder> decoder = makeDecoder(task, tree);
        task.decode(*decoder);
        ModelScore finalCost(0);
        EXPECT_EQ(decoder->bestBacktraceScore(ModelScore(0), Decoder::ALL, finalCost).raw(),
                  bestTotal(task, tree->fillerLmCost, true))
            << seed;
    }
}

TEST(Decoder, putsPunctuationBehindWords) {
    std::mt19937 random(103);
    int punctN = 0;
    int latticeN = 0;
    for (int round = 0; round < 200; ++round) {
        const SearchTask task(random);
        // Leave only one arc for each word in each state.
        std::set<std::pair<int, unsigned>> known;
        std::erase_if(task.fsm->all, [&](const TableFsm::Arc& arc) {
            return !known.emplace(arc.from, arc.word).second;
        });
        const Ref<TrellisTree> tree = makeTree(task);
        const Ref<Decoder> decoder = makeDecoder(task, tree);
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
        // Skip tasks with fillers: lattices also have punctuation behind fillers, if it leads on
        // from the same state.
        if (task.fillerN > 0 || sharesStarts(*tree)) continue;
        ++latticeN;
        const Ref<Lattice> lattice = decoder->lattice(ModelScore(0), ModelScore(20), 0, -1);
        ASSERT_EQ(bestThrough(*lattice), best.raw());
        checkScores(task, *lattice);
    }
    EXPECT_GT(punctN, 20);
    EXPECT_GT(latticeN, 20);
}

}  // namespace
}  // namespace QEL
