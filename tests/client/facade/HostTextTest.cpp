#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "base/CharSet.h"
#include "client/facade/HostText.h"
#include "client/runtime/Tools.h"

namespace {

constexpr char kGrin[] = "\xF0\x9F\x98\x80";  // U+1F600
constexpr char kGrinInside[] = "\xED\xA0\xBD\xED\xB8\x80";

template <class Char>
std::basic_string<Char> take(Char* text) {
    const std::unique_ptr<Char[]> owner(text);
    return text;
}

TEST(HostText, translatesBetweenHostAndEngine) {
    const struct {
        const char* host;
        const char* engine;
    } cases[] = {
        {"", ""},
        {"A\xC3\xA9\xE3\x81\x82", "A\xC3\xA9\xE3\x81\x82"},
        {kGrin, kGrinInside},
        {"\xC0\x80", "\xC0\x80"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(take(UTF8_to_ModifiedUTF8(c.host)), c.engine);
        EXPECT_EQ(take(ModifiedUTF8_to_UTF8(c.engine)), c.host);
    }
}

// Each invalid sequence becomes one question mark. Nothing is read behind the text's end.
TEST(HostText, replacesWhatIsMalformed) {
    const struct {
        const char* text;
        const char* expected;
    } cases[] = {
        {"a\xE3\x81", "a?"},         {"a\xF0\x9F\x98", "a?"}, {"\xE3\x81z", "?z"},
        {"\x80\x81z", "?z"},         {"\xC1\xBFz", "?z"},     {"\xE0\x80\xAFz", "?z"},
        {"\xF5\x80\x80\x80z", "?z"}, {"\xFFz", "?z"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(take(UTF8_to_ModifiedUTF8(c.text)), c.expected);
        EXPECT_EQ(take(ModifiedUTF8_to_UTF8(c.text)), c.expected);
    }
    EXPECT_EQ(take(ModifiedUTF8_to_UTF8("\xED\xA0\xBDz")), "?z");
    EXPECT_EQ(take(ModifiedUTF8_to_UTF8(kGrin)), "?");
}

TEST(HostText, translatesWideTexts) {
    const std::wstring units = {0x41, 0xE9, 0x3042, 0xD83D, 0xDE00};
    const std::string text = std::string("A\xC3\xA9\xE3\x81\x82") + kGrinInside;
    EXPECT_EQ(take(UTF16_to_ModifiedUTF8(units.c_str())), text);
    EXPECT_EQ(take(ModifiedUTF8_to_UTF16(text.c_str())), units);
}

class Ascii : public QEL::CharSet {
public:
    bool fromUnicode(unsigned short c, unsigned short&, char* out, int,
                     int& written) const override {
        if (c >= 0x80) return false;
        *out = static_cast<char>(c);
        written = 1;
        return true;
    }
    bool toUnicode(const char*, int, unsigned short&, unsigned short&, int&) const override {
        return false;
    }
};

TEST(HostText, translatesIntoOtherCharacterSets) {
    const QEL::Ref<QEL::CharSet> ascii(new Ascii);
    EXPECT_EQ(take(ModifiedUTF8_to_MBCS((kGrinInside + std::string("b")).c_str(), ascii.get())),
              "?b");
    EXPECT_EQ(take(ModifiedUTF8_to_MBCS("ab\xC3\xA9z", ascii.get())), "ab");
    EXPECT_EQ(toString("\xE9", nullptr), "\xE9");
    EXPECT_EQ(toString("\xE9", ascii.get()), "?");
}

TEST(Tools, takesLogarithms) {
    using ORV::Tools;
    EXPECT_EQ(Tools::floorLog2(0), 0);
    EXPECT_EQ(Tools::floorLog2(1), 0);
    EXPECT_EQ(Tools::floorLog2(1024), 10);
    EXPECT_EQ(Tools::floorLog2(0x7FFFFFFF), 30);
    EXPECT_EQ(Tools::ceilLog2(0), 0);
    EXPECT_EQ(Tools::ceilLog2(1024), 10);
    EXPECT_EQ(Tools::ceilLog2(1025), 11);
    EXPECT_EQ(Tools::logInt12(1000), 28293);
}

}  // namespace
