#pragma once

#include "filter/List.h"
#include "filter/String.h"

namespace filter {

/// Token patterns and, at the same index, the formats that each is written in.
struct PatternList {
    List<List<String>> patterns;
    List<List<String>> formats;
};

/// What a host can set, each as a text under the name of its field with a capital first letter.
struct FilterProperties {
    FilterProperties();

    static int getCount();
    /// Counted from 1; empty for any other index.
    static const wchar_t* getName(int index);
    /// Returns whether the name is known and the value accepted. If not, nothing is changed.
    bool set(std::wstring_view name, std::wstring_view value);
    /// Empty for an unknown name.
    String get(std::wstring_view name) const;

    wchar_t delimiter;   // Between tokens.
    wchar_t delimiter2;  // Between alternatives.
    wchar_t delimiter3;  // Between fields.
    int maxDigitLength;
    int defaultCommaType;
    bool delimiterInsertionEnabled;
    bool delimiter2InsertionEnabled;
    bool numberTranslationEnabled;
    bool fillerDeletionEnabled;
    bool zenkakuFillerDeletionEnabled;
    int urlEncodingEnabled;  // Bits, see UrlEncoding.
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
