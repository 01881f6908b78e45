/*
 * Converts numerals between figures, kanji and forms with separators. `makeHankakuArabicNumeral`
 * reads numerals with keta kanji into plain figures, group by group; the other conversions start
 * from figures. For the forms with large keta kanji, `makeHankakuArabicNumeralWithKetaKanji` must
 * run first, since the methods for other scripts only rewrite its two outputs. Some methods append
 * to `out`, others replace it or leave it alone, so a caller has to know which.
 */
#include "filter/NumeralForms.h"

#include <algorithm>

#include "filter/NumeralScript.h"

namespace filter {

namespace {

constexpr std::wstring_view S_KANJI_COMMA = L"，";
constexpr int kMaxGroupFigures = 6;

/// Writes the digits with a separator between each three of them, counted from the right.
void insertCommas(const String& digits, std::wstring_view separator, String& out) {
    if (digits.length() < 4) return;
    String separated;
    separated.ensureCapacity(2 * digits.length());
    for (int i = 0; i < digits.length(); ++i) {
        // 3500 has four figures: at i = 1, three are left, so the separator goes before the 5,
        // giving 3,500.
        if (i > 0 && (digits.length() - i) % 3 == 0) separated += separator;
        separated += digits[i];
    }
    out = std::move(separated);
}

}  // namespace

int NumeralForms::getFourFigureNumberFromKanjiNumeralWithFullKetaKanji(const wchar_t* s, int begin,
                                                                       int end,
                                                                       int bareMultiplier) const {
    const bool isChinese = properties_.language == L"zh";
    long long total = 0;
    int pending = 0;  // Figures that come before their keta kanji.
    int figures = 0;
    int multiplier = bareMultiplier;
    for (int i = begin; i < end; ++i) {
        const int place = s[i] == L'千' ? 1000 : s[i] == L'百' ? 100 : s[i] == L'十' ? 10 : 0;
        if (place > 0) {
            // A keta kanji without a figure before it counts once, so 十 is 10.
            total += std::max(pending, 1) * static_cast<long long>(place);
            pending = figures = 0;
            // In Chinese, 三千五 is 3500: after 千, a bare 五 counts hundreds. In other languages, the
            // multiplier is set back to 1 at the end, and the result is 3005.
            multiplier = place / 10;
            continue;
        }
        const int value = getKanjiDigit(s[i]);
        if (value < 0) break;
        // No valid group has more figures, and more would overflow.
        if (figures < kMaxGroupFigures) pending = pending * 10 + value;
        if (pending > 0) ++figures;
        // A zero ends the short form: even in Chinese, 三千〇五 is 3005.
        if (value == 0) multiplier = 1;
    }
    if (!isChinese) multiplier = 1;
    total += static_cast<long long>(pending) * multiplier;
    return static_cast<int>(std::min(total, 999999LL));
}

// Expects `out` to be empty, since an empty `out` is the sign that no group has been written yet.
void NumeralForms::makeHankakuArabicNumeral(const String& kanji, String& out) const {
    int next = 0;
    int multiplier = 1;
    const auto addGroup = [&](int value) {
        NumberBuffer buffer;
        const std::wstring_view digits = int2string(value, buffer);
        // Groups behind the first are filled to four figures, also those that are missing: 三億
        // gives 3, 0000 and 0000.
        if (!out.isEmpty())
            for (std::size_t n = digits.size(); n < 4; ++n) out += L'0';
        if (!out.isEmpty() || value > 0) out += digits;
    };
    for (const wchar_t keta : {L'兆', L'億', L'万'}) {
        const int found = kanji.indexOf(keta, next);
        int value = 0;
        if (found >= 0) {
            value = getFourFigureNumberFromKanjiNumeralWithFullKetaKanji(
                kanji.getText(), next, found, keta == L'兆' ? 1 : multiplier);
            next = found + 1;
            // In Chinese, a bare figure behind a large keta kanji counts thousands: 三万五 is 35000,
            // elsewhere 30005.
            multiplier = 1000;
        }
        addGroup(value);
    }
    addGroup(getFourFigureNumberFromKanjiNumeralWithFullKetaKanji(kanji.getText(), next,
                                                                  kanji.length(), multiplier));
    if (out.isEmpty()) out += L'0';
}

void NumeralForms::makeZenkakuArabicNumeral(const String& digits, String& out) const {
    appendInScript(digits, S_ZENKAKU_ARABIC_NUMERAL, out);
}

void NumeralForms::makeKanjiNumeral(const String& digits, String& out) const {
    appendInScript(digits, S_KANJI_NUMERAL, out);
}

void NumeralForms::makeHankakuArabicNumeralAndZenkakuArabicNumeral(const String& kanjiDigits,
                                                                   String& hankaku,
                                                                   String& zenkaku) const {
    // The outputs are cleared before the input is read, so `kanjiDigits` must be a separate
    // string. `zenkaku` is made from `hankaku`, which has to be finished first.
    hankaku.clear();
    for (int i = 0; i < kanjiDigits.length(); ++i) {
        const int value = getKanjiDigit(kanjiDigits[i]);
        hankaku += value < 0 ? kanjiDigits[i] : static_cast<wchar_t>(L'0' + value);
    }
    zenkaku.clear();
    appendInScript(hankaku, S_ZENKAKU_ARABIC_NUMERAL, zenkaku);
}

std::wstring_view NumeralForms::getSeparator(std::wstring_view defaultSeparator) const {
    const String& separator = properties_.numeralGroupingCharacter;
    return separator.isEmpty() ? defaultSeparator : std::wstring_view(separator);
}

void NumeralForms::makeHankakuArabicNumeralWithComma(const String& digits, String& out) const {
    insertCommas(digits, getSeparator(L","), out);
}

// Only the default separator differs from the method above. The figures keep the script they have,
// so they must come in the wanted one.
void NumeralForms::makeZenkakuArabicNumeralWithComma(const String& digits, String& out) const {
    insertCommas(digits, getSeparator(S_KANJI_COMMA), out);
}

void NumeralForms::makeKanjiNumeralWithComma(const String& digits, String& out) const {
    insertCommas(digits, getSeparator(S_KANJI_COMMA), out);
}

void NumeralForms::makeHankakuArabicNumeralWithKetaKanji(const String& digits, String& keta,
                                                         String& ketaComma) const {
    const int length = digits.length();
    if (properties_.maxDigitLength >= length) return;

    const std::wstring_view separator = getSeparator(L",");
    keta = digits;
    ketaComma = digits;
    int end = length;  // The end of the part that has no separators yet.
    constexpr std::wstring_view ketaKanji = L"万億兆";
    for (int group = 1; group <= 3 && length - 4 * group >= 1; ++group) {
        // With a `MaxDigitLength` of 8, the group for 万 is skipped: 123456789 becomes 1億23456789.
        if (group < properties_.maxDigitLength / 4) continue;
        const int pos = length - 4 * group;

        // Remove zeros at the beginning of a group, or the whole group if it is zero.
        int zeros = 0;
        // Also runs over the large keta kanji of an empty group. For 100000000, the first pass
        // leaves 10000万, and the second removes 0000万 and puts in 億, giving 1億.
        while (pos + zeros < keta.length() &&
               (keta[pos + zeros] < L'1' || keta[pos + zeros] > L'9'))
            ++zeros;
        keta.remove(pos, zeros);
        // The separators so far stand only among the figures of lower groups. Up to there both
        // strings are alike, so one count of zeros fits both.
        ketaComma.remove(pos, zeros);
        end -= zeros;

        while (end - pos >= 4) {
            end -= 3;
            ketaComma.insert(separator, end);
        }
        const std::wstring_view kanji = ketaKanji.substr(static_cast<std::size_t>(group) - 1, 1);
        keta.insert(kanji, pos);
        ketaComma.insert(kanji, pos);
        end = pos;
    }
    while (end > 3) {
        end -= 3;
        ketaComma.insert(separator, end);
    }
}

void NumeralForms::makeZenkakuArabicNumeralWithKetaKanji(const String& keta, String& out) const {
    out.clear();
    appendInScript(keta, S_ZENKAKU_ARABIC_NUMERAL, out);
}

void NumeralForms::makeKanjiNumeralWithKetaKanji(const String& keta, String& out) const {
    out.clear();
    appendInScript(keta, S_KANJI_NUMERAL, out);
}

void NumeralForms::makeZenkakuArabicNumeralWithCommaAndKetaKanji(const String& ketaComma,
                                                                 String& out) const {
    makeZenkakuArabicNumeralWithKetaKanji(ketaComma, out);
    // A grouping character set by the host is kept as it is; only the default comma is changed
    // into the wide one.
    if (properties_.numeralGroupingCharacter.isEmpty()) out.replace(L",", S_KANJI_COMMA);
}

void NumeralForms::makeKanjiNumeralWithCommaAndKetaKanji(const String& ketaComma,
                                                         String& out) const {
    makeKanjiNumeralWithKetaKanji(ketaComma, out);
    if (properties_.numeralGroupingCharacter.isEmpty()) out.replace(L",", S_KANJI_COMMA);
}

}  // namespace filter
