#include <gtest/gtest.h>
#include <locale.h>

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/Exception.h"
#include "base/String.h"
#include "base/StringBuffer.h"
#include "base/StringCharacterIterator.h"
#include "base/UtfPackage.h"

namespace QEL {
namespace {

TEST(String, nullReadsAsEmptyButIsNotEmpty) {
    const String null;
    EXPECT_TRUE(null == String(static_cast<const char*>(nullptr)));
    EXPECT_TRUE(null == static_cast<const char*>(nullptr));
    EXPECT_FALSE(null == String(""));
    EXPECT_FALSE(null == "");
    EXPECT_EQ(null.length(), 0);
    EXPECT_TRUE(String("a") + null == "a");
    EXPECT_FALSE((null + null).isNull());
}

TEST(String, countsCharactersNotBytes) {
    const String text(L"a\u00E9\u1234b");
    EXPECT_STREQ(text.utf8(),
                 "a\xC3\xA9\xE1\x88\xB4"
                 "b");
    EXPECT_EQ(text.length(), 4);
    EXPECT_EQ(text.charAt(2), 0x1234);
    EXPECT_EQ(text.charAt(4), 0);
    EXPECT_THROW(text.charAt(5), IndexOutOfBoundsException);
    EXPECT_THROW(text.charAt(-1), IndexOutOfBoundsException);
    EXPECT_TRUE(text.substring(1, 3) == "\xC3\xA9\xE1\x88\xB4");
    EXPECT_TRUE(text.substring(2, 1) == "");
    EXPECT_EQ(text.indexOf('b'), 3);
    EXPECT_EQ(text.indexOf(String("b"), 1), 3);
    EXPECT_EQ(text.lastIndexOf(0xE9), 1);
    EXPECT_STREQ(String::utfValueOf_(0).utf8(), "\xC0\x80");
    EXPECT_EQ(String(L"\U00010000x").length(), 0);
    EXPECT_EQ(String("ab").hashCode(), 3299u);
    EXPECT_EQ(String("0123456789\xC3\xA9 23456789").length(), 20);
}

TEST(String, refusesMalformedTextsWithoutReadingOn) {
    for (const char* text : {"\xF0\x9F\x98\x80", "\x80", "\xE3\x81", "\xC3\xC3\xA9", "caf\xE9"}) {
        EXPECT_THROW(String(text).length(), Exception) << text;
        EXPECT_THROW(String(text).toUtf16(), Exception) << text;
        String(text).hashCode();
    }
    EXPECT_THROW(String("caf\xE9", Ref<CharSet>(new Utf8CharSet).get()), Exception);
}

TEST(String, findsTexts) {
    const String abc("abc");
    EXPECT_EQ(abc.indexOf('b', 3), -1);
    EXPECT_THROW(abc.indexOf('b', 4), IllegalArgumentException);
    EXPECT_EQ(abc.indexOf(String(""), 2), 2);
    EXPECT_EQ(abc.indexOf(String(""), 4), -1);
    EXPECT_EQ(String("abcbc").lastIndexOf(String("bc")), 3);
    EXPECT_EQ(String("abcbc").lastIndexOf(String("bc"), 2), 1);
    EXPECT_EQ(abc.lastIndexOf(String(""), 9), 3);
    EXPECT_EQ(abc.lastIndexOf(abc, -1), -1);
    EXPECT_THROW(abc.indexOf(String()), Exception);
}

TEST(String, readsNumbers) {
    const struct {
        const char* text;
        bool isInteger;
        int integer;
        bool isDouble;
        double real;
    } cases[] = {
        {"42", true, 42, true, 42.0},      {"-7", true, -7, true, -7.0},
        {"+5", true, 5, true, 5.0},        {"", false, 0, true, 0.0},
        {"-", false, 0, true, 0.0},        {"12a", false, 12, false, 12.0},
        {"1.5e3", false, 1, true, 1500.0}, {"-2.50", false, -2, true, -2.5},
        {"1e", false, 1, true, 1.0},       {"3.x", false, 3, false, 3.0},
        {" 1", false, 0, false, 0.0},      {"4294967297", true, 1, true, 4294967297.0},
        {"0e999", false, 0, true, 0.0},    {"7\xC0\x80", true, 7, true, 7.0},
    };
    for (const auto& c : cases) {
        int n = -1;
        double x = -1.0;
        EXPECT_EQ(String(c.text).getInteger(n), c.isInteger) << c.text;
        EXPECT_EQ(n, c.integer) << c.text;
        EXPECT_EQ(String(c.text).getDouble(x), c.isDouble) << c.text;
        EXPECT_EQ(x, c.real) << c.text;
    }
}

TEST(String, writesNumbers) {
    EXPECT_TRUE(String::valueOf(true) == "T");
    EXPECT_TRUE(String::valueOf(2.5f) == "2.500000");
    EXPECT_TRUE(String::valueOf(2.5) == "2.500000e+00");
    EXPECT_TRUE(String::valueOf(-12LL) == "-12");
    EXPECT_TRUE(String::valueOf(static_cast<long long>(1ULL << 63)) == "-9223372036854775808");
}

TEST(String, changesTexts) {
    EXPECT_TRUE(String("a<b&c>\"").toXml() == "a&lt;b&amp;c&gt;&quot;");
    EXPECT_TRUE(String("a\xC3\xA9").toUpperCase() == "A\xC3\xA9");
    EXPECT_TRUE(String(L" \t\u3000x\u2028").trim() == "x");
    const String x("x");
    EXPECT_EQ(x.trim().utf8(), x.utf8());
    EXPECT_TRUE(String("  ").trim() == "");
}

TEST(String, convertsThroughCharacterSets) {
    const Ref<CharSet> utf8(new Utf8CharSet);
    const Ref<CharSet> escaped(new Utf16AsAsciiCharSet);
    const String smile("\xF0\x9F\x98\x80!", utf8.get());
    EXPECT_EQ(smile.length(), 3);
    EXPECT_STREQ(smile.toCharSet(utf8.get()).data(), "\xF0\x9F\x98\x80!");
    EXPECT_STREQ(smile.toCharSet(escaped.get()).data(), "\\d83d\\de00!");
    EXPECT_TRUE(String("\\00e9\\\\", escaped.get()) == "\xC3\xA9\\");
    // The text ends in the first half of a character, which must not hide the text's end.
    EXPECT_STREQ(smile.substring(0, 1).toCharSet(utf8.get()).data(), "?");
}

TEST(StringBuffer, appendsAnything) {
    StringBuffer b(16);
    b->append("0123456789abcdef");
    b->append("g");
    EXPECT_EQ(b->getCapacity(), 34);
    b->append(b->utf8());
    EXPECT_TRUE(b->equals("0123456789abcdefg0123456789abcdefg"));
    b->setLength(0);
    b->append_("%d:%s", 7, "x");
    b->append(ModelScore::fromRaw(384));
    EXPECT_TRUE(String(b) == "7:x1.500000");
    b->setLength(0);
    b->append_("%f", 1e300);
    EXPECT_EQ(b->getByteLength(), 308);
    b->setLength(0);
    b->setLength(3);
    EXPECT_TRUE(b->equals("\xC0\x80\xC0\x80\xC0\x80"));
    EXPECT_THROW(b->setLength(-1), IndexOutOfBoundsException);
}

TEST(StringCharacterIterator, entersTheTextAgainFromEitherEnd) {
    StringCharacterIterator it(
        "\xC3\xA9"
        "b");
    EXPECT_EQ(it.first(), 0xE9);
    EXPECT_EQ(it.next(), 'b');
    EXPECT_EQ(it.next(), 0);
    EXPECT_EQ(it.getPosition(), 2);
    EXPECT_EQ(it.previous(), 'b');
    EXPECT_EQ(it.previous(), 0xE9);
    EXPECT_EQ(it.previous(), 0);
    EXPECT_EQ(it.next(), 0xE9);
    EXPECT_THROW(it.setIndex(2), IllegalArgumentException);
    EXPECT_THROW(StringCharacterIterator("ab", 0, 3, 0), IndexOutOfBoundsException);
    StringCharacterIterator empty("");
    EXPECT_EQ(empty.first(), 0);
    EXPECT_EQ(empty.next(), 0);
}

TEST(CharSet, decodesPiecewise) {
    const struct {
        const char* bytes;
        int length;
        bool good;
        int consumed;
        unsigned c1, c2;
    } cases[] = {
        {"\xC0\x80", 2, true, 2, 0, 0}, {"\xF0\x9F\x98\x80", 4, true, 4, 0xD83D, 0xDE00},
        {"\x80", 1, false, 0, 0, 0},    {"\xF8", 1, false, 0, 0, 0},
        {"\xE3\x81", 2, true, 0, 0, 0}, {"\xE3\0\x81", 3, false, 0, 0, 0},
    };
    for (const auto& c : cases) {
        unsigned short c1 = 0, c2 = 0;
        int consumed = -1;
        EXPECT_EQ(Utf8CharSet().toUnicode(c.bytes, c.length, c1, c2, consumed), c.good);
        EXPECT_EQ(consumed, c.consumed);
        EXPECT_EQ(c1, c.c1);
        EXPECT_EQ(c2, c.c2);
    }
    unsigned short pending = 0;
    char out[4];
    int written = -1;
    EXPECT_TRUE(Utf8CharSet().fromUnicode(0xD83D, pending, out, 4, written));
    EXPECT_EQ(pending, 0xD83D);
    EXPECT_FALSE(Utf8CharSet().fromUnicode('A', pending, out, 4, written));
    EXPECT_EQ(pending, 0);
    EXPECT_EQ(written, 0);
}

}  // namespace
}  // namespace QEL
