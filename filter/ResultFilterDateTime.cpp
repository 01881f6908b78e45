/*
 * Merges recognised tokens such as 六, 月, 七, 日 into one token and writes that token in each
 * configured format. The two translate methods search for pairs of numeral and word, copy the
 * numerals, and only then combine the tokens. makeDateTimeForm fills the copies into one format
 * and leaves the script and zero padding of each number to appendNumeral. Tokens and kinds share
 * their indexes, so both must stay in step.
 */
#include "filter/Era.h"
#include "filter/IResult.h"
#include "filter/NumeralLists.h"
#include "filter/NumeralScript.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

constexpr std::wstring_view S_KANJI_NEN = L"年";
constexpr std::wstring_view S_KANJI_GATSU = L"月";
constexpr std::wstring_view S_KANJI_NICHI = L"日";
constexpr std::wstring_view S_KANJI_JI = L"時";
constexpr std::wstring_view S_KANJI_FUN = L"分";

/// Whether this token is a plain numeral and the next one the given word.
bool isNumeralWithWord(IResult* result, const List<int>& kinds, int token, std::wstring_view word) {
    // The date search also asks about token i - 2, which is negative near the start, hence the
    // lower bound.
    return token >= 0 && token + 1 < kinds.count() && kinds[token] == NumeralKind::kNumeral &&
           isText(result->getWrittenForm(token + 1, 0), word);
}

}  // namespace

void ResultFilter::appendNumeral(std::wstring_view recognized, int kind, int figure, String& out) {
    room_.spend(recognized.size());
    const bool isNumeral = kind >= NumeralKind::kDigits;
    // 5 and 9 select no script, so the recognised text is kept as it is.
    if (!isNumeral || figure < 1 || figure > 8 || figure == 5) {
        out += recognized;
        return;
    }

    String digits;
    if (kind == NumeralKind::kDigits) {
        String zenkaku;
        makeHankakuArabicNumeralAndZenkakuArabicNumeral(recognized, digits, zenkaku);
    } else {
        String numeral = recognized;
        removeOtherFigure(numeral, kind);
        makeHankakuArabicNumeral(numeral, digits);
        restoreOtherFigure(digits, kind, S_HANKAKU_ARABIC_NUMERAL);
    }

    const bool isOneFigure = digits.length() == 1;
    std::wstring_view script = S_HANKAKU_ARABIC_NUMERAL;
    // 2 depends on the length: a single figure becomes full-width, while 12 stays half-width.
    if (figure == 3 || figure == 7 || (figure == 2 && isOneFigure))
        script = S_ZENKAKU_ARABIC_NUMERAL;
    if (figure == 4 || figure == 8) script = S_KANJI_NUMERAL;
    // 6, 7 and 8 use the scripts of 1, 3 and 4 but pad a single figure, so 5 becomes 05 under 6.
    if (figure >= 6 && isOneFigure) out += getDigit(script, 0);
    appendInScript(digits, script, out);
}

// A placeholder is a letter followed by a figure from 1 to 9. With no year, "y1年m1月d1日" gives 5月3日
// for May 3, because 年 is dropped along with the empty y1.
String ResultFilter::makeDateTimeForm(std::wstring_view format, std::wstring_view letters,
                                      const String* values, const int* era) {
    String out;
    // If a value is missing, the text behind it is left out up to the next value.
    bool isWriting = true;
    for (std::size_t i = 0; i < format.size(); ++i) {
        const int figure = i + 1 < format.size() ? format[i + 1] - L'0' : 0;
        const std::size_t value = letters.find(format[i]);
        const bool isEra = era && format[i] == L'g';
        // Without an era pointer, as for times, g is plain text.
        if (figure < 1 || figure > 9 || (!isEra && value == std::wstring_view::npos)) {
            if (isWriting) out += format[i];
            continue;
        }
        ++i;
        isWriting = isEra ? *era >= 0 : !values[value].isEmpty();
        if (!isWriting) continue;
        if (isEra) {
            out += getEraName(*era, figure);
        } else {
            appendNumeral(values[value], NumeralKind::kNumeral, figure, out);
        }
    }
    room_.spend(format.size());
    return out;
}

void ResultFilter::translate_DateTranslation(IResult* result, List<int>& kinds,
                                             List<String>& units) {
    NumeralLists lists{kinds, units};
    for (int i = 0; i + 3 < kinds.count(); ++i) {
        if (!isNumeralWithWord(result, kinds, i, S_KANJI_GATSU) ||
            !isNumeralWithWord(result, kinds, i + 2, S_KANJI_NICHI))
            continue;

        int first = i;
        int era = -1;
        // The order must match the letters "ymd", since a letter's position is the index of its
        // value.
        String parts[] = {{}, result->getWrittenForm(i, 0), result->getWrittenForm(i + 2, 0)};
        if (isNumeralWithWord(result, kinds, i - 2, S_KANJI_NEN)) {
            first = i - 2;
            parts[0] = result->getWrittenForm(first, 0);
            if (first > 0) era = findEra(viewOf(result->getWrittenForm(first - 1, 0)));
            // The era name joins the merged range only if it was recognised; otherwise that token
            // stays separate.
            if (era >= 0) --first;
        }
        lists.combine(result, first, i + 3);
        const List<String>& formats = properties_.dateTranslationFormats;
        for (int j = 0; j < formats.count(); ++j)
            setForm(result, first, j, makeDateTimeForm(formats[j], L"ymd", parts, &era));
        // The merged token now stands at first, so the search resumes right behind it.
        i = first;
    }
}

void ResultFilter::translate_TimeTranslation(IResult* result, List<int>& kinds,
                                             List<String>& units) {
    NumeralLists lists{kinds, units};
    for (int i = 0; i + 3 < kinds.count(); ++i) {
        if (!isNumeralWithWord(result, kinds, i, S_KANJI_JI) ||
            !isNumeralWithWord(result, kinds, i + 2, S_KANJI_FUN))
            continue;

        const String parts[] = {result->getWrittenForm(i, 0), result->getWrittenForm(i + 2, 0)};
        lists.combine(result, i, i + 3);
        const List<String>& formats = properties_.timeTranslationFormats;
        for (int j = 0; j < formats.count(); ++j)
            setForm(result, i, j, makeDateTimeForm(formats[j], L"hm", parts, nullptr));
    }
}

}  // namespace filter
