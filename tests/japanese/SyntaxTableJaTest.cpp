/*
 * Checks the conversion between hiragana, katakana and Latin letters, and the sorting of
 * characters into classes. convert() wraps the static conversion and gives UTF-8, so results can
 * be compared with plain texts. The first test walks through the katakana block by code point,
 * alone and followed by small kana, and compares both scripts in each direction; the others use
 * chosen texts.
 */
#include <gtest/gtest.h>

#include "japanese/util/SyntaxTableJa.h"

namespace QEL {
namespace {

// The target is h for hiragana, k for katakana and r for Latin letters. An unknown one, like x in
// a case below, gives hiragana.
std::string convert(const String& text, char target, bool expandLongVowels = false,
                    const char* separator = "") {
    return SyntaxTableJa::convertKana(text, static_cast<unsigned short>(target), separator,
                                      expandLongVowels)
        .utf8();
}

// Kana are compared by code points, since an editor may have replaced some in the table by others
// that look the same.
TEST(SyntaxTableJa, knowsEachKanaInBothScripts) {
    const char16_t small[] = {0x30A1, 0x30A3, 0x30A5, 0x30A7, 0x30A9, 0x30E3, 0x30E5, 0x30E7};
    // Katakana lie this far above their hiragana: カ is 0x30AB and か is 0x304B.
    constexpr int kToHiragana = 0x60;
    const auto text = [](std::initializer_list<int> characters) {
        std::wstring wide;
        for (int c : characters) wide += static_cast<wchar_t>(c);
        return String(wide.c_str());
    };
    std::string singles;
    std::string pairs;
    for (int c = 0x30A1; c <= 0x30FC; ++c) {
        const String one = text({c});
        const std::string romaji = convert(one, 'r');
        // Text that comes back unchanged has no Latin form and is listed as a hyphen, so each
        // position in the expected list still belongs to one code point.
        singles += (singles.empty() ? "" : " ") + (romaji == one.utf8() ? "-" : romaji);
        // Only the last kana have no hiragana.
        const bool hasHiragana = romaji != one.utf8() && c < 0x30F4;
        if (hasHiragana) {
            EXPECT_EQ(convert(one, 'h'), text({c - kToHiragana}).utf8()) << c;
            EXPECT_EQ(convert(text({c - kToHiragana}), 'k'), one.utf8()) << c;
        }
        for (int s : small) {
            // The separator follows each converted unit, so a pair that forms one unit has its
            // only space at the end: キャ gives "kya ", but two units give a space in the middle as
            // well. A first byte that is negative as a signed char belongs to a kana that wasn't
            // converted.
            const std::string pair = convert(text({c, s}), 'r', false, " ");
            if (pair.find(' ') != pair.size() - 1 || static_cast<signed char>(pair[0]) < 0)
                continue;
            pairs += (pairs.empty() ? "" : " ") + pair.substr(0, pair.size() - 1);
            // ヴ and the characters after it stay katakana, so in a pair like ヴァ only the small
            // kana changes.
            const int first = c < 0x30F4 ? c - kToHiragana : c;
            EXPECT_EQ(convert(text({c, s}), 'h'), text({first, s - kToHiragana}).utf8()) << c;
            EXPECT_EQ(convert(text({first, s - kToHiragana}), 'k'), text({c, s}).utf8()) << c;
        }
    }
    // Starts with ァ and ア, hence the doubled "a". ッ alone gives a question mark and ー a tilde.
    EXPECT_EQ(
        singles,
        "a a i i u u e e o o ka ga ki gi ku gu ke ge ko go sa za shi ji su zu se ze so zo ta "
        "da chi ji ? tsu du te de to do na ni nu ne no ha ba pa hi bi pi fu bu pu he be pe ho "
        "bo po ma mi mu me mo - ya - yu - yo ra ri ru re ro - wa i e wo N vu - - - - - - - ~");
    EXPECT_EQ(
        pairs,
        "ua ui ue uo kya kyu kyo gya gyu gyo she sha shu sho je ja ju jo zi che cha chu cho "
        "dza dzu jo tsa tsi tse ti tyu di dyu dxu nya nyu nyo hya hyu hyo bya byu byo pya pyu "
        "pyo fa fi fe fo fyu mya myu myo rya ryu ryo va vi ve vo vya vyu vyo");
}

TEST(SyntaxTableJa, convertsUnitsAndLeavesTheRest) {
    // Expanding replaces ー by the vowel it lengthens, as in "きゃあ", or by い after e, as in "け-い-".
    // It changes nothing for katakana or where no kana comes before, as in "abcー". In "か-ャ" the
    // lone small kana isn't converted and so gets no separator.
    const struct {
        const char* text;
        char target;
        bool expands;
        const char* separator;
        const char* converted;
    } cases[] = {
        {"キャー", 'h', true, "", "きゃあ"}, {"キャー", 'h', false, "", "きゃー"},
        {"キャー", 'k', true, "", "キャー"}, {"カー", 'r', false, " ", "ka ~ "},
        {"ゔぁ", 'k', false, "", "ヴァ"},    {"ゔ", 'h', false, "", "ヴ"},
        {"abcー", 'h', true, "", "abcー"},   {"ガッコウ、漢字 x", 'r', false, "", "ga?kou、漢字 x"},
        {"かャ", 'h', false, "-", "か-ャ"},  {"", 'h', true, "-", ""},
        {"ケー", 'h', true, "-", "け-い-"},  {"ふフ", 'x', true, "", "ふふ"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(convert(c.text, c.target, c.expands, c.separator), c.converted) << c.text;
    }
    EXPECT_EQ(convert(String(), 'h'), "");
}

TEST(SyntaxTableJa, tellsCharactersApart) {
    const Ref<SyntaxTableJa> table(new SyntaxTableJa);
    // Full-width Latin letters count as well, and so does empty text. A single kana, kanji or
    // full-width digit is enough to make the answer false.
    EXPECT_TRUE(table->isRomaji("Word ＡＺａｚ"));
    EXPECT_TRUE(table->isRomaji(""));
    for (const char* text : {"あ", "aア", "漢", "９"}) EXPECT_FALSE(table->isRomaji(text)) << text;
    // These are the ideographic space, the kanji for nine and the full-width zero.
    EXPECT_EQ(table->getClassOf(0x3000), SyntaxTable::WhiteSpace);
    EXPECT_EQ(table->getClassOf(0x4E5D), SyntaxTableJa::Numeral);
    EXPECT_EQ(table->getClassOf(0xFF10), SyntaxTableJa::Numeral);
}

}  // namespace
}  // namespace QEL
