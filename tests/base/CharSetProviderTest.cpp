#include <gtest/gtest.h>

#include <string>

#include "base/Array.h"
#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/IReader.h"
#include "base/TableBasedCharSet.h"
#include "base/TempDir.h"

namespace QEL {
namespace {

Ref<CharSet> tableOf(const std::string& lines) {
    return new TableBasedCharSet(StringReader::construct(lines.c_str()).get());
}

TEST(TableBasedCharSet, convertsBothWays) {
    const Ref<CharSet> set = tableOf(
        "# A table\n<code_set_name> \"test\"\n<mb_cur_max>   2\nCHARMAP\n"
        "<U0000> \\x00 |0\n<U003F> \\x3F |0\n<U0041> \\x41 |0 # A\n"
        "<U3000> \\x81\\x40 |0\n<U20BB7> \\x81\\x41 |0\nEND CHARMAP\n<U0042> \\x42\n");
    EXPECT_TRUE(String("A\x81\x40", set.get()) == "A\xE3\x80\x80");
    EXPECT_STREQ(String("A\xE3\x80\x80\xE3\x80\x81").toCharSet(set.get()).data(), "A\x81\x40?");
    for (const char* bytes : {"\x81", "\x81\x41", "\x82", "B"})
        EXPECT_THROW(String(bytes, set.get()), Exception) << bytes;
    const auto* table = dynamicCast<TableBasedCharSet>(set.get());
    EXPECT_TRUE(table->isTruePrefixOfCharacterByteString("\x81", 1));
    EXPECT_FALSE(table->isTruePrefixOfCharacterByteString("A", 1));
    EXPECT_FALSE(table->isTruePrefixOfCharacterByteString("\x82", 1));
    // The text still ends with a 0, though the table has no U+0000.
    EXPECT_EQ(String("A").toCharSet(tableOf("CHARMAP\n<U0041> \\x41\n").get()),
              (Array<char>{'A', 0}));
}

// In tables for Japanese, both the yen sign and the backslash are written as 5C.
TEST(TableBasedCharSet, prefersWhatMapsBothWays) {
    const Ref<CharSet> set = tableOf(
        "<mb_cur_max> 2\nCHARMAP\n<U0000> \\x00 |0\n<U005C> \\x5C |0\n<U00A5> \\x5C |1\n"
        "<U00A6> \\x7C |1\n<U2252> \\x81\\xE0 |0\n<U2252> \\x87\\x90 |3\nEND CHARMAP\n");
    EXPECT_TRUE(String("\x5C\x7C\x81\xE0\x87\x90", set.get()) ==
                "\\\xC2\xA6\xE2\x89\x92\xE2\x89\x92");
    EXPECT_STREQ(String("\\\xC2\xA5\xE2\x89\x92").toCharSet(set.get()).data(), "\x5C\x5C\x81\xE0");
}

TEST(TableBasedCharSet, refusesDamagedTables) {
    const struct {
        const char* lines;
        const char* message;
    } cases[] = {
        {"<mb_cur_max> 5\n", "specified maxByteStringLength l is not 1<=l<=4"},
        {"<mb_cur_max>2\n", "specified maxByteStringLength l is not 1<=l<=4"},
        {"CHARMAP\nU0041 \\x41\n", "CharSetProvider expected '<U'"},
        {"CHARMAP\n<U004\n", "expected hex int"},
        {"CHARMAP\n<U0041>\n", "expected '\\x'"},
        {"CHARMAP\n<U0041> \\", "expected '\\x'"},
        {"CHARMAP\n<U0041> \\x4", "expected hex int"},
        {"CHARMAP\n<U0041> \\x41\\x42\n", "found a byte string that is longer than <mb_cur_max>"},
        {"<mb_cur_max> 2\nCHARMAP\n<U0100> \\x81\\x40\n<U0101> \\x81\n",
         "unexpected char set: there are characters with same byte string prefix, but different "
         "byte string length (makes the mapping no longer unique)"},
    };
    for (const auto& c : cases) {
        try {
            tableOf(c.lines);
            ADD_FAILURE() << c.lines;
        } catch (const Exception& e) {
            EXPECT_STREQ(e.message(), c.message);
        }
    }
}

// The directory can be set only once in a process, so a single test has all that depends on it.
TEST(CharSetProvider, findsEncodingsByTheirAliases) {
    const auto find = [](const char* name) { return CharSetProvider::charSetForName(name); };
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    for (const char* name : {"UTF-8", "utf8", "Utf_8"}) EXPECT_TRUE(find(name) == utf8) << name;
    EXPECT_TRUE(find("UTF-16") == CharSetProvider::getUtf16LeCharSet());
    const Ref<CharSet> latin1 = find("ISO-8859-1");
    EXPECT_TRUE(String("\xE9\xFF", latin1.get()) == "\xC3\xA9\xC3\xBF");
    EXPECT_STREQ(String("\xC3\xA9\xE2\x82\xAC").toCharSet(latin1.get()).data(), "\xE9?");
    try {
        find("Shift_JIS");
        ADD_FAILURE();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(),
                     "CharSetProvider::charSetForName: the encoding shiftjis is not supported (is "
                     "not in 'convrtrs.txt')");
    }

    const TempDir dir;
    dir.write("convrtrs.txt",
              "# Aliases\n  ibm-943 Shift_JIS { TAG } ms932 # x\n0abc x\nlost gone\n"
              "ibm-1208 utf8 cp1208\nibm-5348 windows-1252 latin1\nibm-367 us-ascii ascii\n");
    dir.write("ibm-943.ucm", "<mb_cur_max> 2\nCHARMAP\n<U0000> \\x00\n<U3000> \\x81\\x40 |0\n");
    dir.write("ibm-5348.ucm", "CHARMAP\n<U0000> \\x00\n<U20AC> \\x80 |0\n");
    CharSetProvider::setDirectory(nullptr);
    EXPECT_THROW(CharSetProvider::setDirectory("/caf\xC3\xA9"), Exception);
    CharSetProvider::setDirectory(dir.path().c_str());
    CharSetProvider::setDirectory(dir.path().c_str());
    EXPECT_THROW(CharSetProvider::setDirectory("/other"), Exception);
    EXPECT_THROW(CharSetProvider::setDirectory(nullptr), Exception);

    // These names are found now, though they weren't before the directory was set.
    EXPECT_TRUE(find("shift jis") == find("MS932"));
    EXPECT_TRUE(String("\x81\x40", find("ms932").get()) == "\xE3\x80\x80");
    EXPECT_TRUE(find("cp1208") == utf8);
    EXPECT_TRUE(find("utf16be") == CharSetProvider::getUtf16BeCharSet());
    // Tables of the directory replace the built-in ones, except for Unicode.
    EXPECT_TRUE(String("\x80", find("windows-1252").get()) == "\xE2\x82\xAC");
    EXPECT_TRUE(find("ascii") == utf8);
    for (const char* name : {"ibm-943", "tag", "x", "gone"}) EXPECT_THROW(find(name), Exception);
}

}  // namespace
}  // namespace QEL
