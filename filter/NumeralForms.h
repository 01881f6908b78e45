#pragma once

#include "filter/FilterProperties.h"
#include "filter/String.h"

namespace filter {

/// Converts Japanese and Chinese numerals. "Keta kanji" are the kanji for place values. The small
/// ones 十, 百 and 千 stand within groups of four figures, the large ones 万, 億 and 兆 between the
/// groups.
class NumeralForms {
public:
    /// Returns the value of up to four figures with small keta kanji, such as 三千五百. Figures
    /// without a keta kanji behind them are multiplied by `bareMultiplier`; in Chinese, they count
    /// one place below the last keta kanji.
    int getFourFigureNumberFromKanjiNumeralWithFullKetaKanji(const wchar_t* s, int begin, int end,
                                                             int bareMultiplier) const;
    /// Turns 三千五百 into 3500.
    void makeHankakuArabicNumeral(const String& kanji, String& out) const;
    /// Turn 3500 into ３５００ and 三五〇〇, and append that to `out`.
    void makeZenkakuArabicNumeral(const String& digits, String& out) const;
    void makeKanjiNumeral(const String& digits, String& out) const;
    /// Turns 三五〇〇 into 3500 and ３５００. Other characters stay as they are.
    void makeHankakuArabicNumeralAndZenkakuArabicNumeral(const String& kanjiDigits, String& hankaku,
                                                         String& zenkaku) const;
    /// Turns 3500 into 3,500. If there are fewer than four figures, doesn't change `out`.
    void makeHankakuArabicNumeralWithComma(const String& digits, String& out) const;
    void makeZenkakuArabicNumeralWithComma(const String& digits, String& out) const;
    void makeKanjiNumeralWithComma(const String& digits, String& out) const;
    /// Turns 12345678 into 1234万5678 and 1,234万5,678. If there are no more than `MaxDigitLength`
    /// figures, doesn't change the outputs.
    void makeHankakuArabicNumeralWithKetaKanji(const String& digits, String& keta,
                                               String& ketaComma) const;
    /// These take the outputs of the functions above.
    void makeZenkakuArabicNumeralWithKetaKanji(const String& keta, String& out) const;
    void makeKanjiNumeralWithKetaKanji(const String& keta, String& out) const;
    void makeZenkakuArabicNumeralWithCommaAndKetaKanji(const String& ketaComma, String& out) const;
    void makeKanjiNumeralWithCommaAndKetaKanji(const String& ketaComma, String& out) const;

protected:
    FilterProperties properties_;

private:
    /// The separator between groups of figures: that of the properties, or the default.
    std::wstring_view getSeparator(std::wstring_view defaultSeparator) const;
};

}  // namespace filter
