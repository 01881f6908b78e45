/*
 * Checks LmInterpol, which mixes the scores of a main model and a second model; lambda is the
 * share of the main model. The two models give the same word different numbers, so the tests
 * translate words by their spelling before asking the second model. Expected values are worked out
 * in double precision by mixed(), while the class works with rounded tables and weights, so most
 * mixtures are compared within a tolerance. Where one model has the whole share, scores must be
 * equal exactly. Further tests cover replacing the second model, adapting the weight, and the
 * stored and text forms.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lm/LmInterpol.h"
#include "lm/LmWordQuery.h"

namespace QEL {
namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

class LmInterpolTest : public testing::Test {
protected:
    LmInterpolTest() {
        // This model has the words w3 to w9 of the main model, with other numbers.
        build::NgramTable table = random_.table(3, 12);
        // Reversing the words from number 3 on changes their numbers but not the first three:
        // "w11" is now 3, "w9" is 5 and "w3" is 11. A mixture that passed on the numbers of the
        // main model would get wrong scores.
        std::reverse(table.words.begin() + 3, table.words.end());
        user_ = build::makeLanguageModel(table);
    }

    // Takes numbers of the main model; the last word is scored and the others are its history.
    // With lambda 0.5, p1 = -1 and p2 = -2, logInt gives -1.5, and the other form gives log10(0.05
    // + 0.005), about -1.26.
    float mixed(const Words& words, float lambda, bool logInt) const {
        const int n = static_cast<int>(words.size()) - 1;
        Words userWords;
        for (unsigned int word : words) {
            const unsigned int index = user_->vocab->getIndex(main_->vocab->getWord(word));
            userWords.push_back(index == VOCABINDEXNULL ? 2 : index);
        }
        const double p1 = main_->score(words.data(), n);
        // If the second model has only "<UNK>" for the scored word, it adds nothing, and the main
        // model keeps just its share. This holds with logInt too.
        if (userWords.back() == 2) return static_cast<float>(p1 + std::log10(lambda));
        const double p2 = user_->score(userWords.data(), n);
        return static_cast<float>(
            logInt ? lambda * p1 + (1 - lambda) * p2
                   : std::log10(lambda * std::pow(10, p1) + (1 - lambda) * std::pow(10, p2)));
    }

    // Members are set up in the order of their declaration, so random_ must stand before main_,
    // which draws from it. The constructor body draws the second table afterwards.
    RandomNgrams random_{7};
    const Ref<LmNgram8Linear> main_ = build::makeLanguageModel(random_.table(3, 10));
    Ref<LmNgram8Linear> user_;
};

TEST_F(LmInterpolTest, mixesProbabilities) {
    for (bool logInt : {false, true}) {
        const Ref<LmInterpol> lm(new LmInterpol(main_.get(), user_.get(), 0.7f, logInt));
        // A weight of its own for "w5" applies to the word that follows "w5", not to "w5" itself,
        // as the choice of lambda from the end of the history below shows.
        lm->wordLambdas[5] = 0.2f;
        for (int round = 0; round < 50; ++round) {
            // The history has none to three words, so it can be empty and can be longer than the
            // two words that a model of order 3 looks at.
            Words words(static_cast<std::size_t>(random_.pick(4)));
            for (unsigned int& word : words) word = static_cast<unsigned int>(random_.pick(10));
            const float lambda = !words.empty() && words.back() == 5 ? 0.2f : 0.7f;
            Array<ModelScore> line;
            lm->negScoreLine(toArray(words), line);
            ASSERT_EQ(line.size(), 10);
            for (unsigned int word = 0; word < 10; ++word) {
                words.push_back(word);
                const float expected = mixed(words, lambda, logInt);
                // A table of logarithms is exact to 0.01, a weight of 8 bits to 0.005.
                EXPECT_NEAR(lm->score(words.data(), static_cast<int>(words.size()) - 1), expected,
                            0.013);
                // With logInt, an error in the weight is multiplied by the difference between the
                // two scores, so rounding the weight costs more there than in the other form.
                EXPECT_NEAR(line[word].toFloat(), -expected, logInt ? 0.045 : 0.02);
                words.pop_back();
            }
        }
        EXPECT_EQ(lm->perplexity(Ref<LmWordQuery>(new LmWordQuery).get()), 1.0);

        // A model without an owner can get its second model later.
        LmInterpol unowned(main_.get(), nullptr, 0.7f, logInt);
        unowned.setLm2(user_.get());
        const unsigned int words[] = {3, 4};
        EXPECT_EQ(unowned.score(words, 1), lm->score(words, 1));
    }
}

TEST_F(LmInterpolTest, leavesAModelWithoutShareOut) {
    const unsigned int words[] = {3, 4, 5};
    // The same three words have the numbers 11, 10 and 9 in the second model.
    const unsigned int userWords[] = {user_->vocab->getIndex("w3"), user_->vocab->getIndex("w4"),
                                      user_->vocab->getIndex("w5")};
    const Ref<LmInterpol> lm(new LmInterpol(main_.get(), user_.get(), 1.0f, false));
    Array<ModelScore> line;
    lm->negScoreLine({3, 4}, line);
    EXPECT_EQ(lm->score(words, 2), main_->score(words, 2));
    // With lambda 1 the result must be the cost of the main model to the last bit, without passing
    // through a table of logarithms.
    EXPECT_EQ(line[5], LanguageModel::toCost(main_->score(words, 2)));

    lm->setDefaultLambda(0.0f);
    lm->negScoreLine({3, 4}, line);
    EXPECT_EQ(lm->score(words, 2), user_->score(userWords, 2));
    EXPECT_EQ(line[5], LanguageModel::toCost(user_->score(userWords, 2)));
    // The second model has the whole share but gives nothing to "<UNK>", and the main model has a
    // share of zero. The cost is then the highest one, 6400 / 256 = 25, and not infinite.
    EXPECT_EQ(line[2].raw(), 6400);

    // Without a second model, only the main model counts.
    lm->setLm2(nullptr);
    lm->negScoreLine({3, 4}, line);
    EXPECT_EQ(lm->score(words, 2), main_->score(words, 2));
    EXPECT_EQ(line[5], LanguageModel::toCost(main_->score(words, 2)));
}

TEST_F(LmInterpolTest, refusesASecondModelAndStaysAsItWas) {
    const Ref<LmInterpol> lm(new LmInterpol(main_.get(), user_.get(), 0.5f, false));
    // "around" holds lm as its second model, so putting it into lm would close a circle in which
    // each score call leads to the next without end.
    const Ref<LmInterpol> around(new LmInterpol(main_.get(), lm.get(), 0.5f, false));
    const unsigned int words[] = {3, 4};
    const float score = lm->score(words, 1);
    EXPECT_EQ(messageOf([&] { lm->setLm2(around.get()); }),
              "LmInterpol: a model can't be its own second model");

    const Ref<Vocab> few = VocabBase::construct(true);
    few->put("w3");
    const Ref<LmNgram8Linear> poor(new LmNgram8Linear(few.get()));
    EXPECT_EQ(messageOf([&] { lm->setLm2(poor.get()); }),
              "Word '<s>' and <UNK> undefined in LM 2.");
    // Both calls above have thrown, and neither may have replaced the second model or changed a
    // score.
    EXPECT_EQ(lm->lm2, user_);
    EXPECT_EQ(lm->score(words, 1), score);

    Array<Ref<LanguageModel>> found;
    // With true, the search stops at a model that matches; with false, it goes on inside it and
    // also finds lm.
    around->findLmObjects(LmInterpol::classInfo(), found, true);
    EXPECT_EQ(found, (Array<Ref<LanguageModel>>{around}));
    found.resize(0);
    around->findLmObjects(LmInterpol::classInfo(), found, false);
    EXPECT_EQ(found, (Array<Ref<LanguageModel>>{around, lm}));
}

// The new weight is the mean share that the main model had in the probability of each word, with
// the old weight counted as some extra words.
TEST_F(LmInterpolTest, movesItsWeightToWhatWasSaid) {
    const Ref<LmInterpol> lm(new LmInterpol(main_.get(), user_.get(), 0.5f, false));
    const Array<unsigned int> words{0, 0, 3, 4, 5};
    float shares = 0;
    for (int i = 2; i < 5; ++i) {
        // Holds the words from the beginning up to and including word i, because mixed() scores
        // the last one. The call to score() below does the same with a history of i words.
        const Words start(words.begin(), words.begin() + i + 1);
        const double both = std::pow(10, mixed(start, 0.5f, false));
        shares += static_cast<float>(0.5 * std::pow(10, main_->score(words.data(), i)) / both);
    }
    // Three words were said, and the old weight 0.5 counts as four more, which makes seven. Shares
    // of 0.8 each would give (2.4 + 2) / 7, about 0.63.
    EXPECT_NEAR(lm->adaptLambda(words, 2, 5, 4), (shares + 0.5 * 4) / 7, 1e-5);

    const float lambda = lm->lambda;
    // An empty range leaves only the old weight, so the mean is that weight again. With a count of
    // 0 there would be nothing to divide by, and a range that ends before it starts has no words;
    // the weight stays in both cases.
    EXPECT_NEAR(lm->adaptLambda(words, 5, 5, 3), lambda, 1e-6);
    EXPECT_EQ(lm->adaptLambda(words, 5, 5, 0), lm->lambda);
    EXPECT_EQ(lm->adaptLambda(words, 5, 2, 10), lm->lambda);

    // Nothing can be learnt from a word that is impossible in both models.
    lm->setDefaultLambda(1.0f);
    main_->unigrams.unigramCosts[3] = ModelScore(50);
    const Ref<LmInterpol> single(new LmInterpol(main_.get(), user_.get(), 1.0f, false));
    // The share would be a quotient of two vanishing numbers, so the weight must stay at 1 and not
    // turn into something that is no number.
    EXPECT_EQ(single->adaptLambda(Array<unsigned int>{3}, 0, 1, 1), 1.0f);
    single->setDefaultLambda(kNan);
    EXPECT_EQ(single->lambda, 1.0f);
}

TEST_F(LmInterpolTest, takesWordsThatNobodyKnows) {
    const Ref<Vocab> words = VocabBase::construct(true);
    for (const char* word : {"<s>", "</s>", "a"}) words->put(word);
    const Ref<LmNgram8Linear> first(new LmNgram8Linear(words.get()));
    const Ref<LmNgram8Linear> second(new LmNgram8Linear(words->copy().get()));
    const Ref<LmInterpol> lm(new LmInterpol(first.get(), second.get(), 0.5f, false));
    // The word joins the vocabulary of the first model only after the mixture was made. It gets
    // the number 3, and the line must grow to four entries.
    const unsigned int joined = words->put("joined");
    Array<ModelScore> line;
    lm->negScoreLine({joined}, line);
    // The 77 comes from the weight: -log10(0.5) * 256 is about 77.06.
    ASSERT_EQ(line.size(), 4);
    // Both models have the lowest score for the word, and its weight is a half.
    EXPECT_EQ(line[joined].raw(), 6400 + 77);
    EXPECT_EQ(lm->score(&joined, 0), -25.0f - 77 / 256.0f);
    // These numbers belong to no word of the vocabulary.
    const unsigned int foreign[] = {VOCABINDEXNULL, 999999, 2};
    // The two odd numbers are only history here; the scored word 2 is "a", since this vocabulary
    // has no "<UNK>". The two calls after this one have no expected value and just have to return.
    EXPECT_EQ(lm->score(foreign, 2), -25.0f - 77 / 256.0f);
    lm->score(foreign, 1);
    lm->negScoreLine({VOCABINDEXNULL, 999999}, line);
}

TEST_F(LmInterpolTest, storesItsWeights) {
    // The form with false contains the two models and their vocabularies as objects, and reading
    // them needs the classes to be registered first.
    LmInterpol::registerClassForDeserialization();
    LmNgram8Linear::registerClassForDeserialization();
    VocabBase::registerClassForDeserialization();
    const Ref<LmInterpol> lm(new LmInterpol(main_.get(), user_.get(), 0.25f, true));
    lm->wordLambdas[4] = 0.5f;
    const Array<Ref<LanguageModel>> models{main_, user_};
    const auto read = [&](const std::string& bytes, const Array<Ref<LanguageModel>>& subModels) {
        return LmInterpol::readAndConstruct(streamOver(bytes).get(), main_->vocab.get(), subModels);
    };

    // After the version come lambda, logInt, the number of word weights and the weights
    // themselves. Words are stored by spelling, not by number.
    const std::string own = streamBytes(3, 0.25f, true, 1, String("w4"), 0.5f);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { lm->write(out, true); }), own);
    EXPECT_EQ(read(own, models)->toString(), lm->toString());
    const std::string whole = written([&](ObjectOutputStream* out) { lm->write(out, false); });
    const Ref<LanguageModel> copy = read(whole, {});
    EXPECT_EQ(copy->toString(), lm->toString());
    const unsigned int words[] = {3, 4, 5};
    EXPECT_EQ(copy->score(words, 2), lm->score(words, 2));

    // Some weights aren't numbers, and some words are missing.
    const std::string odd = streamBytes(3, kNan, true, 2, String("gone"), 0.5f, String("w4"), kNan);
    const Ref<LanguageModel> sound = read(odd, models);
    // A default weight that is no number is replaced by 0.5, and such a weight for "w4" is
    // dropped, so that "w4" uses the default. The entry for the missing word "gone" is passed
    // over.
    EXPECT_EQ(dynamicCast<LmInterpol>(sound)->lambda, 0.5f);
    EXPECT_EQ(dynamicCast<LmInterpol>(sound)->wordLambdas[4], LmInterpol::kNoLambda);

    EXPECT_EQ(messageOf([&] { read(own, {main_}); }),
              "LmInterpol has only 2 sub-language models, not 1");
    EXPECT_EQ(messageOf([&] { read(streamBytes(2), {}); }),
              "Outdated format: LmInterpol. Re-compile recognizer.");

    const Ref<StringWriter> text = StringWriter::construct();
    lm->save(text.get());
    // The text has the weights of words only; lambda itself isn't in it.
    EXPECT_EQ(text->toString(), "\\interpol:\n0.500000 w4\n\\end\\\n");
    const auto load = [&](const char* lines) { lm->load(StringReader::construct(lines).get()); };
    // Lines before the heading, empty lines, what follows the word on a line, and unknown words
    // are passed over. Reading needs the closing line, as the last check shows.
    load("before\n\\interpol:\n\n0.125 w5 rest\n0.3 gone\n\\end\\\nafter");
    EXPECT_EQ(lm->wordLambdas[5], 0.125f);
    EXPECT_EQ(messageOf([&] { load("\\interpol:\nx w5\n"); }),
              "Format error, can't parse interpol line:x w5\n");
    EXPECT_EQ(messageOf([&] { load("\\interpol:\n0.5 w5\n"); }), "End of stream reached.");
}

}  // namespace
}  // namespace QEL
