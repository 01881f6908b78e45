#include <gtest/gtest.h>

#include "Models.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"

namespace QEL {
namespace {

/// All models that hold the N-grams of a table.
std::vector<Ref<LanguageModel>> modelsOf(const Ref<LmNgram8Linear>& lm) {
    return {lm, withTables<LmNgram8>(*lm), withTables<LmNgram16>(*lm), withTables<LmNgram32>(*lm)};
}

/// Compares scores and cost lines after random histories, which words beyond the model are part of.
void expectPlainBackoff(LanguageModel* lm, const PlainModel& plain, RandomNgrams& random,
                        unsigned int modelWordCount) {
    const unsigned int unk = 2;
    const unsigned int size = lm->vocab->getSize();
    for (int round = 0; round < 30; ++round) {
        Words history(static_cast<std::size_t>(random.pick(6)));
        for (unsigned int& word : history) {
            word = static_cast<unsigned int>(random.pick(static_cast<int>(size)));
        }
        Array<ModelScore> line;
        lm->negScoreLine(toArray(history), line);
        ASSERT_EQ(line.size(), static_cast<int>(size));

        Words known;
        for (unsigned int word : history) known.push_back(word < modelWordCount ? word : unk);
        for (unsigned int word = 0; word < size; ++word) {
            history.push_back(word);
            known.push_back(word < modelWordCount ? word : unk);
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
        const build::NgramTable table = random.table(1 + static_cast<int>(seed % 4), wordCount);
        const PlainModel plain(table);
        const Ref<LmNgram8Linear> linear = build::makeLanguageModel(table);
        for (const Ref<LanguageModel>& lm : modelsOf(linear)) {
            SCOPED_TRACE(lm->getClass()->name);
            expectPlainBackoff(lm.get(), plain, random, static_cast<unsigned int>(wordCount));
        }
        // Words that join later are unknown, also after the model was stored.
        linear->vocab->put("joined");
        for (const Ref<LanguageModel>& lm : modelsOf(linear)) {
            SCOPED_TRACE(lm->getClass()->name);
            expectPlainBackoff(lm.get(), plain, random, static_cast<unsigned int>(wordCount));
        }
    }
}

}  // namespace
}  // namespace QEL
