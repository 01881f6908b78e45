#include <algorithm>
#include <vector>

#include "filter/IResult.h"
#include "filter/NumeralLists.h"
#include "filter/ResultFilter.h"
#include "filter/StringTokenizer.h"

namespace filter {

namespace {

/// Stands for a numeral in a pattern. A word with the same text counts as a numeral, too.
constexpr std::wstring_view kNumeralPlace = L"0";

/// Appends a pattern for each item. An item consists of the word before the numeral, a colon, and
/// the word behind the numeral; one of the words may be missing.
void makeSpecialTranslationPatternsString(String& out, const List<String>& items,
                                          std::wstring_view value) {
    for (int i = 0; i < items.count(); ++i) {
        const int colon = items[i].indexOf(L':');
        if (colon < 0 || items[i].length() == 1) continue;
        out += L' ';
        if (colon > 0) out += items[i].substring(0, colon + 1);
        out += value;
        if (colon + 1 < items[i].length()) out += items[i].substring(colon);
    }
}

/// Sets the preferences of all numerals in places that the pattern fits.
void applyPattern(IResult* result, const List<int>& kinds, const List<String>& units,
                  const List<String>& fields, const std::vector<int>& values,
                  List<int>& preferences) {
    std::vector<int> matched;  // The numerals found so far for the present place.
    int field = 0;             // The next field of the pattern.
    const auto startAgain = [&] {
        matched.clear();
        field = 0;
    };
    for (int t = 0; t < kinds.count(); ++t) {
        const wchar_t* form = result->getWrittenForm(t, 0);
        if (!form) return;
        if (preferences[t] != -1) {  // An earlier pattern has set it.
            startAgain();
            continue;
        }
        const int kind = kinds[t];
        const bool isNumeral = kind == NumeralKind::kDigits || kind == NumeralKind::kWithUnit ||
                               kind >= NumeralKind::kNumeral;
        if (isNumeral && fields[field] == kNumeralPlace) {
            matched.push_back(t);
            ++field;
            // The word behind the numeral may already belong to it as its unit.
            if (field + 1 == fields.count() && fields[field] == units[t]) ++field;
        } else if (fields[field] == form) {
            ++field;
        } else {
            if (field > 0) --t;  // The pattern may begin at this token.
            startAgain();
            continue;
        }
        if (field < fields.count()) continue;
        for (std::size_t i = 0; i < matched.size(); ++i)
            preferences[matched[i]] = values[std::min(i, values.size() - 1)];
        startAgain();
    }
}

}  // namespace

void ResultFilter::translate_NumeralPatternTranslation(IResult* result, List<int>& kinds,
                                                       List<String>& units,
                                                       List<int>& preferences) {
    preferences.ensureCapacity(kinds.count());
    for (int i = 0; i < kinds.count(); ++i) preferences.add(-1);

    const FilterProperties& p = properties_;
    String text = p.specialTranslationPatterns;
    makeSpecialTranslationPatternsString(text, p.arabicNumeralPreferenceTokenList, L"1");
    if (p.preferenceTokenListOrder == 0)
        makeSpecialTranslationPatternsString(text, p.kanjiNumeralPreferenceTokenList, L"4");
    makeSpecialTranslationPatternsString(text, p.kanjiNumeralWithFullKetaKanjiPreferenceTokenList,
                                         L"5");
    if (p.preferenceTokenListOrder != 0)
        makeSpecialTranslationPatternsString(text, p.kanjiNumeralPreferenceTokenList, L"4");

    StringTokenizer patterns(text, L' ');
    while (patterns.hasMoreTokens()) {
        StringTokenizer pieces(patterns.nextToken(), L':');
        List<String> fields;
        std::vector<int> values;
        while (pieces.hasMoreTokens()) {
            const std::wstring_view piece = pieces.nextToken();
            const int value = _wtoi(piece);
            if (value > 0) values.push_back(value);
            fields.add(value > 0 ? kNumeralPlace : piece);
        }
        if (!values.empty()) applyPattern(result, kinds, units, fields, values, preferences);
    }
}

}  // namespace filter
