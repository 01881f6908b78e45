#include <gtest/gtest.h>

#include "base/StreamBytes.h"
#include "chinese/word/PronBuilderCn.h"

namespace QEL {
namespace {

/// The pronunciation of a word with this spoken form, "-" when it has none.
std::string pronOf(const char* pinyin) {
    const Ref<WordInfo> word(new WordInfo("word", pinyin));
    const Array<String> prons = Ref(new PronBuilderCn)->getPron(word.get());
    return prons.empty() ? "-" : prons[0].utf8();
}

TEST(PronBuilderCn, cutsPinyinIntoUnits) {
    const struct {
        const char* pinyin;
        const char* pron;
    } cases[] = {
        {"ni3hao3", "n:sb:wi i:3 h:sb ao:3:wf"},
        {"ni3.hao3", "n:sb:wi i:3 h:sb ao:3:wf"},
        {"zhong1guo2", "zh:sb:wi ong:1 ng g:sb uo:2:wf"},
        // The "i" behind z, c, s, zh, ch, sh and r is a sound of its own.
        {"shi4", "sh:sb:wi -i:4:wf"},
        {"zi3ri4", "z:sb:wi -i:3 r:sb -i:4:wf"},
        {"xi1", "x:sb:wi i:1:wf"},
        // Words that consist of a single unit
        {"a1", "a:1:sb:ws"},
        {"ng2", "ng:sb:ws"},
        {"yong3", "yong:3:sb:ws"},
        {"yan4", "yan:4:sb:ws"},
        // Short spellings
        {"you3", "iou:3:sb:ws"},
        {"yuan2", "van:2:sb:wi n:wf"},
        {"ying1", "i:1:sb:wi ng:wf"},
        {"wang2", "ua:2:sb:wi ng:wf"},
        {"xiong2", "x:sb:wi iong:2 ng:wf"},
        {"men2", "m:sb:wi e:2 n:wf"},
        {"jun1", "j:sb:wi v:1 n:wf"},
        {"xue2", "x:sb:wi ve:2:wf"},
        {"lve4", "l:sb:wi ve:4:wf"},
        {"dun4", "d:sb:wi ue:4 n:wf"},
        {"liu2", "l:sb:wi iou:2:wf"},
        {"huar1", "h:sb:wi ua:1 r:wf"},
        // Only the first vowel of a syllable gets a tone.
        {"yo1", "i:1:sb:wi o:wf"},
        {"nihao3", "n:sb:wi i:3 h ao:wf"},
        {"ni3hao", "n:sb:wi i:3:wf"},
        {"_ni3", "/sil/ n:sb:wi i:3:wf"},
        {"xingr4", "-"},
        {"Ni3", "-"},
        {"ni3 hao3", "-"},
        {"l\xC3\xBC"
         "4",
         "-"},
        {"nihao", ""},
        {"", ""},
        {"_1", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(pronOf(c.pinyin), c.pron) << c.pinyin;
}

TEST(PronBuilderCn, takesTheWrittenFormWhereTheSpokenOneIsMissing) {
    const Ref<PronBuilderCn> builder(new PronBuilderCn);
    const Ref<WordInfo> word(new WordInfo("ni3"));
    EXPECT_TRUE(builder->completeWordDefinition(word.get()));
    EXPECT_EQ(word->getPronunciations(), Array<String>{String("n:sb:wi i:3:wf")});
    EXPECT_TRUE(builder->getPron(nullptr).empty());
}

TEST(PronBuilderCn, isStoredAsItsVersion) {
    PronBuilderCn::registerClassForDeserialization();
    const Ref<PronBuilderCn> builder(new PronBuilderCn);
    EXPECT_EQ(written([&](ObjectOutputStream* out) { builder->write(out); }), streamBytes(1));
    const std::string bytes =
        written([&](ObjectOutputStream* out) { out->writeReference(builder); });
    Ref<PronBuilder> back;
    read(streamOver(bytes).get(), back);
    EXPECT_TRUE(back);
}

}  // namespace
}  // namespace QEL
