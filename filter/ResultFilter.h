#pragma once

#include "filter/IResultFilter.h"
#include "filter/List.h"
#include "filter/NumeralForms.h"
#include "filter/Room.h"
#include "filter/String.h"

class IResult;

namespace filter {

class EnglishSpacing;
class Result;

/// The filter. Its steps work on a result through IResult alone, so that callers can hand in their
/// own; texts that they got from it are copied before they change it. Hidden, so that a host's
/// class of the same name can't take the place of its operations.
class __attribute__((visibility("hidden"))) ResultFilter final : public IResultFilter,
                                                                 private NumeralForms {
public:
    ResultFilter();

    int incrRefCount() override;
    int decrRefCount() override;
    int translate(const wchar_t* text, wchar_t* out, int len) override;
    int translate(IResult* result) override;
    int getPropertyCount() override;
    const wchar_t* getPropertyName(int index) override;
    const wchar_t* getProperty(const wchar_t* name) override;
    int setProperty(const wchar_t* name, const wchar_t* value) override;

private:
    /// Whether a written form is a filler, a word between percent signs. With the flag the
    /// properties that let fillers pass don't count.
    bool isFiller(std::wstring_view text, bool forceFullWidth) const;
    /// Whether a word is dropped when it stands inside a number.
    bool isDroppedInNumber(std::wstring_view text) const;
    /// Whether the output leaves out a written form.
    bool isDropped(std::wstring_view text) const;
    bool isJapanese() const;  ///< Or Chinese.
    bool checkSpaceInsertion(std::wstring_view left, std::wstring_view right,
                             EnglishSpacing& english) const;

    void translateInternal(Result* result);
    void translateJapanese(IResult* result, bool stopAtEmpty);
    void translate_SpaceInsertion(IResult* result);
    /// The steps for callers' results end at the first empty written form.
    void translate_UrlEncoding(IResult* result, bool stopAtEmpty);
    void translate_SpaceTranslation(IResult* result, bool stopAtEmpty);
    void translate_HankakuZenkakuSymbolTokenTranslation(IResult* result, bool stopAtEmpty);

    /// Whether the text after a numeral of so many units may be split off it.
    bool checkUnitString(std::wstring_view rest, int unitCount) const;
    void translate_NumeralKanjiCombination(IResult* result, List<int>& kinds, List<String>& units);
    /// Appends a numeral the way that a figure of a format asks for: 1 half-width, 3 full-width, 4
    /// kanji digits, 2 full-width if it has one figure, 6 to 8 as 1, 3 and 4 with a zero in front
    /// of a single figure, any other as recognised.
    void appendNumeral(std::wstring_view recognized, int kind, int figure, String& out);
    /// Writes a date or time. The letters stand for the values in their order, and g for the era
    /// (-1 for none), unless that is null.
    String makeDateTimeForm(std::wstring_view format, std::wstring_view letters,
                            const String* values, const int* era);
    void translate_DateTranslation(IResult* result, List<int>& kinds, List<String>& units);
    void translate_TimeTranslation(IResult* result, List<int>& kinds, List<String>& units);
    /// Makes a text the written form or a further alternative of a token.
    void setForm(IResult* result, int token, int alternative, const String& form);
    struct PatternMatch;
    struct PatternForm;
    /// Writes a match. With isCut, colons cut the text into several.
    List<PatternForm> makePatternForms(std::wstring_view format, const PatternMatch& match,
                                       bool isCut);
    void translate_PatternTranslation(IResult* result, List<int>& kinds, List<String>& units,
                                      const List<String>& pattern, const List<String>& formats);
    void translate_NumeralPatternTranslation(IResult* result, List<int>& kinds, List<String>& units,
                                             List<int>& preferences);
    void translate_NumeralKanjiTranslation(IResult* result, List<int>& kinds, List<String>& units,
                                           List<int>& preferences);

    struct Numeral;
    void translateNumeral(IResult* result, int token, const Numeral& numeral);
    /// The figures after a decimal point.
    void translateDecimals(IResult* result, int token, const Numeral& numeral);
    void translatePoint(IResult* result, int token, bool prefersZenkaku);
    void readSymbolPairs();
    /// The other form of a symbol that the list of pairs has in half-width or full-width form, or
    /// 0.
    wchar_t findCounterpart(wchar_t symbol, bool isHankaku) const;

    void translate_EnglishTranslation_1(IResult* result);
    void translate_EnglishNumeralCombination(IResult* result, List<int>& codes,
                                             List<String>& values);
    void translate_EnglishNumeralTranslation(IResult* result, const List<int>& codes,
                                             const List<String>& values);
    void translate_EnglishTranslation_2(IResult* result);

    void write(const Result& result);
    void writeFields(const struct ResultEntry& entry);
    void appendEscaped(std::wstring_view text);

    int refCount_ = 0;
    String output_;          // Of the last translation.
    String value_;           // Last returned by getProperty.
    String hankakuSymbols_;  // Pairs of symbols, for quick look-up.
    String zenkakuSymbols_;
    Room room_{0};  // Of the translation.
};

}  // namespace filter
