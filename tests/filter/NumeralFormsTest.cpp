/*
 * Checks the conversions between numeral scripts one by one, without running a filter. Kanji are
 * read to plain digits, digits are split at units such as 万 and 億, and separators are put in for
 * each script. Results are returned through String arguments, and an empty result means that the
 * conversion has no separate form to offer. Each case builds a new Forms object with a single
 * property set, so no setting carries over to the next.
 */
#include "filter/NumeralForms.h"
#include "filter/Translation.h"

using namespace filter;

namespace {

struct Forms : NumeralForms {
    // Sets the property in the inherited properties_ before a conversion can read it. The check is
    // an EXPECT because the fatal ASSERT macros can't be used in a constructor.
    Forms(const wchar_t* property, const std::wstring& value) {
        EXPECT_TRUE(properties_.set(property, value));
    }
};

}  // namespace

TEST(NumeralForms, readsKanji) {
    // In Chinese a last digit counts for the next lower unit, so 三千五 is 3500, while in Japanese it
    // is 3005. A 零 in between cancels this: 三千零五 is 3005. Digits without units are read by
    // position, and an empty text gives 0.
    const struct {
        const wchar_t* language;
        const wchar_t* kanji;
        const wchar_t* digits;
    } cases[] = {
        {L"ja", L"千二百三十四", L"1234"},
        {L"ja", L"一億二千三百四十五万六千七百八十九", L"123456789"},
        {L"ja", L"十万", L"100000"},
        {L"ja", L"三百億", L"30000000000"},
        {L"ja", L"五千万", L"50000000"},
        {L"ja", L"〇", L"0"},
        {L"ja", L"", L"0"},
        {L"ja", L"一二三", L"123"},
        {L"ja", L"一兆五", L"1000000000005"},
        {L"ja", L"三千五", L"3005"},
        {L"ja", L"一万五", L"10005"},
        {L"zh", L"三千五", L"3500"},
        {L"zh", L"三百五", L"350"},
        {L"zh", L"二十一", L"21"},
        {L"zh", L"三千零五", L"3005"},
        {L"zh", L"一万五", L"15000"},
        {L"zh", L"两千幺", L"2100"},
        {L"ja", L"一二三四五六七八九一二三四五六七八九", L"123456"},
    };
    for (const auto& c : cases) {
        const Forms forms(L"Language", c.language);
        String digits;
        forms.makeHankakuArabicNumeral(c.kanji, digits);
        EXPECT_EQ(utf8(digits), utf8(c.digits)) << c.language << " " << utf8(c.kanji);
    }
}

TEST(NumeralForms, insertsKetaKanji) {
    // Up to maxDigitLength digits may stand without a unit. With 4, 123456789 becomes 1億2345万6789,
    // with 8 only 1億23456789. Groups of zeros are left out and leading zeros dropped, so 100000001
    // gives 1億1. 兆 is the highest unit, and larger numbers just get more digits before it. Commas
    // are counted anew within each group.
    const struct {
        int maxDigitLength;
        const wchar_t* digits;
        const wchar_t* keta;
        const wchar_t* ketaComma;
    } cases[] = {
        {4, L"123456789", L"1億2345万6789", L"1億2,345万6,789"},
        {4, L"100000000", L"1億", L"1億"},
        {4, L"100001234", L"1億1234", L"1億1,234"},
        {4, L"100000001", L"1億1", L"1億1"},
        {4, L"100000100", L"1億100", L"1億100"},
        {4, L"12340000", L"1234万", L"1,234万"},
        {4, L"1200000000", L"12億", L"12億"},
        {4, L"10000000000000000", L"10000兆", L"10,000兆"},
        {4, L"12345678901234567", L"12345兆6789億123万4567", L"12,345兆6,789億123万4,567"},
        {8, L"123456789", L"1億23456789", L"1億23,456,789"},
        {8, L"12340000", L"", L""},
        {4, L"1234", L"", L""},
        {3, L"1234", L"1234", L"1,234"},
    };
    for (const auto& c : cases) {
        const Forms forms(L"MaxDigitLength", std::to_wstring(c.maxDigitLength));
        String keta;
        String ketaComma;
        forms.makeHankakuArabicNumeralWithKetaKanji(c.digits, keta, ketaComma);
        EXPECT_EQ(utf8(keta), utf8(c.keta));
        EXPECT_EQ(utf8(ketaComma), utf8(c.ketaComma));
    }
}

TEST(NumeralForms, changesScriptsAndInsertsSeparators) {
    // Takes the conversion as a member pointer, so that one helper serves each script. An empty
    // separator means the usual comma, which is widened together with the digits. If another
    // character is set, both it and any comma in the text are copied as they are.
    const auto check = [](const wchar_t* separator, auto make, const wchar_t* text,
                          const wchar_t* expected) {
        const Forms forms(L"NumeralGroupingCharacter", separator);
        String out;
        (forms.*make)(text, out);
        EXPECT_EQ(utf8(out), utf8(expected)) << utf8(text);
    };
    check(L"", &NumeralForms::makeHankakuArabicNumeralWithComma, L"1234567", L"1,234,567");
    check(L"'", &NumeralForms::makeHankakuArabicNumeralWithComma, L"1234567", L"1'234'567");
    check(L"", &NumeralForms::makeHankakuArabicNumeralWithComma, L"999", L"");
    check(L"", &NumeralForms::makeZenkakuArabicNumeralWithComma, L"１２３４", L"１，２３４");
    check(L"", &NumeralForms::makeKanjiNumeralWithComma, L"一二三四", L"一，二三四");
    check(L"", &NumeralForms::makeZenkakuArabicNumeralWithCommaAndKetaKanji, L"1,234万5,678",
          L"１，２３４万５，６７８");
    check(L"'", &NumeralForms::makeZenkakuArabicNumeralWithCommaAndKetaKanji, L"1'234万5,678",
          L"１'２３４万５,６７８");
    check(L"", &NumeralForms::makeKanjiNumeralWithCommaAndKetaKanji, L"1億2,345万",
          L"一億二，三四五万");
}
