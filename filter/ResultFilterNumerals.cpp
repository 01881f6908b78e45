/*
 * Turns each recognised numeral into a ranked list of written forms in half-width, full-width and
 * kanji figures. The entry method walks the tokens once, settles a preference and a comma type per
 * numeral, joins a following unit token to it, and hands it to one of two paths. Whole numbers
 * fill a table of forms that is read out in the preferred order; decimals get two forms and may
 * also reorder the point in front of them. `kinds`, `units` and `preferences` run parallel to the
 * tokens, so `preferences` must already have an entry for each token.
 */
#include <algorithm>

#include "filter/IResult.h"
#include "filter/NumeralLists.h"
#include "filter/NumeralScript.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

// Which forms of a numeral are offered first. Values from 10 on also contain a comma type, as their
// last figure.
enum Preference {
    kPreferHankaku = 1,
    kPreferZenkakuFigure = 2,  // Half-width, but full-width if there is a single figure.
    kPreferZenkaku = 3,
    kPreferKanji = 4,
    kPreferRecognized = 5,
};

enum Row { kHankakuRow, kZenkakuRow, kKanjiRow, kRows };
enum Column { kPlain, kComma, kKeta, kCommaKeta, kMillions, kColumns };

// Must keep the order of `Row`, since `translateNumeral` looks up the script of a table row by its
// index.
constexpr std::wstring_view kScripts[kRows] = {S_HANKAKU_ARABIC_NUMERAL, S_ZENKAKU_ARABIC_NUMERAL,
                                               S_KANJI_NUMERAL};
// The index names the script that comes first; the other two follow in the order of `Row`.
constexpr Row kRowOrders[kRows][kRows] = {{kHankakuRow, kZenkakuRow, kKanjiRow},
                                          {kZenkakuRow, kHankakuRow, kKanjiRow},
                                          {kKanjiRow, kHankakuRow, kZenkakuRow}};
constexpr int kCommaTypes = 4;  // Type 4 stands for one of the last two types.
// Indexed by the lowest bit of the keta kanji mode, then by comma type. Types 0 and 1 start
// without keta kanji, 2 and 3 with them; odd types put each comma form before its counterpart. The
// second table moves the millions ahead of the other keta forms.
constexpr Column kColumnOrders[2][kCommaTypes][kColumns] = {
    {{kPlain, kComma, kKeta, kCommaKeta, kMillions},
     {kComma, kPlain, kCommaKeta, kKeta, kMillions},
     {kKeta, kCommaKeta, kMillions, kPlain, kComma},
     {kCommaKeta, kKeta, kMillions, kComma, kPlain}},
    {{kPlain, kComma, kMillions, kKeta, kCommaKeta},
     {kComma, kPlain, kMillions, kCommaKeta, kKeta},
     {kMillions, kKeta, kCommaKeta, kPlain, kComma},
     {kMillions, kCommaKeta, kKeta, kComma, kPlain}}};

/// Whether the first group of the number, before its large keta kanji, has four figures.
bool hasFourFigureGroup(std::wstring_view digits) {
    while (digits.size() > 4 && digits.ends_with(L"0000")) digits.remove_suffix(4);
    // "12340000" is cut to "1234" and passes; "120000" is cut to "12" and fails, as does "12345",
    // which has no zeros to cut.
    return digits.size() == 4;
}

/// Makes single figures full-width. Figures with separators between them count as one number.
void widenSingleFigures(String& text, std::wstring_view separators) {
    const auto isInRun = [&](wchar_t c) {
        return (c >= L'0' && c <= L'9') || separators.find(c) != std::wstring_view::npos;
    };
    String widened;
    for (int i = 0; i < text.length();) {
        int end = i + 1;
        if (isInRun(text[i]))
            while (end < text.length() && isInRun(text[end])) ++end;
        const std::wstring_view run = text.substring(i, end);
        // Without separators, "3万5000" splits into "3", "万" and "5000", so the 3 is widened and
        // 5000 is kept. A lone character that is not a figure takes the first branch, too.
        if (run.size() == 1) {
            appendInScript(run, S_ZENKAKU_ARABIC_NUMERAL, widened);
        } else {
            widened += run;
        }
        i = end;
    }
    text = std::move(widened);
}

// Drops the underscore directly behind the leading kanji figures, so "二十_日" becomes "二十日". Forms
// that start with anything else, or have other text before the underscore, stay as they are. The
// loop ends at the first missing alternative.
void removePendingUnderLineCharacter(IResult* result, int token, int firstAlternative) {
    for (int a = firstAlternative; const wchar_t* form = result->getWrittenForm(token, a); ++a) {
        const std::wstring_view text = form;
        if (text.find(L'_') == std::wstring_view::npos) continue;
        const std::size_t end = text.find_first_not_of(L"一二三四五六七八九十百千、");
        if (end == 0 || end == std::wstring_view::npos || text[end] != L'_') continue;
        String changed = text;
        changed.remove(static_cast<int>(end), 1);
        result->setWrittenForm(token, a, changed.getText());
    }
}

/// Inserts alternatives with the confidence, times and spoken form of the token's first
/// alternative.
class FormInserter {
public:
    // Reads the values once, before any insertion, because inserting at position 0 moves the
    // alternative they come from.
    FormInserter(IResult* result, int token)
        : result_(result),
          token_(token),
          confidence_(result->getConfidence(token, 0)),
          startTime_(result->getStartTime(token, 0)),
          endTime_(result->getEndTime(token, 0)),
          spokenForm_(result->getSpokenForm(token, 0)) {}

    void insert(int alternative, const String& form) {
        result_->insertAlternative(token_, alternative, form.getText(), confidence_, startTime_,
                                   endTime_, spokenForm_.getText(), nullptr);
    }

private:
    IResult* result_;
    int token_;
    float confidence_;
    int startTime_;
    int endTime_;
    String spokenForm_;
};

}  // namespace

/// A numeral that is being converted.
struct ResultFilter::Numeral {
    int kind;
    // Read before a unit token is merged, so it remains `kUnit` after that token is gone.
    int nextKind;      // The kind of the token behind it.
    int preference;    // A value of `Preference`; others count as `kPreferRecognized`.
    int commaType;     // A row of `kColumnOrders`, or 4.
    bool isBeforeYen;  // Whether "yen" follows, in the same token or the next one.
    String unit;       // Appended to every form.
};

void ResultFilter::translate_NumeralKanjiTranslation(IResult* result, List<int>& kinds,
                                                     List<String>& units, List<int>& preferences) {
    NumeralLists lists{kinds, units, &preferences};
    for (int i = 0; i < kinds.count(); ++i) {
        const int kind = kinds[i];
        // These tokens get no new forms. Alternative 0 is left untouched except for
        // `kApartApproximate`, where it is cleaned as well.
        if (kind < NumeralKind::kDigits) {
            removePendingUnderLineCharacter(result, i,
                                            kind == NumeralKind::kApartApproximate ? 0 : 1);
            continue;
        }

        Numeral numeral{kind,
                        lists.getKind(i + 1),
                        preferences[i],
                        properties_.defaultCommaType,
                        isText(result->getWrittenForm(i + 1, 0), L"円"),
                        {}};
        // A preference of 42 gives comma type 2 and preference 4. A last figure above 4 is dropped
        // and the default comma type stays.
        if (numeral.preference >= 10) {
            const int commaType = numeral.preference % 10;
            if (commaType <= kCommaTypes) numeral.commaType = commaType;
            numeral.preference /= 10;
        } else if (numeral.preference == -1) {
            // No pattern has set a preference (-1). Inexact numerals then keep the recognised form
            // in front instead of following the general setting.
            const bool isInexact =
                kind == NumeralKind::kBeforeApproximate || kind >= NumeralKind::kApproximate;
            numeral.preference = isInexact ? kPreferRecognized : properties_.numeralPreferenceMode;
        }
        // Overrides even a preference set by a pattern, but a comma type taken from that pattern
        // still counts.
        if (kind == NumeralKind::kWithUnit) numeral.preference = kPreferRecognized;

        if (!units[i].isEmpty()) {
            // The unit can switch commas off (1 becomes 0; 3 and 4 become 2) or on (0 becomes 1; 2
            // and 4 become 3). Whether keta kanji come first does not change, and type 4 is
            // settled here. The list without commas wins if a unit is in both.
            int& type = numeral.commaType;
            if (contains(properties_.noCommaTokenList, units[i])) {
                type = type == 1 ? 0 : std::min(type, 2);
            } else if (contains(properties_.commaTokenList, units[i])) {
                type = type < 2 ? 1 : 3;
            }
        }
        if (numeral.nextKind == NumeralKind::kUnit) {
            // The text must be copied before the token is deleted. The lists have to lose the same
            // entry, or they would no longer line up with the tokens behind it.
            numeral.unit = result->getWrittenForm(i + 1, 0);
            result->deleteToken(i + 1);
            lists.remove(i + 1);
        }
        if (kind == NumeralKind::kDigits) {
            translateDecimals(result, i, numeral);
        } else {
            translateNumeral(result, i, numeral);
        }
    }
}

void ResultFilter::translateNumeral(IResult* result, int token, const Numeral& numeral) {
    const int kind = numeral.kind;
    String recognized = result->getWrittenForm(token, 0);
    removeOtherFigure(recognized, kind);

    // An empty string means that the form is not offered; the steps below skip it.
    String forms[kRows][kColumns];
    String* const hankaku = forms[kHankakuRow];
    String* const zenkaku = forms[kZenkakuRow];
    String* const kanji = forms[kKanjiRow];
    // The plain half-width form has to come first, as the other forms are derived from it,
    // directly or through one another.
    makeHankakuArabicNumeral(recognized, hankaku[kPlain]);
    makeHankakuArabicNumeralWithComma(hankaku[kPlain], hankaku[kComma]);
    makeHankakuArabicNumeralWithKetaKanji(hankaku[kPlain], hankaku[kKeta], hankaku[kCommaKeta]);
    // Without a difference in commas, the same text would be offered twice.
    if (hankaku[kCommaKeta] == hankaku[kKeta]) hankaku[kCommaKeta].clear();

    // Only a view of the plain form, so it must not be used once `complete` has appended to that
    // string.
    const std::wstring_view digits = hankaku[kPlain];
    const bool isOneFigure =
        digits.size() == 1 &&
        (kind == NumeralKind::kWithUnit ||
         (kind >= NumeralKind::kNumeral && kind < NumeralKind::kApproximateKeta));
    int commaType = numeral.commaType;
    // "12340000" gets type 3 and "120000" type 2. After this, the type is a valid row of
    // `kColumnOrders`.
    if (commaType == 4) commaType = hasFourFigureGroup(digits) ? 3 : 2;
    // "3000000" becomes "3百万" and "120000000" becomes "120百万", but "200000000" is left out because
    // it ends in eight zeros.
    if (numeral.isBeforeYen && digits.size() >= 7 && digits.size() <= 9 &&
        digits.ends_with(L"000000") && !digits.ends_with(L"00000000")) {
        hankaku[kMillions] = String(digits.substr(0, digits.size() - 6));
        hankaku[kMillions] += L"百万";
    }

    if (properties_.language != L"zh") {  // In Chinese, only half-width forms are offered.
        makeZenkakuArabicNumeral(hankaku[kPlain], zenkaku[kPlain]);
        makeZenkakuArabicNumeralWithComma(zenkaku[kPlain], zenkaku[kComma]);
        makeKanjiNumeral(hankaku[kPlain], kanji[kPlain]);
        makeKanjiNumeralWithComma(kanji[kPlain], kanji[kComma]);
        for (const Column column : {kKeta, kMillions}) {
            makeZenkakuArabicNumeralWithKetaKanji(hankaku[column], zenkaku[column]);
            makeKanjiNumeralWithKetaKanji(hankaku[column], kanji[column]);
        }
        makeZenkakuArabicNumeralWithCommaAndKetaKanji(hankaku[kCommaKeta], zenkaku[kCommaKeta]);
        makeKanjiNumeralWithCommaAndKetaKanji(hankaku[kCommaKeta], kanji[kCommaKeta]);
    }

    // Adds what was left out for the conversion: the other figure of an approximate number, and the
    // unit.
    const auto complete = [&](String& form, std::wstring_view script) {
        // Otherwise a form that is not offered would turn into a bare unit and be inserted.
        if (form.isEmpty()) return;
        restoreOtherFigure(form, kind, script);
        form += numeral.unit;
    };
    for (int row = 0; row < kRows; ++row)
        for (String& form : forms[row]) complete(form, kScripts[row]);
    // The recognised text needs the same additions, or the comparison with the table below would
    // miss equal forms.
    complete(recognized, S_KANJI_NUMERAL);

    const Row* rows = kRowOrders[kHankakuRow];
    if (numeral.preference == kPreferZenkaku) rows = kRowOrders[kZenkakuRow];
    if (numeral.preference == kPreferKanji) rows = kRowOrders[kKanjiRow];
    // Before a point a single figure stays half-width, matching `translateDecimals`, which treats
    // this preference as half-width.
    if (numeral.preference == kPreferZenkakuFigure && numeral.nextKind != NumeralKind::kPoint) {
        if (isOneFigure) {
            rows = kRowOrders[kZenkakuRow];
        } else {
            widenSingleFigures(hankaku[kKeta], {});
            // The separators hold a group together: in "3万5,000" only the 3 is widened. Without
            // them the 5 before the comma would count as a single figure.
            String separators = L",";
            separators += properties_.numeralGroupingCharacter;
            widenSingleFigures(hankaku[kCommaKeta], separators);
            // Widening can make both rows equal, as with "3万"; the full-width copy is then
            // dropped.
            for (const Column column : {kKeta, kCommaKeta})
                if (zenkaku[column] == hankaku[column]) zenkaku[column].clear();
        }
    }

    // The recognised form is either the first one, or stands where another form is the same, or
    // comes last.
    FormInserter inserter(result, token);
    result->setWrittenForm(token, 0, recognized.getText());
    // `isPassed` tells whether `next` already lies behind the recognised form. With preference 1
    // and "三" recognised, "3" goes to 0 and "３" to 1; the equal kanji form is not inserted, but
    // moves `next` to 3.
    bool isPassed = numeral.preference < kPreferHankaku || numeral.preference > kPreferKanji;
    int next = isPassed ? 1 : 0;
    for (int row = 0; row < kRows; ++row) {
        for (const Column column :
             kColumnOrders[properties_.specialKetaKanjiNumeralPreferenceMode & 1][commaType]) {
            const String& form = forms[rows[row]][column];
            if (form.isEmpty()) continue;
            if (form != recognized) {
                inserter.insert(next++, form);
            } else if (!std::exchange(isPassed, true)) {
                ++next;
            }
        }
    }
    // No form was equal, so the recognised one now stands at `next`, behind all inserted forms.
    if (!isPassed) ++next;
    removePendingUnderLineCharacter(result, token, next);
}

void ResultFilter::translateDecimals(IResult* result, int token, const Numeral& numeral) {
    const bool prefersHankaku =
        numeral.preference == kPreferHankaku || numeral.preference == kPreferZenkakuFigure;
    String recognized = result->getWrittenForm(token, 0);
    String hankaku;
    String zenkaku;
    makeHankakuArabicNumeralAndZenkakuArabicNumeral(recognized, hankaku, zenkaku);
    for (String* form : {&recognized, &hankaku, &zenkaku}) *form += numeral.unit;

    const String point = result->getWrittenForm(token - 1, 0);
    if (point == L"." || point == L"．") translatePoint(result, token - 1, !prefersHankaku);

    FormInserter inserter(result, token);
    result->setWrittenForm(token, 0, recognized.getText());
    // With a kanji preference, too, the recognised form stays first, followed by the half-width
    // and the full-width one.
    const bool isFirst = prefersHankaku || numeral.preference == kPreferZenkaku;
    int next = isFirst ? 0 : 1;
    for (const String* form : {prefersHankaku || !isFirst ? &hankaku : &zenkaku,
                               prefersHankaku || !isFirst ? &zenkaku : &hankaku})
        if (!form->isEmpty()) inserter.insert(next++, *form);
    // If the new forms went in front, the recognised one follows them and is stepped over, so only
    // the older alternatives behind it are cleaned.
    removePendingUnderLineCharacter(result, token, isFirst ? next + 1 : next);
}

void ResultFilter::translatePoint(IResult* result, int token, bool prefersZenkaku) {
    const String& decimalCharacter = properties_.numeralDecimalCharacter;
    const String point = result->getWrittenForm(token, 0);
    const bool isZenkaku = point == L"．";
    String other;
    if (const wchar_t symbol = findCounterpart(point[0], !isZenkaku)) {
        other += symbol;
    } else {
        other = isZenkaku ? L"." : L"．";
    }

    FormInserter inserter(result, token);
    // A configured point of either width decides the order by itself, and `prefersZenkaku` is
    // ignored.
    if (decimalCharacter == L"." || decimalCharacter == L"．") {
        inserter.insert(point == decimalCharacter ? 1 : 0, other);
        return;
    }
    // The recognised point stays first if it has the preferred width. Any other configured
    // character is inserted last at position 0 and so ends up before both.
    inserter.insert(isZenkaku == prefersZenkaku ? 1 : 0, other);
    if (!decimalCharacter.isEmpty()) inserter.insert(0, decimalCharacter);
}

}  // namespace filter
