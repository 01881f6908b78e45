#include <gtest/gtest.h>

#include "decoder/GrammarDecoder.h"
#include "decoder/SearchTask.h"

namespace QEL {
namespace {

constexpr ModelScore kWide = ModelScore::fromRaw(1 << 28);
constexpr ModelScore kFillerPenalty(3);

void openBeams(GrammarDecoder& decoder) {
    decoder.setBeamWidth(kWide);
    decoder.wordBeamWidth = kWide;
    decoder.topN = 1000;
}

Ref<GrammarDecoder> makeDecoder(const SearchTask& task) {
    const Ref<GrammarDecoder> decoder(new GrammarDecoder(
        task.dict.get(), task.world.map.get(), task.lmWeight, task.lmPenalty, kFillerPenalty));
    decoder->buildHmmDict(task.world.map.get());
    for (int w = 0; w < task.fillerN; ++w) decoder->putFillerVocabX(static_cast<unsigned>(w));
    decoder->setFsm(task.fsm.get());
    openBeams(*decoder);
    return decoder;
}

/// The best total that there is.
long long bestTotal(const SearchTask& task, bool anywhere) {
    task.hmms->putAll();
    const auto follow = [&](int state, int entry, const auto& finish) {
        const ModelScore cost = task.dict->getCost(entry);
        task.fsm->forEachArc(state, task.dict->getVocabIndex(entry), [&](const auto& arc) {
            finish(arc.to, weigh(task.lmWeight, cost + arc.cost) + task.lmPenalty);
        });
        if (task.isFiller(entry)) finish(state, weigh(task.lmWeight, cost) + kFillerPenalty);
    };
    return bestTotal(task, follow, [&](int state) {
        return anywhere ? ModelScore(0) : task.fsm->cost(static_cast<unsigned>(state));
    });
}

/// The total of what was recognised up to the last frame, or `WORSTSCORE`.
long long totalOf(const SearchTask& task, const GrammarDecoder& decoder, bool anywhere) {
    const GramDecBacktraceLink* end = decoder.getBestFinalLink(ModelScore(anywhere ? 0 : 1));
    if (!end || end->frame != task.frameN - 1) return WORSTSCORE.raw();
    const ModelScore final = anywhere ? ModelScore(0) : task.fsm->cost(end->state());
    return (decoder.getOverflowToken(end, InstIndexNULL).score + final).raw();
}

/// Whether each word begins behind the one before it, follows an arc and has costs that add up.
void checkHypo(const SearchTask& task, const Hypo& hypo, long long total) {
    ASSERT_TRUE(hypo.endsInLastFrame);
    long long sum = 0;
    int from = 0;
    unsigned long long state = hypo.startState;
    for (int i = 0; i < hypo.items.size(); ++i) {
        const HypoItem& item = hypo.items[i];
        ASSERT_EQ(item.from, from);
        from = item.to + 1;
        sum += item.score.raw() + item.cost.raw();
        const unsigned short left =
            i == 0 ? InstIndexNULL : task.dict->getLastInst(hypo.items[i - 1].word);
        const unsigned short right = i + 1 == hypo.items.size()
                                         ? InstIndexNULL
                                         : task.dict->getFirstInst(hypo.items[i + 1].word);
        const long long acoustic =
            costsOfWord(task, left, item.word, right, item.from)[static_cast<std::size_t>(from)];
        ASSERT_NEAR(item.score.raw(),
                    acoustic + weigh(task.lmWeight, task.dict->getCost(item.word)).raw(), 1);
        long long cost = item.isFiller && item.toState == state ? kFillerPenalty.raw() : LLONG_MAX;
        task.fsm->forEachArc(static_cast<int>(state), task.dict->getVocabIndex(item.word),
                             [&](const auto& arc) {
                                 if (arc.to != static_cast<int>(item.toState)) return;
                                 cost = std::min<long long>(
                                     cost, (weigh(task.lmWeight, arc.cost) + task.lmPenalty).raw());
                             });
        ASSERT_EQ(item.cost.raw(), cost);
        state = item.toState;
    }
    ASSERT_EQ(from, task.frameN);
    ASSERT_EQ(sum, total);
}

TEST(GrammarDecoder, findsTheBestWords) {
    std::mt19937 random(5);
    int foundN = 0;
    for (int round = 0; round < 300; ++round) {
        const SearchTask task(random);
        const Ref<GrammarDecoder> decoder = makeDecoder(task);
        decoder->initiate(0);
        task.decode(*decoder);
        for (bool anywhere : {true, false}) {
            const long long best = bestTotal(task, anywhere);
            ASSERT_EQ(totalOf(task, *decoder, anywhere), best)
                << "round " << round << " anywhere " << anywhere;
            const Ref<Hypo> hypo = decoder->hypo(ModelScore(anywhere ? 0 : 1), -1);
            if (best >= WORSTSCORE.raw()) {
                ASSERT_FALSE(hypo->endsInLastFrame);
                continue;
            }
            ++foundN;
            const long long final =
                anywhere ? 0 : task.fsm->cost(hypo->items[hypo->items.size() - 1].toState).raw();
            checkHypo(task, *hypo, best - final);
            if (HasFatalFailure()) FAIL() << "round " << round;
        }
        if (decoder->getBestScore() < WORSTSCORE) {
            ASSERT_LE(decoder->getAcousticPortionOfBestScore(), decoder->getBestScore());
        }
    }
    EXPECT_GT(foundN, 300);
}

}  // namespace
}  // namespace QEL
