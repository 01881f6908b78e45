/*
 * Reads and writes the filter's settings as texts, all driven by one table. A row joins a name
 * with a pointer to the field and a default text. The constructor sends each default through
 * `assign`, the same path that `set` takes, and `get` goes back from the field to a text. Both
 * directions choose the conversion by the type of the field, so a new property of a known type
 * needs only a field and a row. The text that a host gave isn't kept: `get` builds it anew from
 * the field.
 */
#include "filter/FilterProperties.h"

#include <iterator>
#include <limits>
#include <type_traits>
#include <unordered_set>
#include <variant>

#include "filter/StringTokenizer.h"

namespace filter {

namespace {

using P = FilterProperties;

/// A property. The type of its field decides how its text is read and written.
struct Property {
    const wchar_t* name;
    // A further type here also needs a branch in `assign` and in `get`, since the last `else` in
    // both takes whatever is left, now `PatternList`.
    std::variant<wchar_t P::*, bool P::*, int P::*, String P::*, List<String> P::*,
                 PatternList P::*>
        field;
    // Must be a value that `assign` accepts. The constructor doesn't look at the result, so a
    // refused default would leave a character or number field without a value.
    const wchar_t* defaultValue;
    int min = std::numeric_limits<int>::min();  // The lowest value of an integer.
    int max = std::numeric_limits<int>::max();
};

// The order of the rows is the numbering that hosts see through `getName`: 1 is `Delimiter`, 4 is
// `MaxDigitLength`. A row put in between shifts the numbers behind it.
constexpr Property kProperties[] = {
    {L"Delimiter", &P::delimiter, L"|"},
    {L"Delimiter2", &P::delimiter2, L" "},
    {L"Delimiter3", &P::delimiter3, L":"},
    {L"MaxDigitLength", &P::maxDigitLength, L"4", 3},
    {L"DefaultCommaType", &P::defaultCommaType, L"2", 0, 4},
    {L"DelimiterInsertionEnabled", &P::delimiterInsertionEnabled, L"0"},
    {L"Delimiter2InsertionEnabled", &P::delimiter2InsertionEnabled, L"0"},
    {L"NumberTranslationEnabled", &P::numberTranslationEnabled, L"1"},
    {L"FillerDeletionEnabled", &P::fillerDeletionEnabled, L"1"},
    {L"ZenkakuFillerDeletionEnabled", &P::zenkakuFillerDeletionEnabled, L"0"},
    {L"UrlEncodingEnabled", &P::urlEncodingEnabled, L"2"},
    {L"SpaceTranslationEnabled", &P::spaceTranslationEnabled, L"1"},
    {L"SpaceInsertionEnabled", &P::spaceInsertionEnabled, L"1"},
    {L"SpaceInsertionRules", &P::spaceInsertionRules, LR"(\a:\a \d:\d \a:\z \z:\a \d:\a \a:\d)"},
    {L"NoSpaceInsertionBeforeDigitList", &P::noSpaceInsertionBeforeDigitList, L""},
    {L"NoSpaceInsertionAfterDigitList", &P::noSpaceInsertionAfterDigitList,
     L"m mm cm km g mg kg Hz KHz M B KB MB"},
    {L"NoCommaTokenList", &P::noCommaTokenList, L"才 歳 丁目 番地 年 月"},
    {L"CommaTokenList", &P::commaTokenList, L"日 時 分 つ 個 本"},
    {L"DependentTokenList", &P::dependentTokenList, L""},
    {L"IndependentTokenList", &P::independentTokenList, L""},
    {L"HankakuSymbolPreferenceEnabled", &P::hankakuSymbolPreferenceEnabled, L"0"},
    {L"HankakuZenkakuSymbolTokenList", &P::hankakuZenkakuSymbolTokenList,
     L".:． ,:， +:＋ -:－ =:＝ %:％ &:＆ (:（ ):） ~:～ <:＜ >:＞ ;:； "
     L"?:？ !:！ /:／ \\:￥ $:＄ #:＃ @:＠ *:＊ \":” ':’ [:［ ]:］"},
    {L"NumeralPreferenceMode", &P::numeralPreferenceMode, L"1", 1, 5},
    {L"OneFigureNumeralPreferenceMode", &P::oneFigureNumeralPreferenceMode, L"1", 0, 1},
    {L"SpecialKetaKanjiNumeralPreferenceMode", &P::specialKetaKanjiNumeralPreferenceMode, L"0", 0,
     3},
    {L"ArabicNumeralPreferenceTokenList", &P::arabicNumeralPreferenceTokenList, L""},
    {L"KanjiNumeralPreferenceTokenList", &P::kanjiNumeralPreferenceTokenList, L""},
    {L"KanjiNumeralWithFullKetaKanjiPreferenceTokenList",
     &P::kanjiNumeralWithFullKetaKanjiPreferenceTokenList, L""},
    {L"PreferenceTokenListOrder", &P::preferenceTokenListOrder, L"0", 0, 1},
    {L"NumeralDecimalCharacter", &P::numeralDecimalCharacter, L""},
    {L"NumeralGroupingCharacter", &P::numeralGroupingCharacter, L""},
    {L"DateTranslationEnabled", &P::dateTranslationEnabled, L"0"},
    {L"DateTranslationFormats", &P::dateTranslationFormats,
     L"g5y1年m1月d1日 g5y3年m3月d3日 g5y4年m4月d4日 g5y5年m5月d5日 g1y6/m6/d6 g3y7／m7／d7"},
    {L"TimeTranslationEnabled", &P::timeTranslationEnabled, L"0"},
    {L"TimeTranslationFormats", &P::timeTranslationFormats,
     L"h1時m1分 h3時m3分 h4時m4分 h5時m5分 h6:m6 h7：m7"},
    {L"SpecialTranslationPatterns", &P::specialTranslationPatterns, L""},
    {L"NumeralFillerTokenList", &P::numeralFillerTokenList, L""},
    {L"PatternList", &P::patternList, L"a:分の:b|a5分のb5 b1/a1 b2／a2"},
    {L"Language", &P::language, L"ja"},
    {L"KeepAttribute", &P::keepAttribute, L"0"},
};

const Property* findProperty(std::wstring_view name) {
    for (const Property& property : kProperties)
        if (name == property.name) return &property;
    return nullptr;
}

/// Cuts a text into a list. If the separator is a blank, repeated items are left out.
List<String> readList(std::wstring_view text, wchar_t separator) {
    List<String> list;
    // Holds views into `text`, not copies. Only lists cut at blanks are checked for repeats: "m mm
    // m" becomes m, mm. In a list cut at | the position counts, and leaving out a second, equal
    // list of formats would pair the patterns behind it wrongly.
    std::unordered_set<std::wstring_view> known;
    StringTokenizer items(text, separator);
    while (items.hasMoreTokens()) {
        const std::wstring_view item = items.nextToken();
        if (!item.empty() && (separator != L' ' || known.insert(item).second)) list.add(item);
    }
    return list;
}

// The pieces between | are in turn a pattern and its formats. The default "a:分の:b|a5分のb5 b1/a1
// b2／a2" gives one pattern of three tokens, a, 分の and b, with three formats at the same index.
PatternList readPatternList(std::wstring_view text) {
    PatternList list;
    const List<String> pieces = readList(text, L'|');
    // A last pattern without formats behind it is left out.
    for (int i = 0; i + 1 < pieces.count(); i += 2) {
        List<String> formats = readList(pieces[i + 1], L' ');
        // Skips the pair before its pattern is added, so `patterns` and `formats` stay equally
        // long. Formats made of blanks alone end here.
        if (formats.isEmpty()) continue;
        list.patterns.add(readList(pieces[i], L':'));
        list.formats.add(std::move(formats));
    }
    return list;
}

void appendList(String& text, const List<String>& list, wchar_t separator) {
    for (int i = 0; i < list.count(); ++i) {
        if (i > 0) text += separator;
        text += list[i];
    }
}

// Converts the text by the type of the field. A refusal returns before the field is written, so
// the old value stays.
bool assign(FilterProperties& properties, const Property& property, std::wstring_view value) {
    return std::visit(
        [&](auto field) {
            auto& target = properties.*field;
            using T = std::remove_reference_t<decltype(target)>;
            if constexpr (std::is_same_v<T, wchar_t>) {
                // An empty value is refused too, so a delimiter can be replaced but not removed.
                if (value.size() != 1) return false;
                target = value[0];
            } else if constexpr (std::is_same_v<T, bool>) {
                // Any number but 0 switches on, and only that is kept: a "2" that was set comes
                // back from `get` as "1".
                target = _wtoi(value) != 0;
            } else if constexpr (std::is_same_v<T, int>) {
                const int number = _wtoi(value);
                // With its minimum of 3, `MaxDigitLength` refuses "2" and keeps what it had.
                if (number < property.min || number > property.max) return false;
                target = number;
            } else if constexpr (std::is_same_v<T, String>) {
                target = String(value);
            } else if constexpr (std::is_same_v<T, List<String>>) {
                target = readList(value, L' ');
            } else {
                target = readPatternList(value);
            }
            return true;
        },
        property.field);
}

}  // namespace

FilterProperties::FilterProperties() {
    for (const Property& property : kProperties) assign(*this, property, property.defaultValue);
}

int FilterProperties::getCount() { return static_cast<int>(std::size(kProperties)); }

const wchar_t* FilterProperties::getName(int index) {
    return index >= 1 && index <= getCount() ? kProperties[index - 1].name : L"";
}

bool FilterProperties::set(std::wstring_view name, std::wstring_view value) {
    const Property* property = findProperty(name);
    return property && assign(*this, *property, value);
}

String FilterProperties::get(std::wstring_view name) const {
    String text;
    const Property* property = findProperty(name);
    if (!property) return text;

    std::visit(
        [&](auto field) {
            const auto& value = this->*field;
            using T = std::remove_cvref_t<decltype(value)>;
            if constexpr (std::is_same_v<T, wchar_t>) {
                text += value;
            } else if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, int>) {
                NumberBuffer digits;
                text += int2string(value, digits);
            } else if constexpr (std::is_same_v<T, String>) {
                text = value;
            } else if constexpr (std::is_same_v<T, List<String>>) {
                appendList(text, value, L' ');
            } else {
                // Writes patterns and formats in turn, the form that `readPatternList` takes, with
                // no | at the end.
                for (int i = 0; i < value.patterns.count(); ++i) {
                    if (i > 0) text += L'|';
                    appendList(text, value.patterns[i], L':');
                    text += L'|';
                    appendList(text, value.formats[i], L' ');
                }
            }
        },
        property->field);
    return text;
}

}  // namespace filter
