#include "filter/IResult.h"
#include "filter/NumeralLists.h"
#include "filter/NumeralScript.h"
#include "filter/ResultFilter.h"

namespace filter {

namespace {

constexpr int kNoneYet = 9;  // Higher than any level and any rank.

/// A part of a numeral. It is either a figure (level 1), or a small keta kanji together with the
/// figure before it (十 level 2, 百 3, 千 4), or a large keta kanji (level 0, with the ranks 1 for
/// 万 to 3 for 兆).
struct NumeralUnit {
    std::size_t length = 0;  // 0 when there is no unit.
    int level = 0;
    int rank = 0;
    bool isZero = false;
};

int getLevel(wchar_t c) { return c == L'十' ? 2 : c == L'百' ? 3 : c == L'千' ? 4 : 0; }

NumeralUnit readUnit(std::wstring_view text, bool isChinese) {
    const wchar_t c = text[0];
    if (const int level = getLevel(c)) return {1, level};
    if (c == L'万') return {1, 0, 1};
    if (c == L'億') return {1, 0, 2};
    if (c == L'兆') return {1, 0, 3};
    if (c == L'０') return {1, 1, 0, true};

    const int digit = getKanjiDigit(c);
    if (digit < 0 || (!isChinese && S_KANJI_NUMERAL.find(c) == std::wstring_view::npos)) return {};
    if (digit == 0) return {1, 1, 0, true};
    const int level = text.size() > 1 && c != L'幺' ? getLevel(text[1]) : 0;
    // Nobody says 一百 or 一十 in Japanese, so these are two numbers.
    if (level == 0 || (c == L'一' && level < 4 && !isChinese)) return {1, 1};
    return {2, level};
}

/// Decides for each unit whether it still belongs to the number. Levels must fall within a group of
/// four figures, and ranks from group to group. Behind a decimal point, all units are single
/// figures.
struct NumeralReader {
    enum class State { Idle, InNumber, AfterLargeKeta };
    enum class Digits { Off, Armed, On };

    bool accept(const NumeralUnit& unit);

    bool isChinese;
    State state = State::Idle;
    Digits digits = Digits::Off;
    int level = kNoneYet;
    int rank = kNoneYet;
};

bool NumeralReader::accept(const NumeralUnit& unit) {
    const bool isLargeKeta = unit.level == 0;
    if (state == State::Idle) {
        if (isLargeKeta) return false;
        digits = digits == Digits::Armed && unit.level == 1 ? Digits::On : Digits::Off;
        level = unit.level;
        rank = kNoneYet;
        state = State::InNumber;
        return true;
    }
    if (digits == Digits::On) return unit.level == 1;
    if (isLargeKeta) {
        if (state == State::AfterLargeKeta || unit.rank >= rank) return false;
        rank = unit.rank;
        level = kNoneYet;
        state = State::AfterLargeKeta;
        return true;
    }
    if (unit.level >= level || (unit.isZero && !isChinese)) return false;
    if (!unit.isZero) level = unit.level;
    state = State::InNumber;
    return true;
}

/// Recognises an approximate number such as 二、三 or 二、三十万. Returns its second figure, or 0.
int isApproximateNumberToken(std::wstring_view text, int& length) {
    length = 0;
    if (text.size() < 3 || text[1] != L'、') return 0;
    const std::size_t first = S_KANJI_NUMERAL.find(text[0]);
    const std::size_t second = S_KANJI_NUMERAL.find(text[2]);
    if (first == 0 || first >= 9 || second != first + 1) return 0;

    const auto isLargeKeta = [&](std::size_t i) {
        return i < text.size() && (text[i] == L'万' || text[i] == L'億' || text[i] == L'兆');
    };
    length = 3;
    if (text.size() > 3 && getLevel(text[3])) ++length;
    if (isLargeKeta(static_cast<std::size_t>(length))) ++length;
    return static_cast<int>(second);
}

void combineNumeralTokens(IResult* result, int first, int last) {
    result->combineTokens(first, last);
    String text = result->getWrittenForm(first, 0);
    if (text.indexOf(L'０') < 0) return;
    text.replace(L"０", L"〇");
    result->setWrittenForm(first, 0, text.getText());
}

/// Finds the word that belongs to each numeral. This is the next word, even if a decimal part or an
/// approximate number stands between.
void findUnits(IResult* result, NumeralLists& lists) {
    const auto isWord = [&](int token) {
        const int kind = lists.getKind(token);
        return kind == NumeralKind::kWord || kind == NumeralKind::kUnit;
    };
    for (int i = 0; i + 1 < lists.kinds.count(); ++i) {
        if (lists.kinds[i] <= NumeralKind::kWithUnit) continue;
        int unit = i + 1;
        const int next = lists.kinds[unit];
        if (next == NumeralKind::kApartApproximate || next == NumeralKind::kPoint) ++unit;
        if (next == NumeralKind::kPoint && lists.getKind(unit) == NumeralKind::kDigits) ++unit;
        if (isWord(unit)) lists.units[i] = result->getWrittenForm(unit, 0);
    }
}

}  // namespace

bool ResultFilter::checkUnitString(std::wstring_view rest, int unitCount) const {
    if (rest.empty()) return false;
    if (rest.front() == L'_' || contains(properties_.dependentTokenList, rest)) return true;
    return unitCount < 2 &&
           rest.find_first_of(L"〇０１２３４５６７８９一二三四五六七八九十百千万億兆") ==
               std::wstring_view::npos;
}

void ResultFilter::translate_NumeralKanjiCombination(IResult* result, List<int>& kinds,
                                                     List<String>& units) {
    const bool isChinese = properties_.language == L"zh";
    const String& decimalCharacter = properties_.numeralDecimalCharacter;
    NumeralLists lists{kinds, units};
    kinds.ensureCapacity(result->getTokensCount());
    units.ensureCapacity(result->getTokensCount());
    NumeralReader reader{isChinese};
    int first = -1;  // The first token of the number that is being read.
    int last = -1;
    int unitCount = 0;  // How many units the number's last token has.
    String rest;        // The text behind the number in its last token.

    // Each round either takes the next token of a number, or adds the entries for one number or one
    // other token. After adding, t is the number of entries.
    for (int t = 0;;) {
        const wchar_t* form = result->getWrittenForm(t, 0);
        if (!form && first < 0) break;
        if (form) {
            if (first >= 0 && isDroppedInNumber(form) && result->deleteToken(t)) continue;

            const std::wstring_view text = form;
            bool goesOn = !contains(properties_.independentTokenList, text);
            int tokenUnits = 0;
            std::size_t pos = 0;
            while (goesOn && pos < text.size()) {
                const NumeralUnit unit = readUnit(text.substr(pos), isChinese);
                if (unit.length == 0) {
                    goesOn = false;
                } else if (!reader.accept(unit)) {
                    goesOn = false;
                    last = t - 1;  // No part of this token belongs to the number.
                } else {
                    if (first < 0) first = t;
                    last = t;
                    unitCount = ++tokenUnits;
                    pos += unit.length;
                }
            }
            rest = last == t ? text.substr(pos) : std::wstring_view();
            if (goesOn && first >= 0) {
                ++t;
                continue;
            }
        }

        const bool isDigits = reader.digits == NumeralReader::Digits::On;
        const int number = std::exchange(first, -1);
        reader = {isChinese};
        if (number < 0 || number > last) {
            lists.add(NumeralKind::kWord, {});
            ++t;
            continue;
        }

        int end = last;
        t = end + 1;
        String text = result->getWrittenForm(end, 0);
        int length = 0;
        int approximate = isApproximateNumberToken(text, length);
        // The kind of a further token that gets its entry together with the number, or -1.
        int nextKind = -1;
        if (length > 3 && number != end) {
            nextKind = NumeralKind::kApartApproximate;
            rest.clear();
        } else if (length > 0) {
            rest = String(text.substring(length));
        }
        if (!rest.isEmpty() && !checkUnitString(rest, unitCount)) {
            nextKind = NumeralKind::kWord;
            rest.clear();
        }
        if (nextKind >= 0) {
            --end;
            approximate = 0;
        }
        if (number > end) {
            lists.add(NumeralKind::kWord, {});
            continue;
        }

        std::wstring_view unit = rest;
        if (!rest.isEmpty()) {
            if (rest.startsWith(L"_")) unit.remove_prefix(1);
            result->insertToken(end + 1);
            result->insertAlternative(end + 1, 0, String(unit).getText(),
                                      result->getConfidence(end, 0), result->getStartTime(end, 0),
                                      result->getEndTime(end, 0), L"", L"");
            text.remove(text.length() - rest.length(), rest.length());
            result->setWrittenForm(end, 0, text.getText());
            nextKind = NumeralKind::kUnit;
            t = end + 2;
        }

        const wchar_t* next = isDigits ? nullptr : result->getWrittenForm(end + 1, 0);
        if (isText(next, L".") || isText(next, L"．") ||
            (!decimalCharacter.isEmpty() && isText(next, decimalCharacter))) {
            const wchar_t* figure = result->getWrittenForm(end + 2, 0);
            while (figure && isDroppedInNumber(figure) && result->deleteToken(end + 2))
                figure = result->getWrittenForm(end + 2, 0);
            if (figure && *figure && !figure[1] &&
                (*figure == L'０' || S_KANJI_NUMERAL.find(*figure) != std::wstring_view::npos)) {
                nextKind = NumeralKind::kPoint;
                t = end + 2;
                reader.digits = NumeralReader::Digits::Armed;
            }
        }

        combineNumeralTokens(result, number, end);
        t -= end - number;
        int kind = NumeralKind::kNumeral;
        if (isDigits) {
            kind = NumeralKind::kDigits;
        } else if (approximate > 0) {
            kind = approximate +
                   (length == 3 ? NumeralKind::kApproximate : NumeralKind::kApproximateKeta);
        } else if (nextKind == NumeralKind::kApartApproximate) {
            kind = NumeralKind::kBeforeApproximate;
        } else if (nextKind == NumeralKind::kUnit && number == end && !rest.startsWith(L"_")) {
            kind = NumeralKind::kWithUnit;
        }
        const bool hasUnit = kind == NumeralKind::kDigits || kind == NumeralKind::kWithUnit;
        lists.add(kind, hasUnit ? unit : std::wstring_view());
        if (nextKind >= 0) lists.add(nextKind, {});
    }
    findUnits(result, lists);
}

}  // namespace filter
