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

/// The filter. Its steps use a result only through `IResult`, so that callers can pass results of
/// their own. They copy a text before changing the result that it came from. The class is hidden,
/// so that a host's class of the same name can't replace its functions.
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
    /// Whether the text is a filler, which is a word between percent signs. With `forceFullWidth`,
    /// this is true even if a property lets the filler pass.
    bool isFiller(std::wstring_view text, bool forceFullWidth) const;
    /// Whether the word is left out when it stands inside a number.
    bool isDroppedInNumber(std::wstring_view text) const;
    /// Whether the output leaves out this written form.
    bool isDropped(std::wstring_view text) const;
    bool isJapanese() const;  ///< True for Chinese, too.
    bool checkSpaceInsertion(std::wstring_view left, std::wstring_view right,
                             EnglishSpacing& english) const;

    void translateInternal(Result* result);
    void translateJapanese(IResult* result, bool stopAtEmpty);
    void translate_SpaceInsertion(IResult* result);
    /// With `stopAtEmpty`, which is set for results of callers, these steps end at the first empty
    /// written form.
    void translate_UrlEncoding(IResult* result, bool stopAtEmpty);
    void translate_SpaceTranslation(IResult* result, bool stopAtEmpty);
    void translate_HankakuZenkakuSymbolTokenTranslation(IResult* result, bool stopAtEmpty);

    /// Whether the text behind a numeral may be made a token of its own. The numeral has
    /// `unitCount` units.
    bool checkUnitString(std::wstring_view rest, int unitCount) const;
    void translate_NumeralKanjiCombination(IResult* result, List<int>& kinds, List<String>& units);
    /// Appends a numeral in the form that a format asks for by a figure: 1 half-width, 3
    /// full-width, 4 kanji digits, 2 full-width only if it has a single digit. 6 to 8 are the same
    /// as 1, 3 and 4, but with a zero before a single digit. With any other figure, the numeral is
    /// written as it was recognised.
    void appendNumeral(std::wstring_view recognized, int kind, int figure, String& out);
    /// Writes a date or time. In the format, each of `letters` stands for the value at the same
    /// index, and g for the era. `era` is null when there can't be one, and points to -1 when it is
    /// missing.
    String makeDateTimeForm(std::wstring_view format, std::wstring_view letters,
                            const String* values, const int* era);
    void translate_DateTranslation(IResult* result, List<int>& kinds, List<String>& units);
    void translate_TimeTranslation(IResult* result, List<int>& kinds, List<String>& units);
    /// Sets the written form of a token's alternative, or adds an alternative.
    void setForm(IResult* result, int token, int alternative, const String& form);
    struct PatternMatch;
    struct PatternForm;
    /// Writes the tokens that a pattern has matched. With `isCut`, the text is cut at colons.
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
    /// Converts the figures behind a decimal point.
    void translateDecimals(IResult* result, int token, const Numeral& numeral);
    void translatePoint(IResult* result, int token, bool prefersZenkaku);
    void readSymbolPairs();
    /// The list of pairs has symbols in half-width and full-width form. Returns the other form of a
    /// symbol, or 0.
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
    String output_;          // The output of the last translation.
    String value_;           // The text that `getProperty` has returned last.
    String hankakuSymbols_;  // The pairs of symbols as two texts, which can be searched fast.
    String zenkakuSymbols_;
    Room room_{0};  // Limits the output of the present translation.
};

}  // namespace filter
