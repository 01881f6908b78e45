#include "filter/EnglishSpacing.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace filter {

namespace {

bool isOneOf(wchar_t c, std::wstring_view set) {
    return c != 0 && set.find(c) != std::wstring_view::npos;
}

bool isDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }
bool isApostrophe(wchar_t c) { return c == L'\'' || c == L'’'; }

/// Whether the text is the end of a word such as "she'll", without the apostrophe.
bool isContraction(std::wstring_view text) {
    constexpr std::wstring_view endings[] = {L"s", L"t", L"d", L"m", L"ll", L"re", L"ve"};
    return std::ranges::find(endings, text) != std::end(endings);
}

}  // namespace

wchar_t EnglishSpacing::asRuleCharacter(wchar_t c) {
    // Characters below the general punctuation (0x2000) are accented, Greek and Cyrillic letters,
    // and others whose words have blanks between them.
    const bool isLetter = c >= L'À' && c < 0x2000 && c != L'×' && c != L'÷';
    return isLetter || isOneOf(c, L"ª®°²³µ¹º¼½¾") ? L'a' : c;
}

EnglishSpacing::Blank EnglishSpacing::check(std::wstring_view left, std::wstring_view right) {
    if (left.empty() || right.empty()) return Blank::ByRules;
    const wchar_t last = left.back();
    const wchar_t first = right.front();
    const wchar_t previous = std::exchange(previous_, last);
    const wchar_t beforeLast = left.size() > 1 ? left[left.size() - 2] : previous;

    // Decimal numbers and times, such as 3.5 and 10:30.
    if (isOneOf(last, L".:：") && isDigit(beforeLast) && isDigit(first)) return Blank::No;
    if (isOneOf(last, L"([{`‘“«¿¡$£¥")) return Blank::No;

    if (isApostrophe(first)) {
        // The apostrophe belongs to the word before, unless it begins a new one, as in 'em.
        return right.size() == 1 || isContraction(right.substr(1)) ? Blank::No : Blank::Yes;
    }
    const bool isFraction = right.size() > 1 && first == L'.' && isDigit(right[1]);
    if (isFraction) return isDigit(last) ? Blank::No : Blank::Yes;
    // This also holds behind marks that usually have a blank after them: "(the door)." and "50 %."
    if (isOneOf(first, L"!),.:;?]}：”»…™")) return Blank::No;

    if (isApostrophe(last)) {
        // The apostrophe ends the word before, unless it belongs to the o' of o'clock or begins the
        // text.
        const bool isInWord = left.size() == 2 || beforeLast == 0 || isContraction(right);
        return isInWord ? Blank::No : Blank::Yes;
    }
    // A '"' that stands alone may begin a quotation, end one or mean inches, so it has blanks on
    // both sides.
    if (isOneOf(last, L"\"!%&)*+,-./:;<=>?]}：”»…") ||
        isOneOf(first, L"\"#$%&(*+-/<=>[\\{`‘“«¿¡£¥§©"))
        return Blank::Yes;
    return Blank::ByRules;
}

}  // namespace filter
