/*
 * Runs WordEndPaths beside a plain search over random last sounds and expects the same scores and
 * tokens from both after each frame. Each round draws HMMs, enters the word in both searches, and
 * then for eight frames marks the models needed, scores those, moves both sets of tokens and
 * compares them path by path. Models must be marked before the scores are computed, and the scores
 * computed before either search moves.
 */
#include <gtest/gtest.h>

#include <random>

#include "decoder/WordEndPaths.h"
#include "training/RecognizerBuilder.h"

namespace QEL {
namespace {

constexpr int kModelN = 6;
constexpr int kPathN = 9;

/// Searches through the last sound of a word with a row of tokens for each path, for comparison.
struct SeparatePaths {
    // Moves the tokens of each row on by one frame, in place, so it may run only once per frame.
    // Scores are costs, and the lowest wins. The unknown slot is kept apart and counts only if no
    // other path has a score.
    WordEndPaths::Scores evaluate(const ScoreCache& cache) {
        WordEndPaths::Scores scores, unknown;
        for (int p = 0; p < item.getValues().size(); ++p) {
            TrellisToken* row = rows[static_cast<std::size_t>(p)].data();
            if (!row->isReachable()) continue;
            const Hmm& hmm = hmms->at(item.getValues()[p]);
            // One more than the states, for the exit: with 3 states, n is 4 and row[3] holds the
            // token that leaves the sound.
            const int n = hmm.getStateN() + 1;
            const ModelScore best = hmm.getTopo()->evaluate(hmm.getModels(), row, n, cache);
            WordEndPaths::Scores& to = p == item.getUnknownSlot() ? unknown : scores;
            to.best = min(to.best, best);
            to.exit = min(to.exit, row[n - 1].score);
        }
        return scores.best == WORSTSCORE ? unknown : scores;
    }

    HmmMultiplexerItem item;
    Ref<HmmSet> hmms;
    std::vector<std::vector<TrellisToken>> rows;
};

TEST(WordEndPaths, searchAsSeparateOnesDo) {
    std::mt19937 random(5);
    // The standard fixes the numbers of mt19937 but not the results of distributions, so taking
    // the remainder draws the same rounds on every platform.
    const auto draw = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    std::vector<ModelScore> costs;
    const Ref<build::FunctionModeler> modeler(new build::FunctionModeler(
        kModelN, [&](int, int model) { return costs[static_cast<std::size_t>(model)]; }));
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        // Runs over 1 to 4 states while round % 3 chooses how the word is entered, so 12 rounds
        // cover each pairing.
        const int stateN = 1 + round % 4;
        const Ref<TopoMap> topos(new TopoMap(static_cast<AbstractInstMap*>(nullptr)));
        Array<unsigned short> states;
        states.resize_(stateN, 0);
        Ref<Topo> kinds[] = {
            new TopoFwd("a", states, ModelScore(0.5f), ModelScore(1)),
            new TopoFwd("b", states, ModelScore(1), ModelScore(0.5f)),
            new TopoSkip("c", states, ModelScore(0.5f), ModelScore(1), ModelScore(2))};
        SeparatePaths separate;
        separate.hmms = new HmmSet(topos.get(), modeler.get());
        const int firstKind = draw(3), kindN = 1 + (draw(4) == 0);
        Array<int> perClass;
        for (int p = 0; p < kPathN; ++p) {
            Array<int> models;
            // Earlier states choose between 2 models and the last among 6, so many paths begin
            // alike and part at the end.
            for (int s = 0; s < stateN; ++s) models.pushBack(draw(s == stateN - 1 ? kModelN : 2));
            const Ref<Topo>& topo = kinds[(firstKind + draw(kindN)) % 3];
            perClass.pushBack(separate.hmms->put(topo.get(), models));
        }
        separate.item = HmmMultiplexerItem(perClass, HmmMultiplexerItem::KIND_LAST);
        const int pathN = separate.item.getValues().size();
        const WordEndPaths paths(separate.item, *separate.hmms);
        ASSERT_EQ(paths.getPathN(), pathN);

        Array<bool> marks;
        for (int p = 0; p < pathN; ++p) marks.pushBack(round % 3 == 0 || draw(2) == 0);
        const TrellisToken entered{ModelScore(draw(9)), 7};
        separate.rows.assign(static_cast<std::size_t>(pathN),
                             std::vector<TrellisToken>(static_cast<std::size_t>(stateN) + 1));
        for (int p = 0; p < pathN; ++p) {
            if (marks[p]) separate.rows[static_cast<std::size_t>(p)][0] = entered;
        }
        Array<TrellisToken> tokens(static_cast<unsigned>(paths.getTokenN()));
        // Depending on round % 3, the word enters all paths, or marked paths with the open states
        // narrowed to what enter returns, or marked paths with all states still open. The results
        // must not depend on the narrowing.
        WordEndPaths::OpenStates open = WordEndPaths::kAllOpen;
        if (round % 3 == 0) {
            paths.enter(tokens.data(), entered);
        } else {
            const WordEndPaths::OpenStates marked = paths.enter(tokens.data(), entered, marks);
            if (round % 3 == 1) open = marked;
        }
        bool isForward = true;  // Whether paths go through every state.
        for (int hmm : separate.item.getValues()) {
            isForward &= static_cast<bool>(dynamicCast<TopoFwd>(separate.hmms->at(hmm).getTopo()));
        }
        BitSet expectedSoon(kModelN + 1);

        WordEndPaths::Scratch scratch;
        // No line here assigns it again, so it can become true only through evaluate. From then on
        // the models are marked without looking at the tokens.
        bool areAllReached = false;
        for (int t = 0; t < 8; ++t) {
            SCOPED_TRACE(t);
            costs.clear();
            for (int m = 0; m < kModelN; ++m) costs.push_back(ModelScore::fromRaw(draw(1000)));
            ScoreCacheRegisteredModels cache(separate.hmms.get(), 1);
            cache.add(t, Ref<FeatureFrame>(new FeatureFrame(1)).get());
            BitSet marked(kModelN + 1);
            if (areAllReached) {
                paths.markOpenModels(marked, open);
            } else {
                paths.markModels(marked, tokens.data(), WordEndPaths::Wanted::Reached, open);
            }
            // A token in state s takes the cost of models[s] in this frame. The exit has no model
            // and is left out.
            BitSet wanted(kModelN + 1);
            for (int p = 0; p < pathN; ++p) {
                const int* models = separate.hmms->at(separate.item.getValues()[p]).getModels();
                for (int s = 0; s < stateN; ++s) {
                    const TrellisToken& token =
                        separate.rows[static_cast<std::size_t>(p)][static_cast<std::size_t>(s)];
                    if (token.isReachable()) wanted.set(models[s]);
                }
            }
            EXPECT_EQ(marked, wanted);
            if (isForward && t > 0) {
                // What is needed now must have been foretold from the tokens of the last frame.
                // Topologies with skips are exempt, and frame 0 has no forecast. andNot takes
                // models out of the set, so it is filled again for the scores below.
                marked.andNot(expectedSoon);
                EXPECT_EQ(marked, BitSet(kModelN + 1)) << "was to be expected";
                marked = wanted;
            }
            expectedSoon.clearAll();
            paths.markModels(expectedSoon, tokens.data(), WordEndPaths::Wanted::Soon, open);
            cache.registerModels(marked);
            cache.computeScores(t);

            const WordEndPaths::Scores expected = separate.evaluate(cache);
            const WordEndPaths::Scores found =
                paths.evaluate(cache, tokens.data(), areAllReached, scratch, open);
            ASSERT_EQ(found.best, expected.best);
            ASSERT_EQ(found.exit, expected.exit);
            for (int p = 0; p < pathN; ++p) {
                std::vector<TrellisToken> row(static_cast<std::size_t>(stateN) + 1);
                paths.copyPath(tokens.data(), p, row.data());
                for (std::size_t s = 0; s < row.size(); ++s) {
                    const TrellisToken& token = separate.rows[static_cast<std::size_t>(p)][s];
                    ASSERT_EQ(row[s].isReachable(), token.isReachable()) << p << ' ' << s;
                    if (!token.isReachable()) continue;
                    ASSERT_EQ(row[s].score, token.score) << p << ' ' << s;
                    ASSERT_EQ(row[s].word, token.word) << p << ' ' << s;
                }
            }
            // The word begins again, later and sometimes with a better score.
            const TrellisToken again{found.best + ModelScore(draw(3) - 1),
                                     static_cast<std::uint32_t>(10 + t)};
            paths.improve(tokens.data(), again, t % 2 == 0);
            for (std::vector<TrellisToken>& row : separate.rows) {
                // Only entered paths take the new beginning, and on a tie the older token stays.
                if (row[0].isReachable() && again.score < row[0].score) row[0] = again;
            }
        }
    }
}

}  // namespace
}  // namespace QEL
