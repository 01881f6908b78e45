/*
 * Holds the n-gram state machines against the language model they are built from, so that a path
 * through a machine must cost what the model gives for the same words. A template helper walks a
 * machine and a plain word history side by side, and the fixture supplies the model for both.
 * Other tests fix how start states and exit words are chosen and stored, and how the model itself
 * handles a new vocabulary and word queries.
 */
#include <gtest/gtest.h>

#include <array>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lm/Fsm4gram.h"
#include "lm/LmWordQuery.h"

namespace QEL {
namespace {

class FsmNgramTest : public testing::Test {
protected:
    FsmNgramTest() {
        LmNgram8Linear::registerClassForDeserialization();
        VocabBase::registerClassForDeserialization();
    }

    /// Goes through some words and compares the costs of arcs and ends with those of the model.
    template <class Machine>
    void expectModelCosts(const Machine& fsm) {
        SCOPED_TRACE(Machine::classInfo()->name);
        // The number of history words: a trigram has order 3 and so n = 2, while a unigram has n =
        // 0 and an empty history.
        const int n = fsm.getOrderN() - 1;
        // The comparison holds only if the initial state stands for a history filled with word 0.
        Words history(static_cast<std::size_t>(n), 0);
        unsigned long long state = fsm.initial();
        // The model takes the n history words with the predicted word behind them, at words[n].
        const auto cost = [&](unsigned int word) {
            Words words = history;
            words.push_back(word);
            return LanguageModel::toCost(lm->score(words.data(), n));
        };
        for (unsigned int next : {3u, 4u, 1u, 7u, 7u}) {
            // Both passes must see the same state, so the state moves on only at the end of the
            // compiled one.
            for (bool isCompiled : {false, true}) {
                const Ref<FsmArcIterator> arcs = fsm.arcs(state);
                EXPECT_FALSE(arcs->valid);
                if (isCompiled) arcs->compile();
                unsigned int word = 0;
                // Labels are expected to run from 0 without gaps, so the counter doubles as the
                // label. After the loop it equals the number of arcs and is the first label
                // without one, which seekLabel must refuse and minCost must rate as WORSTSCORE.
                for (bool more = arcs->begin(); more; more = arcs->nextArc(false), ++word) {
                    EXPECT_EQ(arcs->inpLabel, word);
                    EXPECT_EQ(arcs->cost, cost(word));
                }
                EXPECT_EQ(word, static_cast<unsigned int>(arcs->size()));
                EXPECT_FALSE(arcs->seekLabel(word));
                Array<ModelScore> costs;
                // The labels are deliberately unsorted, as the costs have to come back in the
                // order of the request.
                arcs->minCost(Array<unsigned int>{5, 2, word}, costs);
                EXPECT_EQ(costs, (Array<ModelScore>{cost(5), cost(2), WORSTSCORE}));
                ASSERT_TRUE(arcs->seekLabel(next));
                // A copy is moved, so that arcs stays on the arc of `next`, whose target is read
                // below.
                EXPECT_FALSE(arcs->copy()->nextArc(true));
                if (isCompiled) state = arcs->next;
            }
            // Append first, then erase: with n = 0 the history is empty, and erasing from an empty
            // vector is undefined. For a trigram, {0, 0} becomes {0, 3} after word 3.
            history.push_back(next);
            history.erase(history.begin());
            // Word 1 is the default exit symbol, so ending costs as much as predicting it.
            EXPECT_EQ(fsm.cost(state), cost(1));
        }
    }

    // Googletest creates a fixture object for each test, so words that one test adds to this
    // vocabulary don't reach the next.
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(2).table(4, 9));
};

TEST_F(FsmNgramTest, costsWhatTheModelSays) {
    expectModelCosts(FsmUnigram(lm.get()));
    expectModelCosts(FsmBigram(lm.get()));
    expectModelCosts(FsmTrigram(lm.get()));
    expectModelCosts(Fsm4gram(lm.get()));
    // Iterators stay valid when words are added.
    const Ref<FsmTrigram> fsm(new FsmTrigram(lm.get()));
    const Ref<FsmArcIterator> arcs = fsm->arcs(fsm->initial());
    // Taken before the word is added. It must keep its nine costs, while the older iterator finds
    // the new word and a line fetched later has a cost for it.
    const Ref<ScoreLine> line = arcs->getAllScores(nullptr);
    const unsigned int joined = lm->vocab->put("joined");
    ASSERT_TRUE(arcs->seekLabel(joined));
    EXPECT_EQ(arcs->cost, arcs->getAllScores(nullptr)->costs[joined]);
    EXPECT_EQ(line->costs.size(), 9);
}

TEST_F(FsmNgramTest, startsAndEndsAsToldTo) {
    const Ref<FsmTrigram> three(new FsmTrigram(lm.get()));
    const Ref<Fsm4gram> four(new Fsm4gram(lm.get()));
    // Short contexts are filled up with <s> in front, and long ones keep their end: w5 w6 w7 w8
    // leaves w6 w7 w8. The trigram machine uses just the last two of the three history words.
    const struct {
        Array<String> context;
        std::array<const char*, 3> history;
    } cases[] = {
        {{}, {"<s>", "<s>", "<s>"}},
        {{"w3"}, {"<s>", "<s>", "w3"}},
        {{"w3", "", "w4"}, {"w3", "<s>", "w4"}},
        {{"w5", "w6", "w7", "w8"}, {"w6", "w7", "w8"}},
    };
    for (const auto& c : cases) {
        three->setInitialState(c.context);
        four->setInitialState(c.context);
        EXPECT_EQ(three->initial(), three->getState(c.history[1], c.history[2]));
        std::array<unsigned int, 3> words;
        for (int i = 0; i < 3; ++i) words[i] = lm->vocab->getIndex(c.history[i]);
        EXPECT_EQ(four->initial(), FourGramState(words[0], words[1], words[2]).id());
    }
    // Relies on the last case of the loop, which left the machine in the state after w7 and w8.
    EXPECT_EQ(three->toString(three->initial()), "(w7::w8)");
    three->resetInitialState();
    EXPECT_EQ(three->initial(), three->defaultInitial());

    three->setExitSymbol(String());
    EXPECT_EQ(three->cost(three->initial()).raw(), 0);
    three->resetExitSymbol();
    EXPECT_EQ(three->getExitSymbol(), 1u);
    EXPECT_EQ(messageOf([&] { three->setExitSymbol("strange"); }),
              "Undefined exit symbol 'strange'");
    // The state has all 64 bits set, which the message prints as the signed number -1.
    EXPECT_EQ(messageOf([&] { FsmBigram(lm.get()).arcs(~0ULL); }),
              "FsmBigram::arcs Illegal state index -1");

    // The words must survive packing into an id and unpacking. 262144 is 2^18 and needs 19 bits,
    // and VOCABINDEXNULL is 4294967295, which fills 32 bits.
    const FourGramState wide(1, VOCABINDEXNULL, 262144);
    EXPECT_EQ(FourGramState(wide.id()).words, wide.words);
}

TEST_F(FsmNgramTest, isStoredWithItsExitWord) {
    const Ref<FsmTrigram> fsm(new FsmTrigram(lm.get()));
    fsm->setDefaultExitSymbol(String("w3"));
    const std::string bytes = written([&](ObjectOutputStream* out) { fsm->write(out); });
    const Ref<RefObject> object =
        FsmTrigram::readAndConstruct(streamOver(bytes).get(), nullptr, nullptr);
    const auto* copy = dynamicCast<FsmTrigram>(object);
    EXPECT_EQ(copy->getExitSymbol(), 3u);
    // Writing the copy again also covers stored values that getExitSymbol doesn't show.
    EXPECT_EQ(written([&](ObjectOutputStream* out) { copy->write(out); }), bytes);
    for (int version : {0, 2}) {
        EXPECT_THROW(
            FsmTrigram::readAndConstruct(streamOver(streamBytes(version)).get(), nullptr, nullptr),
            IOException);
    }
}

// A bigram or trigram machine needs <s> for its first state. A unigram machine has no history, so
// it can be built on an empty vocabulary, and ending it costs nothing. Messages are compared
// exactly, and that of FsmBigram has two spaces before "missing".
TEST_F(FsmNgramTest, needsAStart) {
    const Ref<Vocab> empty = VocabBase::construct(true);
    const Ref<LmNgram8Linear> none(new LmNgram8Linear(empty.get()));
    EXPECT_EQ(messageOf([&] { FsmTrigram(none.get()); }), "FsmTrigram: Vocab items <s> missing.");
    EXPECT_EQ(messageOf([&] { FsmBigram(none.get()); }), "FsmBigram: Vocab items <s>  missing.");
    EXPECT_EQ(FsmUnigram(none.get()).cost(0).raw(), 0);
}

TEST(LanguageModel, keepsItsWordsInANewVocabulary) {
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(RandomNgrams(2).table(2, 5));
    const Ref<Vocab> more = lm->vocab->copy();
    more->put("more");
    lm->replaceVocab(more.get());
    EXPECT_EQ(lm->vocab, more);
    // Indices of known words must stay the same. A copy with one word appended keeps them, an
    // empty vocabulary doesn't, and a refused one leaves the current one in place.
    EXPECT_EQ(messageOf([&] { lm->replaceVocab(VocabBase::construct(true).get()); }),
              "New vocab must preserve vocab indices for all words defined in the language model.");
    EXPECT_EQ(lm->vocab, more);
}

/// A model in which each word has the score -2. The longest N-gram decides.
class FlatModel : public LmNgram32 {
public:
    using LmNgram32::LmNgram32;
    // The first word of a query has no history and reports order 1, later ones report 2. This is
    // why getHitStat(1) is 1 below.
    float scoreStat(const unsigned int*, int n, int& order) override {
        order = std::min(n + 1, 2);
        return -2;
    }
};

TEST(LanguageModel, answersQueries) {
    const Ref<Vocab> vocab = VocabBase::construct(true);
    for (const char* word : {"a", "<UNK>"}) vocab->put(word);
    const Ref<FlatModel> lm(new FlatModel(vocab.get()));
    // Each scored word adds -2: four words make -8, leaving out the unknown one makes -6, and
    // leaving out a second one makes -4.
    const struct {
        int unkHandling;
        float score;
        int skipped;
    } cases[] = {{0, -8, 0}, {1, -6, 1}, {2, -4, 2}};
    for (const auto& c : cases) {
        const Ref<LmWordQuery> query(new LmWordQuery);
        EXPECT_EQ(lm->perplexity(query.get()), 1.0);
        for (const char* word : {"a", "a", "strange", "a"}) query->appendWord(word);
        query->unkHandling = c.unkHandling;
        EXPECT_EQ(lm->query(query.get()), c.score);
        EXPECT_EQ(query->unkN, 1);
        EXPECT_EQ(query->skippedN, c.skipped);
        EXPECT_EQ(query->getHitStat(1), 1);
        query->resetStatistics();
        // Perplexity is 10 to the negated mean score: 10^(8/4), 10^(6/3) and 10^(4/2) are all 100,
        // so skipped words don't count in the mean.
        EXPECT_DOUBLE_EQ(lm->perplexity(query.get()), 100);
        EXPECT_EQ(messageOf([&] { query->getWord(4); }), "No position 4 in word sequence.");
    }
}

}  // namespace
}  // namespace QEL
