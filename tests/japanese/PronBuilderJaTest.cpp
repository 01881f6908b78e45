/*
 * Checks how Japanese words become phone sequences, how a phone map changes that, and how a
 * builder is stored. pronOf() wraps a spoken form into a word and returns the first pronunciation,
 * which most tests compare with a fixed text. The boolean given to the builder decides whether
 * phones are tagged with their position in the word. Stored builders are compared byte by byte or
 * written by hand in each known version and read back.
 */
#include <gtest/gtest.h>

#include "base/IWriter.h"
#include "base/Log.h"
#include "base/StreamBytes.h"
#include "japanese/word/PronBuilderJa.h"

namespace QEL {
namespace {

/// Returns "-" when there is no pronunciation.
std::string pronOf(PronBuilderJa& builder, const char* spoken) {
    // The written form is always "word", so a result for kana can only come from the spoken form.
    const Ref<WordInfo> word(new WordInfo("word", spoken));
    const Array<String> prons = builder.getPron(word.get());
    return prons.empty() ? "-" : prons[0].utf8();
}

// Two equal vowels, or pairs such as "おう" and "えい", join into a long one, and of three, the last
// two join: "おおう" gives "o oh". A dot keeps vowels apart and an underscore becomes a pause. With
// tags, the first phone gets wb, the last we, a single one ws, and those between none. Latin
// letters, kanji, a lone small kana and empty text have no pronunciation.
TEST(PronBuilderJa, readsKana) {
    const struct {
        const char* kana;
        const char* pron;
        const char* tagged;
    } cases[] = {
        {"ガッコウ", "g a & k oh", "g:wb a & k oh:we"},
        {"トウキョウ", "t oh k j oh", "t:wb oh k j oh:we"},
        {"かあ", "k ah", "k:wb ah:we"},
        {"カー", "k ah", "k:wb ah:we"},
        {"おう", "oh", "oh:ws"},
        {"おお", "oh", "oh:ws"},
        {"えい", "eh", "eh:ws"},
        {"おおう", "o oh", "o:wb oh:we"},
        {"おうー", "o uh", "o:wb uh:we"},
        {"あああ", "a ah", "a:wb ah:we"},
        {"えいう", "e i u", "e:wb i u:we"},
        {"あ.あ", "a a", "a:wb a:we"},
        {"っか", "& k a", "&:wb k a:we"},
        {"ヴァ", "b a", "b:wb a:we"},
        {"ゔぇ", "b e", "b:wb e:we"},
        {"あ_い", "a /sil/ i", "a:wb /sil/ i:we"},
        {"A_B", "-", "-"},
        {"ゃ", "-", "-"},
        {"漢", "-", "-"},
        {"", "-", "-"},
        {".", "-", "-"},
    };
    const Ref<PronBuilderJa> plain(new PronBuilderJa(false));
    const Ref<PronBuilderJa> tagging(new PronBuilderJa(true));
    for (const auto& c : cases) {
        EXPECT_EQ(pronOf(*plain, c.kana), c.pron) << c.kana;
        EXPECT_EQ(pronOf(*tagging, c.kana), c.tagged) << c.kana;
    }
    // Without a spoken form, the written one is read.
    const Ref<WordInfo> written(new WordInfo("カ"));
    EXPECT_EQ(plain->getPron(written.get()), Array<String>{String("k a")});
}

TEST(PronBuilderJa, reportsMarksWithoutVowel) {
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    EXPECT_EQ(pronOf(*Ref(new PronBuilderJa(false)), "ンー"), "ng");
    // The log is shared by the whole process, so it must be detached before the writer goes away
    // and before other tests log.
    Log::setInfo(nullptr);
    // The word was given in katakana but is reported in hiragana, so it is converted before it is
    // read. The mark itself is skipped, which leaves "ng".
    EXPECT_STREQ(log->toString().utf8(), "- without preceding vowel in んー\n");
}

TEST(PronBuilderJa, rewritesPhonesByItsMap) {
    const Ref<PronBuilderJa> builder(new PronBuilderJa(true));
    // Only the entries for a and k count. One without a replacement, one without a phone and one
    // that isn't closed are dropped, as the stored text "a[a1] k[k2 k3]" below shows.
    builder->setPhonemeMap("a[a1]  k  [ k2   k3 ] x[] [y] b[c");
    // With a map, the text is a list of phones separated by spaces, not kana, and the tags at the
    // ends are wi and wf. b has no entry and stays as it is.
    EXPECT_EQ(pronOf(*builder, "a  _ b"), "a1:wi /sil/ b:wf");
    EXPECT_EQ(pronOf(*builder, "k"), "k2:wi k3:wf");
    EXPECT_EQ(pronOf(*builder, "x"), "x:ws");
    EXPECT_EQ(pronOf(*builder, "  "), "-");
    const std::string bytes = written([&](ObjectOutputStream* out) { builder->write(out); });
    EXPECT_EQ(bytes, written([](ObjectOutputStream* out) {
                  out->write(2);
                  out->write(String("/sil/ "));
                  out->write(true);
                  out->write(String("a[a1] k[k2 k3]"));
              }));
}

TEST(PronBuilderJa, readsAllVersions) {
    // Each version adds a field at the end: 0 has only the pause, 1 adds the tagging and 2 the
    // phone map. A field that an older stream lacks gets its default, so version 0 tags its
    // phones.
    const auto readBack = [](int version) {
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(version);
            out->write(String(" sp "));
            if (version >= 1) out->write(false);
            if (version >= 2) out->write(String(""));
        });
        return Ref<PronBuilderJa>(checkedCast<PronBuilderJa>(
            PronBuilderJa::readAndConstruct(streamOver(bytes).get()).get()));
    };
    // The pause was stored as " sp " but is used without its spaces. As the last phone, it takes
    // the we tag.
    EXPECT_EQ(pronOf(*readBack(0), "か_"), "k:wb a sp:we");
    EXPECT_EQ(pronOf(*readBack(1), "か_"), "k a sp");
    // Even an empty map makes the builder read phones instead of kana.
    EXPECT_EQ(pronOf(*readBack(2), "k a _"), "k a sp");
}

TEST(PronBuilderJa, normalizesHiragana) {
    const Ref<PronBuilderJa> builder(new PronBuilderJa(false));
    // A long o is written with う, so "とお" and "おー" end in う, but "とおう" stays. づ and ぢ become ず and
    // じ, and katakana become hiragana.
    const char* cases[][2] = {{"とお", "とう"},     {"おおきい", "おうきい"}, {"おー", "おう"},
                              {"とおう", "とおう"}, {"つづく", "つずく"},     {"ハナヂ", "はなじ"}};
    for (const auto& [text, normal] : cases) {
        EXPECT_STREQ(builder->normHiragana(text).utf8(), normal) << text;
    }
    EXPECT_TRUE(builder->normHiragana(String()).isNull());
}

}  // namespace
}  // namespace QEL
