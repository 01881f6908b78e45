/*
 * Checks GrammarDecoder against an independent calculation on small random tasks, and checks the
 * leak report of CustomAllocPtr. Most decoder tests build a SearchTask from a fixed seed, set up a
 * decoder with makeDecoder, call initiate and feed the frames before they ask for results. The
 * expected cost comes from bestTotal, and checkHypo recomputes the costs of a result word by word.
 * Random rounds may have no solution, so several tests count the useful ones and demand a minimum.
 * The last part writes a decoder to bytes, reads it back and compares what both hear.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "decoder/GrammarDecoder.h"
#include "decoder/SearchTask.h"
#include "fsm/FsmGraph.h"
#include "hmm/LabelMap.h"
#include "recognition/TessaronInit.h"

namespace QEL {
namespace {

// Has to be so wide that pruning never removes the best path of a short task. Otherwise the
// decoder could rightly miss the optimum that bestTotal finds.
constexpr ModelScore kWide = ModelScore::fromRaw(1 << 28);
// Goes into the decoder and also into the expected costs in bestTotal and checkHypo, so both sides
// must keep using this one constant.
constexpr ModelScore kFillerPenalty(3);

// All three limits must be open, because any one of them could drop a path that the comparison
// needs.
void openBeams(GrammarDecoder& decoder) {
    decoder.setBeamWidth(kWide);
    decoder.wordBeamWidth = kWide;
    decoder.topN = 1000;
}

Ref<GrammarDecoder> makeDecoder(const SearchTask& task) {
    // The weight and the penalty are passed here, so a test that wants other values has to change
    // the task before it calls makeDecoder.
    const Ref<GrammarDecoder> decoder(new GrammarDecoder(
        task.dict.get(), task.world.map.get(), task.lmWeight, task.lmPenalty, kFillerPenalty));
    decoder->buildHmmDict(task.world.map.get());
    // Fillers are the vocabulary indices below fillerN. With fillerN 2, these are the words 0 and
    // 1.
    for (int w = 0; w < task.fillerN; ++w) decoder->putFillerVocabX(static_cast<unsigned>(w));
    decoder->setFsm(task.fsm.get());
    openBeams(*decoder);
    return decoder;
}

/// Returns the lowest possible total cost.
long long bestTotal(const SearchTask& task, bool anywhere) {
    task.hmms->putAll();
    // Offers each way in which a dictionary entry can leave a state. The dictionary cost and the
    // arc cost are weighed together, and the word penalty is added unweighted.
    const auto follow = [&](int state, int entry, const auto& finish) {
        const ModelScore cost = task.dict->getCost(entry);
        task.fsm->forEachArc(state, task.dict->getVocabIndex(entry), [&](const auto& arc) {
            finish(arc.to, weigh(task.lmWeight, cost + arc.cost) + task.lmPenalty);
        });
        // A filler needs no arc: it stays in its state and pays the filler penalty in place of
        // lmPenalty. If an arc carries the same word, both ways are offered and the cheaper one
        // can win.
        if (task.isFiller(entry)) finish(state, weigh(task.lmWeight, cost) + kFillerPenalty);
    };
    return bestTotal(task, follow, [&](int state) {
        return anywhere ? ModelScore(0) : task.fsm->cost(static_cast<unsigned>(state));
    });
}

/// Returns the total cost of the result up to the last frame, or `WORSTSCORE`.
long long totalOf(const SearchTask& task, const GrammarDecoder& decoder, bool anywhere) {
    // Weight 0 ignores what it costs to end in a state, so the best link may lie in any state.
    // Weight 1 counts that cost in full.
    const GramDecBacktraceLink* end = decoder.getBestFinalLink(ModelScore(anywhere ? 0 : 1));
    // A link that ends before the last frame doesn't cover the whole input and counts as no
    // result, just as bestTotal only knows complete paths.
    if (!end || end->frame != task.frameN - 1) return WORSTSCORE.raw();
    const ModelScore final = anywhere ? ModelScore(0) : task.fsm->cost(end->state());
    // The score of the token doesn't contain the cost of the final state, so it is added here to
    // be comparable with bestTotal. InstIndexNULL stands for having no word to the right.
    return (decoder.getOverflowToken(end, InstIndexNULL).score + final).raw();
}

/// Checks that each word begins behind the one before, follows an arc of the machine, and has the
/// right costs.
void checkHypo(const SearchTask& task, const Hypo& hypo, long long total) {
    // A failed ASSERT only leaves this function, not the test. Callers have to look at
    // HasFatalFailure afterwards.
    ASSERT_TRUE(hypo.endsInLastFrame);
    long long sum = 0;
    int from = 0;
    unsigned long long state = hypo.startState;
    for (int i = 0; i < hypo.items.size(); ++i) {
        const HypoItem& item = hypo.items[i];
        ASSERT_EQ(item.from, from);
        from = item.to + 1;
        sum += item.score.raw() + item.cost.raw();
        // The acoustic cost of a word depends on its neighbours: the last unit of the word before
        // and the first unit of the word behind. At both ends of the hypothesis there is no
        // neighbour, which InstIndexNULL expresses.
        const unsigned short left =
            i == 0 ? InstIndexNULL : task.dict->getLastInst(hypo.items[i - 1].word);
        const unsigned short right = i + 1 == hypo.items.size()
                                         ? InstIndexNULL
                                         : task.dict->getFirstInst(hypo.items[i + 1].word);
        // The costs are indexed by the frame behind the word, and `from` has already moved there.
        // For a word in frames 3 to 7, the search starts at 3 and the entry 8 is read.
        const long long acoustic =
            costsOfWord(task, left, item.word, right, item.from)[static_cast<std::size_t>(from)];
        // The score of an item holds the acoustic cost plus the weighed dictionary cost, and may
        // be off by one raw unit. The arc cost and the penalties are in item.cost, which is
        // compared exactly below.
        ASSERT_NEAR(item.score.raw(),
                    acoustic + weigh(task.lmWeight, task.dict->getCost(item.word)).raw(), 1);
        // Only a filler that keeps its state may do without an arc. For other items LLONG_MAX
        // remains if no arc fits, so the comparison below fails.
        long long cost = item.isFiller && item.toState == state ? kFillerPenalty.raw() : LLONG_MAX;
        task.fsm->forEachArc(static_cast<int>(state), task.dict->getVocabIndex(item.word),
                             [&](const auto& arc) {
                                 if (arc.to != static_cast<int>(item.toState)) return;
                                 // Several arcs may lead to the same state with the same word. The
                                 // decoder has to report the cheapest of them.
                                 cost = std::min<long long>(
                                     cost, (weigh(task.lmWeight, arc.cost) + task.lmPenalty).raw());
                             });
        ASSERT_EQ(item.cost.raw(), cost);
        state = item.toState;
    }
    ASSERT_EQ(from, task.frameN);
    // The items don't include the cost of the final state, so the caller must have subtracted it
    // from the total.
    ASSERT_EQ(sum, total);
}

/// Checks how long the speaker has been silent, as far as the decoder tells it.
void checkFillerEnd(const GrammarDecoder& decoder, const Hypo& hypo, ModelScore weight,
                    long long total) {
    // Reads the last item, so the hypothesis must not be empty. If it ends with a real word, there
    // is no silence to measure.
    if (!hypo.items.back().isFiller) return;
    int frameN = 0;
    // Walks back over the unbroken run of fillers at the end. Fillers in frames 5 to 7 and 8 to 9
    // give 3 + 2 = 5 frames.
    for (int i = hypo.items.size() - 1; i >= 0 && hypo.items[i].isFiller; --i) {
        frameN += hypo.items[i].to - hypo.items[i].from + 1;
    }
    ModelScore finalCost(0);
    // The score covers the whole path including the final state at the given weight, not only the
    // fillers. That is why the caller passes the total with the final cost still in it.
    EXPECT_EQ(decoder.bestBacktraceScore(weight, GrammarDecoder::FILLER_ONLY, finalCost).raw(),
              total);
    EXPECT_EQ(decoder.bestBacktraceFrameN(weight, GrammarDecoder::FILLER_ONLY), frameN);
}

TEST(GrammarDecoder, findsTheBestWords) {
    std::mt19937 random(5);
    int foundN = 0;
    for (int round = 0; round < 300; ++round) {
        const SearchTask task(random);
        const Ref<GrammarDecoder> decoder = makeDecoder(task);
        decoder->initiate(0);
        task.decode(*decoder);
        // Both questions go to the same decoder after one search, so asking with one weight must
        // not spoil the answer for the other.
        for (bool anywhere : {true, false}) {
            const long long best = bestTotal(task, anywhere);
            ASSERT_EQ(totalOf(task, *decoder, anywhere), best)
                << "round " << round << " anywhere " << anywhere;
            const Ref<Hypo> hypo = decoder->hypo(ModelScore(anywhere ? 0 : 1), -1);
            // No complete path exists, so there are no costs to compare. The decoder must then
            // admit that its result doesn't reach the last frame.
            if (best >= WORSTSCORE.raw()) {
                ASSERT_FALSE(hypo->endsInLastFrame);
                continue;
            }
            ++foundN;
            // Takes the final cost out again, because checkHypo sums up only the items.
            const long long final =
                anywhere ? 0 : task.fsm->cost(hypo->items[hypo->items.size() - 1].toState).raw();
            checkHypo(task, *hypo, best - final);
            if (HasFatalFailure()) FAIL() << "round " << round;
            checkFillerEnd(*decoder, *hypo, ModelScore(anywhere ? 0 : 1), best);
        }
        if (decoder->getBestScore() < WORSTSCORE) {
            ASSERT_LE(decoder->getAcousticPortionOfBestScore(), decoder->getBestScore());
        }
    }
    // There are 600 checks, two in each of 300 rounds. More than half must have had a solution, or
    // the test would say little.
    EXPECT_GT(foundN, 300);
}

TEST(GrammarDecoder, alignsStatesAndMakesLattices) {
    std::mt19937 random(22);
    int foundN = 0;
    for (int round = 0; round < 100; ++round) {
        const SearchTask task(random);
        const Ref<GrammarDecoder> decoder = makeDecoder(task);
        decoder->initiate(0);
        const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 0));
        task.decode(*decoder, cache.get());
        const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
        // Takes the cache that the decoding has filled, so the states are aligned with the same
        // scores.
        const Ref<LabelMap> labels = decoder->getLabel(cache.get(), ModelScore(0), -1);
        const Ref<Label> label = labels->find("foo")->getLabel();
        const Ref<Lattice> lattice = decoder->lattice(ModelScore(0), ModelScore(20), 0, -1);
        // Without words, the label still spans all frames but has no segments, and the lattice is
        // null rather than empty.
        if (hypo->items.empty()) {
            EXPECT_EQ(label->getFrameN(), task.frameN);
            EXPECT_EQ(label->getSize(), 0);
            EXPECT_FALSE(lattice);
            continue;
        }
        ++foundN;
        EXPECT_EQ(label->getFrameN(), hypo->items.back().to + 1);
        checkStates(task, *hypo, *label,
                    [&](int entry) { return weigh(task.lmWeight, task.dict->getCost(entry)); });
        if (HasFatalFailure()) FAIL() << round;
        long long total = 0;
        for (const HypoItem& item : hypo->items) total += item.score.raw() + item.cost.raw();
        // Pruning the lattice with a beam of 20 must keep the best path at its exact cost.
        ASSERT_EQ(bestThrough(*lattice), total) << round;
        // Starts at 1, because nodes at frame 0 begin the lattice and have nothing before them.
        for (int frame = 1; frame < lattice->getFrameN(); ++frame) {
            const Ref<LatticeNodeIterator> node = lattice->nodesAt(frame);
            for (; !node->isNull(); node->next()) {
                ASSERT_GT(node->getNode().fanIn, 0) << "Nothing leads to a node, " << round;
            }
        }
        // A lattice whose nodes don't differ by the state must have a complete path, too.
        ASSERT_LT(bestThrough(*decoder->lattice(ModelScore(0), ModelScore(20), 2, -1)),
                  WORSTSCORE.raw());
    }
    EXPECT_GT(foundN, 50);
}

TEST(GrammarDecoder, makesAnEmptyLatticeWhereNoSentenceEnds) {
    std::mt19937 random(24);
    int foundN = 0;
    for (int round = 0; round < 20; ++round) {
        SearchTask task(random);
        // With the weight of the machine, ending a sentence costs too much. Without it, it doesn't.
        task.lmWeight = ModelScore(2);
        // Half of the limit is still an allowed cost. Only the weight of 2 brings it up to about
        // the limit.
        for (ModelScore& cost : task.fsm->finals) cost = ModelScore::fromRaw(WORSTSCORE.raw() / 2);
        const Ref<GrammarDecoder> decoder = makeDecoder(task);
        decoder->initiate(0);
        task.decode(*decoder);
        const Ref<Lattice> lattice = decoder->lattice(ModelScore(1), ModelScore(20), 0, -1);
        // A null lattice is a different outcome from the one tested here, which is a lattice
        // object with no frames.
        if (!lattice) continue;
        ++foundN;
        EXPECT_EQ(lattice->getFrameN(), 0);
    }
    EXPECT_GT(foundN, 0);
}

TEST(GrammarDecoder, followsTheMachineAndTheDictionary) {
    std::mt19937 random(23);
    int foundN = 0;
    for (int round = 0; round < 200; ++round) {
        const SearchTask task(random);
        const Ref<GrammarDecoder> decoder = makeDecoder(task);
        // Runs the same decoder again from the start. After each change below, initiate has to
        // pick up the new arcs, entries and costs instead of using anything derived from the old
        // ones.
        const auto check = [&] {
            decoder->initiate(0);
            task.decode(*decoder);
            const long long best = bestTotal(task, true);
            if (best < WORSTSCORE.raw()) ++foundN;
            ASSERT_EQ(totalOf(task, *decoder, true), best) << round;
        };
        check();
        // The same machine, but with other arcs.
        for (TableFsm::Arc& arc : task.fsm->all) {
            // Mirrors the targets: 0 becomes 3 and 1 becomes 2, so targets from 0 to 3 stay in
            // that range.
            arc.to = 3 - arc.to;
            arc.cost = ModelScore::fromRaw(static_cast<int>(random() % 2000));
        }
        check();
        // Add a new word.
        const unsigned int word = task.vocab->put("new");
        task.dict->append(word, {static_cast<unsigned short>(random() % 8), 3}, ModelScore(0));
        // A free arc from state 0 back to itself, so the new word can be used right away and
        // repeatedly.
        task.fsm->all.push_back({0, 0, word, ModelScore(0)});
        check();
        // Allow words that were forbidden.
        for (int d = 0; d < task.dict->getSize(); ++d) {
            // WORSTSCORE marks an entry as forbidden. Lowering the cost makes the decoder consider
            // entries that it could leave out before.
            if (task.dict->getCost(d) >= WORSTSCORE) task.dict->setCost(d, ModelScore(1));
        }
        check();
        // Set another machine. The old one must stay until nobody asks for its results any more.
        const unsigned long long state = decoder->getBestFinalLink(ModelScore(0))->state();
        // The new machine has no arcs, and its only state can't end a sentence. The Ref is a
        // temporary, so the decoder itself has to keep the machine alive after this statement.
        decoder->setFsm(Ref<Fsm>(new TableFsm(task.vocab.get(), {}, {WORSTSCORE})).get());
        // The search was made with the old machine, so its final cost must still be the one
        // reported, until initiate starts a new search.
        EXPECT_EQ(decoder->hypo(ModelScore(0), -1)->finalCost,
                  weigh(task.lmWeight, task.fsm->cost(state)));
        decoder->initiate(0);
        task.decode(*decoder);
        // Without arcs no ordinary word can be heard. Fillers need no arc and may still appear, so
        // only tasks without them must give an empty result.
        if (task.fillerN == 0) {
            EXPECT_TRUE(decoder->hypo(ModelScore(0), -1)->items.empty());
        }
    }
    // Four checks in each of 200 rounds make 800, of which more than 300 must have had a solution.
    EXPECT_GT(foundN, 300);
}

// Such a cache doesn't call `registerModels`.
TEST(GrammarDecoder, prunesWithoutBeingAskedForModels) {
    std::mt19937 random(24);
    int narrowedN = 0;
    for (int round = 0; round < 50; ++round) {
        const SearchTask task(random);
        // Sums the active nodes over all frames as a measure of how much was pruned. The frames
        // are fed by hand to control whether the decoder is asked for its models.
        const auto countActive = [&](bool asks, ModelScore beam) {
            const Ref<GrammarDecoder> decoder = makeDecoder(task);
            // Replaces the wide beam from makeDecoder. The word beam and topN stay open, so only
            // this beam differs between the runs.
            decoder->setBeamWidth(beam);
            decoder->initiate(0);
            const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 1));
            const Ref<FeatureFrame> frame(new FeatureFrame(1));
            int activeN = 0;
            for (int t = 0; t < task.frameN; ++t) {
                cache->add(t, frame.get());
                // Registers the models in the decoder's stead, so that their scores exist even if
                // it is never asked. This must come before computeScores.
                cache->registerAll(false);
                if (asks) decoder->registerModels(cache.get());
                cache->computeScores(t);
                decoder->processRegisteredModels(cache.get());
                activeN += decoder->getActiveNodeN();
            }
            return activeN;
        };
        const int activeN = countActive(false, ModelScore(10));
        ASSERT_EQ(activeN, countActive(true, ModelScore(10)));
        // Equal counts would also result if nothing were ever pruned. So the narrow beam must have
        // had an effect in more than 20 of the 50 rounds.
        if (activeN < countActive(false, kWide)) ++narrowedN;
    }
    EXPECT_GT(narrowedN, 20);
}

/// Whether there is a filler. With fillers, the search never dies.
bool canGoOn(const SearchTask& task) {
    for (int d = 0; d < task.dict->getSize(); ++d) {
        // A filler can follow in every state because it needs no arc, but not if its own cost
        // forbids it.
        if (task.isFiller(d) && task.dict->getCost(d) < WORSTSCORE) return true;
    }
    return false;
}

// Scores become higher than the highest possible one, and a small heap can't hold all word ends.
TEST(GrammarDecoder, hearsLongUtterances) {
    std::mt19937 random(25);
    // Counts only the tasks that are used. The body sees taskN from 1 to 4, so the tasks 2 and 4
    // are the dear ones.
    for (int taskN = 0; taskN < 4;) {
        SearchTask task(random);
        if (!canGoOn(task)) continue;
        ++taskN;
        task.frameN = 5000;
        // With a huge bonus for words, scores fall as far as they rise otherwise.
        const bool isDear = taskN % 2 == 0;
        task.floor = ModelScore(isDear ? 1000 : -2000);
        // Returns the words and the acoustic portion of the score, so that runs with different
        // heaps and different questions in between can be compared.
        const auto hear = [&](int heapSize, bool asksOften) {
            const Ref<GrammarDecoder> decoder = makeDecoder(task);
            // With 0, the decoder keeps its default size. The size can be set only once and has to
            // be set before initiate.
            if (heapSize > 0) decoder->setPrivateHeapSize(heapSize);
            decoder->initiate(0);
            const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 1));
            int t = 0;
            decodeFrames(*decoder, cache.get(), task.frameN, [&] {
                if (!asksOften) return;
                // The remainders mix the questions: call 4 asks only for the acoustic portion,
                // call 3 only for the hypothesis, call 5 for both with weight 0, and call 6 for
                // nothing.
                if (++t % 3 > 0) decoder->getAcousticPortionOfBestScore();
                if (t % 2 > 0) decoder->hypo(ModelScore(t % 5 > 0), -1);
                if (t % 50 == 0) expectSummary(*decoder);
            });
            // The score must stop at the end of its range instead of wrapping around. At the upper
            // end it stays at the worst value that still counts as alive.
            EXPECT_EQ(decoder->getBestScore().raw(),
                      isDear ? ScoreBase::kWorstAlive.raw() : INT_MIN);
            const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
            EXPECT_TRUE(hypo->endsInLastFrame);
            int from = 0;
            for (const HypoItem& item : hypo->items) {
                // Compares the start with the expected frame and moves on in one step. After a
                // word in frames 0 to 4, the next one must begin at 5.
                EXPECT_EQ(std::exchange(from, item.to + 1), item.from);
                // A word only has the costs of its own frames.
                EXPECT_LT(item.score.raw(), (item.to - item.from + 1) * 1030LL * 256);
            }
            const int acoustic = decoder->getAcousticPortionOfBestScore().raw();
            return std::pair(std::string(hypo->toString().utf8()), acoustic);
        };
        // Neither clean-ups nor asking for results may change the result.
        EXPECT_EQ(hear(0, false), hear(200000000, true));
        // The small heap is compared only with itself, since losing word ends may lead to another
        // result than the large heap gives.
        EXPECT_EQ(hear(200000, false), hear(200000, true));
    }
}

TEST(GrammarDecoder, hearsTheWildcard) {
    std::mt19937 random(28);
    const SearchTask task(random);
    const unsigned int word = task.vocab->put("%wildcard");
    const int entry = task.dict->append(word, {5}, ModelScore(0));
    // Replaces all arcs by a single one for the wildcard, so no other word can be heard except a
    // filler.
    task.fsm->all = {{0, 1, word, ModelScore(0)}};
    const Ref<GrammarDecoder> decoder = makeDecoder(task);
    EXPECT_EQ(decoder->getWildcardDictIndex(), entry);
    decoder->initiate(0);
    const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(task.world.map.get(), 1));
    // The cost of the wildcard depends on those of the other models.
    decodeFrames(*decoder, cache.get(), 5, [&] { cache->registerAll(true); });
    const Ref<Hypo> hypo = decoder->hypo(ModelScore(0), -1);
    // One item has to cover all five frames, 0 to 4, with no filler before or behind it.
    ASSERT_EQ(hypo->items.size(), 1);
    EXPECT_EQ(hypo->items[0].word, entry);
    EXPECT_EQ(hypo->items[0].to, 4);
}

TEST(GrammarDecoder, refusesWhatItCannotDo) {
    std::mt19937 random(29);
    const SearchTask task(random);
    EXPECT_EQ(messageOf([&] {
                  GrammarDecoder(task.dict.get(), task.world.map.get(), ModelScore(0),
                                 ModelScore(0), ModelScore(0));
              }),
              "GrammarDecoder:: Fsm weight must be positive.");
    const Ref<GrammarDecoder> decoder = makeDecoder(task);
    const unsigned int silent = task.vocab->put("silent");
    // The word is in the vocabulary but has no dictionary entry, so it can't serve as a filler.
    // The message is just the word.
    EXPECT_EQ(messageOf([&] { decoder->putFillerVocabX(silent); }), "silent");
    ModelScore finalCost(0);
    EXPECT_EQ(messageOf([&] {
                  decoder->bestBacktraceScore(ModelScore(0), GrammarDecoder::ALL, finalCost);
              }),
              "GrammarDecoder::bestBacktraceScore only implemented for FILLER_ONLY");
    EXPECT_EQ(messageOf([&] { decoder->bestBacktraceFrameN(ModelScore(0), GrammarDecoder::ALL); }),
              "GrammarDecoder::bestBacktraceFrameN only implemented for FILLER_ONLY");
    decoder->topN = 0;
    EXPECT_EQ(messageOf([&] { decoder->initiate(0); }), "cannot handle topN=0");
    const Ref<GrammarDecoder> empty(new GrammarDecoder(
        task.dict.get(), task.world.map.get(), ModelScore(1), ModelScore(0), ModelScore(0)));
    // This decoder never got a topN, so whoever creates one has to set it before initiate.
    EXPECT_EQ(messageOf([&] { empty->initiate(0); }), "cannot handle topN=0");
    // Needed again for the next check, since otherwise the complaint about topN would come in
    // place of the one about the heap.
    decoder->topN = 1000;
    // The heap has no room for any word.
    decoder->setPrivateHeapSize(7000);
    EXPECT_EQ(messageOf([&] { decoder->initiate(0); }),
              "GrammarDecoder configured with insufficient privateHeapSize");
    // The second call is refused although the decoder never started successfully.
    EXPECT_EQ(messageOf([&] { decoder->setPrivateHeapSize(100000); }),
              "GrammarDecoder::setPrivateHeapSize may be called once, directly after object "
              "construction only");
}

TEST(CustomAllocPtr, reportsLeaks) {
    int element = 0;
    const std::string message = "CustomAllocPtr detected heap leak";
    // The pointer still owns its element when it goes out of scope, so its destructor throws.
    EXPECT_EQ(messageOf([&] { CustomAllocPtr<int> p(&element); }), message);
    // The first exception must not be replaced.
    EXPECT_EQ(messageOf([&] {
                  // Here the destructor runs while "first" is on its way. A second exception
                  // leaving it would end the program, so it must keep quiet.
                  CustomAllocPtr<int> p(&element);
                  QEL_THROW(Exception, "first");
              }),
              "first");
    CustomAllocPtr<int> p(&element);
    // Assigning over an element that is still owned would lose it, so this must throw as well.
    EXPECT_EQ(messageOf([&] { p = CustomAllocPtr<int>(); }), message);
    // The failed assignment has left the element with p. Without giving it up here, the destructor
    // would throw at the end of the test.
    p.release();
}

// --- Stored form

constexpr int kStoredFrameN = 12;

// Depends on nothing but its arguments, so the decoder that was written and the one that was read
// get equal scores. For t = 2 and m = 3, (194 + 3027) % 3000 gives 221.
ModelScore storedCost(int t, int m) { return ModelScore::fromRaw((t * 97 + m * 1009) % 3000); }

// Takes nothing from the stream and creates a modeler that computes storedCost.
Ref<RefObject> readModeler(ObjectInputStream*) {
    return new build::FunctionModeler(HmmWorld::kModelN, storedCost);
}

// The label, the lattice and the acoustic portion are thrown away. They are requested so that a
// decoder that was read goes through this code, too.
std::string hear(GrammarDecoder& decoder) {
    openBeams(decoder);
    decoder.initiate(0);
    const Ref<ScoreCache> cache(new ScoreCacheRegisteredModels(decoder.getHmmSet().get(), 0));
    decodeFrames(decoder, cache.get(), kStoredFrameN, [] {});
    decoder.getLabel(cache.get(), ModelScore(0), -1);
    decoder.lattice(ModelScore(0), ModelScore(20), 2, -1);
    decoder.getAcousticPortionOfBestScore();
    return decoder.hypo(ModelScore(0), -1)->toString().utf8();
}

Ref<GrammarDecoder> readDecoder(const std::string& bytes) {
    const Ref<ObjectInputStream> in = streamOver(bytes);
    Ref<GrammarDecoder> decoder;
    readNonNull(in.get(), decoder);
    return decoder;
}

TEST(GrammarDecoder, isStored) {
    TessaronInit();
    detail::getTypeRegistryForDeserialization().put(String(ModelerFeature::classInfo()->name),
                                                    &readModeler);
    std::mt19937 random(27);
    SearchTask task(random);
    // The seed has to give a task with a usable filler, or the search could die and leave nothing
    // to compare.
    ASSERT_TRUE(canGoOn(task));
    for (int t = 0; t < kStoredFrameN; ++t) {
        for (int m = 0; m < HmmWorld::kModelN; ++m) {
            // Gives the task the costs that readModeler's modeler will compute, so that both
            // decoders hear the same.
            task.costs[static_cast<std::size_t>(t)][static_cast<std::size_t>(m)] = storedCost(t, m);
        }
    }
    const Ref<GrammarDecoder> decoder = makeDecoder(task);
    decoder->setFsm(FsmGraph::copy(task.fsm.get()).get());
    decoder->setPrivateHeapSize(100000);
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(decoder); });
    // Here, the first word is the only filler. The size of the heap comes last.
    const std::string end = streamBytes(1, 0, 100000);
    EXPECT_EQ(bytes.substr(bytes.size() - end.size()), end);
    const std::string heard = hear(*decoder);
    // Two empty results would be equal as well and prove nothing.
    EXPECT_NE(heard, "<Hypo>\n</Hypo>");
    EXPECT_EQ(heard, hear(*readDecoder(bytes)));
    // Old versions have no size of the heap.
    std::string old = bytes.substr(0, bytes.size() - 4);
    const std::string name = GrammarDecoder::classInfo()->name;
    // The two bytes behind the class name hold the version. Version 1 goes with the four missing
    // bytes at the end, which held the size of the heap.
    old.replace(old.find(name) + name.size(), 2, streamBytes(short{1}));
    EXPECT_EQ(heard, hear(*readDecoder(old)));
    // Decodes with each damaged stream that can be read, because some damage may have an effect
    // only during the search.
    forEachDamage(bytes, [](const std::string& damaged) { hear(*readDecoder(damaged)); });
}

}  // namespace
}  // namespace QEL
