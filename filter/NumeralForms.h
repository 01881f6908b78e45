#pragma once

#include "filter/FilterProperties.h"
#include "filter/String.h"

namespace filter {

/// Changes the form of Japanese and Chinese numerals. "Keta kanji" are the kanji for place values:
/// the small ones 十, 百 and 千 within four figures, the large ones 万, 億 and 兆 between such
/// groups.
class NumeralForms {
public:
    /// The value of up to four figures written with small keta kanji, as in 三千五百. Figures that
    /// no keta kanji follows count bareMultiplier, in Chinese one place below the last keta kanji.
    int getFourFigureNumberFromKanjiNumeralWithFullKetaKanji(const wchar_t* s, int begin, int end,
                                                             int bareMultiplier) const;
    /// 三千五百 to 3500.
    void makeHankakuArabicNumeral(const String& kanji, String& out) const;
    /// 3500 to ３５００ and 三五〇〇, appended.
    void makeZenkakuArabicNumeral(const String& digits, String& out) const;
    void makeKanjiNumeral(const String& digits, String& out) const;
    /// 三五〇〇 to 3500 and ３５００. Other characters stay.
    void makeHankakuArabicNumeralAndZenkakuArabicNumeral(const String& kanjiDigits, String& hankaku,
                                                         String& zenkaku) const;
    /// 3500 to 3,500. Fewer than four figures leave the output as it is.
    void makeHankakuArabicNumeralWithComma(const String& digits, String& out) const;
    void makeZenkakuArabicNumeralWithComma(const String& digits, String& out) const;
    void makeKanjiNumeralWithComma(const String& digits, String& out) const;
    /// 12345678 to 1234万5678 and 1,234万5,678. No more than MaxDigitLength figures leave the
    /// outputs as they are.
    void makeHankakuArabicNumeralWithKetaKanji(const String& digits, String& keta,
                                               String& ketaComma) const;
    /// From the outputs of the above.
    void makeZenkakuArabicNumeralWithKetaKanji(const String& keta, String& out) const;
    void makeKanjiNumeralWithKetaKanji(const String& keta, String& out) const;
    void makeZenkakuArabicNumeralWithCommaAndKetaKanji(const String& ketaComma, String& out) const;
    void makeKanjiNumeralWithCommaAndKetaKanji(const String& ketaComma, String& out) const;

protected:
    FilterProperties properties_;

private:
    /// Between groups of figures: the one that is set, or the default.
    std::wstring_view getSeparator(std::wstring_view defaultSeparator) const;
};

}  // namespace filter
