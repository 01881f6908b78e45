#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "word/Vocab.h"
#include "word/WordInfo.h"

namespace QEL {
namespace {

TEST(VocabBase, numbersWordsAsTheyCome) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    EXPECT_TRUE(vocab->begin()->toString() == "(null)");
    for (const char* word : {"a", "b", "a", "c"}) vocab->put(word);
    EXPECT_EQ(vocab->getSize(), 3u);
    EXPECT_EQ(vocab->getIndex("c"), 2u);
    EXPECT_EQ(vocab->getIndex("d"), VOCABINDEXNULL);
    EXPECT_TRUE(vocab->toString(VOCABINDEXNULL) == "VOCABINDEXNULL");
    EXPECT_TRUE(vocab->toString(3) == "OUT_OF_BOUNDS");
    EXPECT_THROW(vocab->find("d"), IndexOutOfBoundsException);
    EXPECT_THROW(vocab->getWord(3), IndexOutOfBoundsException);
    const Ref<Vocab> copy = vocab->copy();
    copy->put("d");
    EXPECT_EQ(vocab->getIndex("d"), VOCABINDEXNULL);
    EXPECT_TRUE(copy->getAt(3)->toString() == "d");
}

TEST(VocabBase, readsPresentAndOldStreams) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    vocab->put("a");
    vocab->put("b");
    const std::string bytes = written([&](ObjectOutputStream* out) { vocab->write(out); });
    EXPECT_EQ(bytes, fromHex("01 54 00000002 4F000161 4F000162"));
    const Ref<Vocab> back = VocabBase::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(back->getIndex("b"), 1u);
    const Ref<Vocab> old = VocabBase::readAndConstruct(
        streamOver(fromHex("00 54 00 00000002 4F000161 54 4F000162 46 00 54 4F000178")).get());
    EXPECT_EQ(old->getIndex("b"), 1u);
    forEachDamage(bytes, [](const std::string& damaged) {
        VocabBase::readAndConstruct(streamOver(damaged).get())->toString(1);
    });
}

TEST(Vocab, cutsVariantSuffixes) {
    const char* cases[][2] = {{"word(2)", "word"}, {"ab(c)(d)", "ab"}, {"(x)", "(x)"},
                              {"a(b)c", "a(b)c"},  {"a(b", "a(b"},     {"", ""}};
    for (auto [word, base] : cases) EXPECT_TRUE(Vocab::getDefaultBaseform(word) == base) << word;
}

TEST(VocabDelta, numbersItsWordsBehindTheBase) {
    const Ref<VocabBase> base = VocabBase::construct(true);
    base->put("a");
    base->put("b");
    const Ref<VocabDelta> delta(new VocabDelta(true, base.get()));
    EXPECT_EQ(delta->put("b"), 1u);
    EXPECT_EQ(delta->put("x"), 2u);
    EXPECT_TRUE(delta->getWord(2) == "x");
    EXPECT_EQ(base->getIndex("x"), VOCABINDEXNULL);
    const Ref<Vocab> copy = delta->copy();
    EXPECT_EQ(copy->put("y"), 3u);
    EXPECT_EQ(delta->getIndex("y"), VOCABINDEXNULL);
}

TEST(VocabDelta, refusesAStoredBaseThatIsTooSmall) {
    VocabBase::registerClassForDeserialization();
    const Ref<VocabBase> base = VocabBase::construct(true);
    base->put("a");
    const auto read = [&](int baseSize) {
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(static_cast<signed char>(1));
            out->writeReference(base);
            out->write(true);
            out->write(baseSize);
            out->writeReference(base);
        });
        return VocabDelta::readAndConstruct(streamOver(bytes).get());
    };
    EXPECT_EQ(read(1)->size, 2u);
    EXPECT_THROW(read(2), IOException);
}

TEST(VocabZeroSize, takesNumbersForWords) {
    const Ref<VocabZeroSize> vocab(new VocabZeroSize(true));
    EXPECT_EQ(vocab->put("12"), 12u);
    EXPECT_EQ(vocab->getIndex("12"), 12u);
    EXPECT_EQ(vocab->getIndex("13"), VOCABINDEXNULL);
    EXPECT_EQ(vocab->put(" 007"), 7u);
    EXPECT_EQ(vocab->put("-3"), 0xFFFFFFFDu);
    EXPECT_EQ(vocab->getSize(), 13u);
    for (const char* word : {"7 ", "abc", "2147483647", "99999999999"}) {
        EXPECT_THROW(vocab->put(word), Exception) << word;
        EXPECT_EQ(vocab->getIndex(word), VOCABINDEXNULL) << word;
    }
    EXPECT_EQ(vocab->put(""), 0u);
}

TEST(VocabZeroSize, namesTheVersionThatItRefuses) {
    const std::string bytes = fromHex("C8 54 00000001");
    EXPECT_EQ(messageOf([&] { VocabZeroSize::readAndConstruct(streamOver(bytes).get()); }),
              "cannot deserialized version 200 of object "
              "com/velmorantigrix/tessaron/word/VocabZeroSize");
}

TEST(WordInfo, comesBackFromAStream) {
    const Ref<WordInfo> word(new WordInfo("a", "b"));
    EXPECT_TRUE(word->getWrittenForm() == "a");
    word->setWrittenForm("");
    EXPECT_TRUE(word->getWrittenForm() == "");
    word->setPronunciations({"p", "q"});
    EXPECT_THROW(word->setCosts({1.0f}), IllegalArgumentException);
    EXPECT_STREQ(word->toString().utf8(),
                 "<WordInfo internal=\"a\" spoken=\"b\">\n  <Pron val=\"p\"/>\n"
                 "  <Pron val=\"q\"/>\n</WordInfo>");
    word->setCosts({1.0f, 2.0f});
    for (int version : {3, 4}) {
        if (version == 4) word->setWordCost(0.5f);
        const std::string bytes = written([&](ObjectOutputStream* out) { word->write(out); });
        EXPECT_EQ(bytes[3], version);
        EXPECT_TRUE(WordInfo::readAndConstruct(streamOver(bytes).get())->equals(word.get()));
    }
    // There are three pronunciations, but only two costs.
    const std::string uneven = streamBytes(2, String("a"), String(), Array<String>{"p", "q", "r"},
                                           Array<float>{1.0f, 2.0f});
    EXPECT_EQ(WordInfo::readAndConstruct(streamOver(uneven).get())->getCosts(),
              (Array<float>{1.0f, 2.0f, 0.0f}));
}

/// A builder that knows a single word.
class LetterPronBuilder : public PronBuilder {
public:
    Array<String> getPron(const IWord* word) override {
        return word->getInternalForm() == "a" ? Array<String>{"ey"} : Array<String>();
    }
    void write(ObjectOutputStream*) const override {}
};

TEST(PronBuilder, completesOnlyWhatItKnows) {
    LetterPronBuilder builder;
    WordInfo known("a"), unknown("b");
    known.setPronunciations({"x", "y"});
    known.setCosts({1.0f, 2.0f});
    unknown.setPronunciations({"x"});
    EXPECT_TRUE(builder.completeWordDefinition(&known));
    EXPECT_EQ(known.getPronunciations(), Array<String>{"ey"});
    EXPECT_TRUE(known.getCosts().empty());
    EXPECT_FALSE(builder.completeWordDefinition(&unknown));
    EXPECT_EQ(unknown.getPronunciations(), Array<String>{"x"});
    EXPECT_FALSE(builder.completeWordDefinition(nullptr));
}

}  // namespace
}  // namespace QEL
