/*
 * Checks LmClassMap, in which a word of the map's vocabulary can take its score from another word
 * of an underlying model, its class, plus a weight. The map mostly gets a copy of the model's
 * vocabulary, so it can hold words that the model has never seen; these fall to "<UNK>", or to the
 * lowest score, -25, where there is none. Expected scores come from asking the underlying model
 * directly with the number of the class. The stored form is compared byte by byte and read back
 * with the model handed in again.
 */
#include <gmock/gmock.h>

#include "Models.h"
#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "lm/LmClassMap.h"

namespace QEL {
namespace {

class LmClassMapTest : public testing::Test {
protected:
    Ref<Vocab> wordsOfModel() const { return classes_->vocab->copy(); }
    // Scores the word after "w3" in two ways, alone and within the line of costs for the same
    // history, and expects both to agree, so each use also checks the size of the line.
    static float scoreOf(const Ref<LanguageModel>& lm, const char* word) {
        const unsigned int words[] = {3, lm->vocab->getIndex(word)};
        const float score = lm->score(words, 1);
        Array<ModelScore> line;
        lm->negScoreLine({3}, line);
        EXPECT_EQ(line.size(), static_cast<int>(lm->vocab->getSize()));
        EXPECT_EQ(line[words[1]], LanguageModel::toCost(score)) << word;
        return score;
    }

    // Ten words: "<s>", "</s>" and "<UNK>" have the numbers 0 to 2 and "w3" to "w9" the numbers 3
    // to 9, so a literal 4 or 5 in these tests is "w4" or "w5".
    const Ref<LmNgram8Linear> classes_ = build::makeLanguageModel(RandomNgrams(3).table(2, 10));
};

TEST_F(LmClassMapTest, movesWordsToClassesAndBack) {
    // With many words, the few that have moved are kept in a list; with few words, there is a table
    // of all.
    for (int more : {0, 1000}) {
        SCOPED_TRACE(more);
        const Ref<Vocab> words = wordsOfModel();
        for (int i = 0; i < more; ++i) classes_->vocab->put("x" + String::valueOf(i));
        for (int i = 0; i < more; ++i) words->put("x" + String::valueOf(i));
        const Ref<LmClassMap> map(new LmClassMap(words.get(), classes_.get()));
        const unsigned int classWords[] = {3, 4};
        const float ofClass = classes_->score(classWords, 1);
        EXPECT_EQ(scoreOf(map, "w4"), ofClass);

        // "anna" is new to the map's vocabulary and "w5" has a score of its own in the model; both
        // must now follow "w4", with the weight added to its score.
        map->setMap("anna", "w4", -1.0f);
        map->setMap("w5", "w4", -0.5f);
        EXPECT_EQ(scoreOf(map, "anna"), ofClass - 1.0f);
        EXPECT_EQ(scoreOf(map, "w5"), ofClass - 0.5f);
        // Other words still stand for themselves, or for "<UNK>".
        EXPECT_EQ(scoreOf(map, "w4"), ofClass);
        words->put("unheard");
        const unsigned int unk[] = {3, 2};
        // An unknown word gets the score of "<UNK>" plus a fixed weight. The weight is -133/256, a
        // number that a float holds exactly, so the comparison can be exact.
        EXPECT_EQ(scoreOf(map, "unheard"), classes_->score(unk, 1) - 0.51953125f);

        // Resetting a class releases its words. "w5" returns to its own score, while "anna" has no
        // entry in the model to return to and becomes an unknown word.
        map->reset("w4");
        const unsigned int own[] = {3, 5};
        EXPECT_EQ(scoreOf(map, "w5"), classes_->score(own, 1));
        EXPECT_EQ(scoreOf(map, "anna"), scoreOf(map, "unheard"));
    }
}

TEST_F(LmClassMapTest, tellsWhatIsMissing) {
    const Ref<Vocab> words = wordsOfModel();
    const Ref<LmClassMap> map(new LmClassMap(words.get(), classes_.get()));
    EXPECT_EQ(messageOf([&] { map->setMap("w4", "none", 0); }),
              "Word 'none' not defined in vocabulary of underlying lm.");
    EXPECT_EQ(messageOf([&] { map->reset("none"); }),
              "Class 'none' not defined in vocabulary of underlying lm.");
    EXPECT_THROW(map->setClass(4, 999, 0), IndexOutOfBoundsException);
    // Without this, setMap would add the word to the vocabulary, as it does with "anna" in the
    // other tests.
    words->setExtendable(false);
    EXPECT_EQ(messageOf([&] { map->setMap("new", "w4", 0); }),
              "Word 'new' not defined in vocabulary of LmClassMap.");
}

TEST_F(LmClassMapTest, acceptsNewWordsWithoutUnk) {
    const Ref<Vocab> few = VocabBase::construct(true);
    // The model has four words and no "<UNK>", so "new", which is added to the copy only, gets the
    // number 4 and has nothing to fall back on.
    for (const char* word : {"<s>", "</s>", "a", "b"}) few->put(word);
    const Ref<LmNgram8Linear> lm(new LmNgram8Linear(few.get()));
    lm->updateVocabSize();
    const Ref<Vocab> words = few->copy();
    const Ref<LmClassMap> map(new LmClassMap(words.get(), lm.get()));
    words->put("new");
    const unsigned int index = 4;
    EXPECT_EQ(map->score(&index, 0), -25.0f);
    Array<ModelScore> line;
    map->negScoreLine({}, line);
    // Costs are positive and counted in 1/256: 6400 / 256 = 25.
    EXPECT_EQ(line[4].raw(), 6400);
    // The word can be added to a class, removed again, and stored.
    map->setMap("new", "a", 0);
    map->reset("a");
    EXPECT_EQ(map->score(&index, 0), -25.0f);
    // Leaving a class by number needs somewhere to go: the word itself in the model, or "<UNK>".
    // Here both are absent.
    EXPECT_EQ(messageOf([&] { map->setClass(4, VOCABINDEXNULL, 0); }),
              "Word 'new' and <UNK> undefined in underlying LM.");
    // With true, only the map's own data is written: here no entries, and at the end the weight of
    // unknown words. The model must therefore be passed to readAndConstruct.
    const std::string bytes = written([&](ObjectOutputStream* out) { map->write(out, true); });
    EXPECT_EQ(bytes, streamBytes(-1, 0, -0.51953125f));
    EXPECT_EQ(
        LmClassMap::readAndConstruct(streamOver(bytes).get(), words.get(), {lm})->score(&index, 0),
        -25.0f);
    // A new map refuses a vocabulary that already holds such a word, although a map that exists
    // accepts the word when it is added later.
    EXPECT_EQ(messageOf([&] { LmClassMap(words.get(), lm.get()); }),
              "Word 'new' and <UNK> undefined in underlying LM.");
}

TEST_F(LmClassMapTest, storesMovedWords) {
    const Ref<Vocab> words = wordsOfModel();
    words->put("unheard");
    const Ref<LmClassMap> map(new LmClassMap(words.get(), classes_.get()));
    map->setMap("anna", "w4", -1.0f);
    // The second number counts the entries, and each entry is word, class and weight. They follow
    // the word numbers: "<UNK>" is 2, "unheard" 10 and "anna" 11. Words that stand for themselves,
    // such as "w4", aren't stored.
    const std::string bytes =
        streamBytes(-1, 3, String("<UNK>"), String("<UNK>"), 99999.0f, String("unheard"),
                    String("<UNK>"), 99999.0f, String("anna"), String("w4"), -1.0f, -0.51953125f);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { map->write(out, true); }), bytes);
    const auto read = [&](const std::string& stored) {
        return LmClassMap::readAndConstruct(streamOver(stored).get(), words.get(), {classes_});
    };
    for (const char* word : {"<UNK>", "unheard", "anna", "w4"}) {
        EXPECT_EQ(scoreOf(read(bytes), word), scoreOf(map, word));
    }
    // The older form.
    EXPECT_EQ(scoreOf(read(streamBytes(1, String("w5"), String("w4"), -2.0f)), "w5"),
              scoreOf(map, "w4") - 2.0f);
    EXPECT_EQ(messageOf([&] { read(streamBytes(1, String("w5"), String("none"), -2.0f)); }),
              "Class 'none' undefined in underlying LM.");

    const Ref<StringWriter> text = StringWriter::construct();
    map->save(text.get());
    // The text has the weight first, then word and class. The two entries that belong to "<UNK>"
    // are left out.
    EXPECT_EQ(text->toString(), "\\subsmodel:\n-1.000000 anna w4\n\\end\\\n");
    // All probabilities must stay the same when they are written as text.
    for (int raw = -2000; raw <= 200; ++raw) {
        const float lprob = ModelScore::fromRaw(raw).toFloat();
        map->load(
            StringReader::construct("\\subsmodel:\n" + String::valueOf(lprob) + " w5 w4\n\\end\\\n")
                .get());
        ASSERT_EQ(scoreOf(map, "w5"), scoreOf(map, "w4") + lprob);
    }
    const std::string longWord(5000, 'x');
    // In a text, a class that the model doesn't have is passed over, whereas setMap throws for it.
    // The long word must arrive whole, since it is looked up by its full spelling.
    map->load(StringReader::construct(
                  ("\\subsmodel:\n-2 " + longWord + " w4\n-3 w5 none\n\\end\\\n").c_str())
                  .get());
    EXPECT_EQ(scoreOf(map, longWord.c_str()), scoreOf(map, "w4") - 2.0f);
    EXPECT_EQ(messageOf([&] { map->load(StringReader::construct("\\subsmodel:\n-1 w5\n").get()); }),
              "Format error, can't parse subsmodel line:-1 w5\n");
}

}  // namespace
}  // namespace QEL
