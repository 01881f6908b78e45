/*
 * Compares the scores of the N-gram classes with those of PlainModel on random tables, and checks
 * the reading of ARPA text. The linear model is built from a table and the other classes are
 * derived from it, so all four must give the same numbers for a history. Both score() and
 * negScoreLine() are checked, before and after a word joins the vocabulary that the model was not
 * built with.
 */
#include <gtest/gtest.h>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

/// Makes a model of each class from the N-grams of a table.
std::vector<Ref<LanguageModel>> modelsOf(const Ref<LmNgram8Linear>& lm) {
    return {lm, withTables<LmNgram8>(*lm), withTables<LmNgram16>(*lm), withTables<LmNgram32>(*lm)};
}

/// Compares scores and lines of costs after random histories. Some of their words are unknown to
/// the model.
void expectPlainBackoff(LanguageModel* lm, const PlainModel& plain, RandomNgrams& random,
                        unsigned int modelWordCount) {
    const unsigned int unk = 2;
    const unsigned int size = lm->vocab->getSize();
    for (int round = 0; round < 30; ++round) {
        // Up to five words, which is more than the longest model of these tests can use, so
        // cutting the history is covered too.
        Words history(static_cast<std::size_t>(random.pick(6)));
        for (unsigned int& word : history) {
            word = static_cast<unsigned int>(random.pick(static_cast<int>(size)));
        }
        Array<ModelScore> line;
        lm->negScoreLine(toArray(history), line);
        ASSERT_EQ(line.size(), static_cast<int>(size));

        Words known;
        // PlainModel knows only the words of the table, so a later word is replaced by "<UNK>", in
        // the history as well as at the end.
        for (unsigned int word : history) known.push_back(word < modelWordCount ? word : unk);
        for (unsigned int word = 0; word < size; ++word) {
            history.push_back(word);
            known.push_back(word < modelWordCount ? word : unk);
            // A word outside the model costs 3 more than "<UNK>" itself; in the history it costs
            // nothing extra. The sums are multiples of 1/16, which a float holds exactly, so they
            // can be compared for equality.
            const float expected = plain.score(known) + (word < modelWordCount ? 0.0f : -3.0f);
            EXPECT_EQ(lm->score(history.data(), static_cast<int>(history.size()) - 1), expected);
            EXPECT_EQ(line[word], LanguageModel::toCost(expected)) << word;
            history.pop_back();
            known.pop_back();
        }
    }
}

TEST(NgramModel, scoresAsPlainBackoffDoes) {
    for (unsigned seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        RandomNgrams random(seed);
        const int wordCount = 4 + random.pick(30);
        // The seeds give the orders 1 to 4 in turn, with 4 to 33 words.
        const build::NgramTable table = random.table(1 + static_cast<int>(seed % 4), wordCount);
        const PlainModel plain(table);
        const Ref<LmNgram8Linear> linear = build::makeLanguageModel(table);
        for (const Ref<LanguageModel>& lm : modelsOf(linear)) {
            SCOPED_TRACE(lm->getClass()->name);
            expectPlainBackoff(lm.get(), plain, random, static_cast<unsigned int>(wordCount));
        }
        // Words that are added later are unknown to the model, even after it was stored.
        linear->vocab->put("joined");
        for (const Ref<LanguageModel>& lm : modelsOf(linear)) {
            SCOPED_TRACE(lm->getClass()->name);
            expectPlainBackoff(lm.get(), plain, random, static_cast<unsigned int>(wordCount));
        }
    }
}

TEST(LanguageModelBuilder, readsArpaText) {
    std::istringstream text(
        "made by hand\n\\data\\\nngram 1=4\nngram 2=2\nngram 3=2\n\n"
        "\\1-grams:\n-99 <s> -0.5\n-1 </s>\n-2 a -0.25\n-3 b\n\n"
        "\\2-grams:\n-0.5 <s> a -0.125\n-1.5 a b\n\n"
        "\\3-grams:\n-0.25 <s> a b\n-0.75 b a b\n\n\\end\\\nand more");
    const Ref<LmNgram8Linear> lm = build::makeLanguageModel(build::readArpa(text));
    // The text lists four words, and "<UNK>" comes in addition.
    EXPECT_EQ(lm->vocab->getSize(), 5u);
    const auto score = [&](std::initializer_list<const char*> words) {
        Array<unsigned int> indices;
        for (const char* word : words) indices.pushBack(lm->vocab->getIndex(word));
        return lm->score(indices.data(), indices.size() - 1);
    };
    // One step of the codes plus one step of the costs, which are kept in 1/256.
    const float step = lm->getScale().toFloat() / 128 + 1 / 256.0f;
    // The -99 of the text is raised to the lowest score, -25.
    EXPECT_EQ(score({"<s>"}), -25.0f);
    EXPECT_NEAR(score({"<s>", "a", "b"}), -0.25, step);
    EXPECT_NEAR(score({"b", "a", "b"}), -0.75, step);
    // The text doesn't have the pair "b a", so it has the cost of backing off.
    EXPECT_NEAR(score({"b", "a"}), -2, step);
    // Two backoffs are added, that of "<s> a" and that of "a", then the score of "</s>": -1.375 in
    // total. Two rounded numbers take part, so the limit is two steps.
    EXPECT_NEAR(score({"<s>", "a", "</s>"}), -0.125 - 0.25 - 1, 2 * step);
    // A word that is added later can still be recognised.
    lm->vocab->put("new");
    // The backoff of "a", then -3 for "<UNK>" and -3 for a word outside the model.
    EXPECT_NEAR(score({"a", "new"}), -0.25 - 3 - 3, step);

    // A pair with a word that has no entry of its own, a negative length, the length six, and a
    // text without N-grams.
    for (const char* broken : {"\\1-grams:\n-1 a\n\\2-grams:\n-1 a b\n", "\\-1-grams:\n-1 a\n",
                               "\\6-grams:\n", "\\data\\\n"}) {
        std::istringstream in(broken);
        EXPECT_THROW(build::readArpa(in), std::runtime_error) << broken;
    }
}

}  // namespace
}  // namespace QEL
