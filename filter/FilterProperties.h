#pragma once

#include "filter/List.h"
#include "filter/String.h"

namespace filter {

/// Patterns of tokens. `formats` has, at the same index, the formats in which a pattern can be
/// written.
struct PatternList {
    List<List<String>> patterns;
    List<List<String>> formats;
};

/// The properties that a host can set. Each has the name of its field, with a capital first letter,
/// and its value is given as a text.
struct FilterProperties {
    FilterProperties();

    static int getCount();
    /// The name of a property, counted from 1. Empty when there is no such property.
    static const wchar_t* getName(int index);
    /// Sets a property. Returns false, and changes nothing, when the name is unknown or the value
    /// isn't allowed.
    bool set(std::wstring_view name, std::wstring_view value);
    /// Returns an empty text for an unknown name.
    String get(std::wstring_view name) const;

    wchar_t delimiter;   // Stands between tokens.
    wchar_t delimiter2;  // Stands between the alternatives of a token.
    wchar_t delimiter3;  // Stands between the fields of an alternative.
    int maxDigitLength;
    int defaultCommaType;
    bool delimiterInsertionEnabled;
    bool delimiter2InsertionEnabled;
    bool numberTranslationEnabled;
    bool fillerDeletionEnabled;
    bool zenkakuFillerDeletionEnabled;
    int urlEncodingEnabled;  // A sum of bits, see `kEncodeWrittenForms` in ResultFilter.cpp.
    bool spaceTranslationEnabled;
    bool spaceInsertionEnabled;
    List<String> spaceInsertionRules;
    List<String> noSpaceInsertionBeforeDigitList;
    List<String> noSpaceInsertionAfterDigitList;
    List<String> noCommaTokenList;
    List<String> commaTokenList;
    List<String> dependentTokenList;
    List<String> independentTokenList;
    bool hankakuSymbolPreferenceEnabled;
    List<String> hankakuZenkakuSymbolTokenList;
    int numeralPreferenceMode;
    int oneFigureNumeralPreferenceMode;
    int specialKetaKanjiNumeralPreferenceMode;
    List<String> arabicNumeralPreferenceTokenList;
    List<String> kanjiNumeralPreferenceTokenList;
    List<String> kanjiNumeralWithFullKetaKanjiPreferenceTokenList;
    int preferenceTokenListOrder;
    String numeralDecimalCharacter;
    String numeralGroupingCharacter;
    bool dateTranslationEnabled;
    List<String> dateTranslationFormats;
    bool timeTranslationEnabled;
    List<String> timeTranslationFormats;
    String specialTranslationPatterns;
    List<String> numeralFillerTokenList;
    PatternList patternList;
    String language;
    bool keepAttribute;
};

}  // namespace filter
