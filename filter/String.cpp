#include "filter/String.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <utility>

namespace filter {

bool copyText(std::wstring_view text, wchar_t* buffer, int size) {
    const std::size_t copied = std::min(text.size(), static_cast<std::size_t>(size) - 1);
    *std::copy_n(text.data(), copied, buffer) = 0;
    return copied == text.size();
}

void String::insert(std::wstring_view text, int pos) {
    text_.insert(static_cast<std::size_t>(std::clamp(pos, 0, length())), text);
}

void String::remove(int pos, int count) {
    if (pos < 0) count += std::exchange(pos, 0);
    if (count > 0 && pos < length())
        text_.erase(static_cast<std::size_t>(pos), static_cast<std::size_t>(count));
}

void String::replace(std::wstring_view from, std::wstring_view to) {
    std::size_t found = from.empty() ? std::wstring::npos : text_.find(from);
    if (found == std::wstring::npos) return;

    std::wstring replaced;
    std::size_t done = 0;
    for (; found != std::wstring::npos; found = text_.find(from, done)) {
        replaced.append(text_, done, found - done).append(to);
        done = found + from.size();
    }
    text_ = std::move(replaced.append(text_, done));
}

std::wstring_view String::substring(int from, int to) const {
    from = std::clamp(from, 0, length());
    to = std::clamp(to, from, length());
    return std::wstring_view(text_).substr(static_cast<std::size_t>(from),
                                           static_cast<std::size_t>(to - from));
}

int String::indexOf(wchar_t c, int from) const {
    const std::size_t found = text_.find(c, static_cast<std::size_t>(std::max(from, 0)));
    return found == std::wstring::npos ? -1 : static_cast<int>(found);
}

namespace {

std::wstring_view widen(const char* begin, const char* end, wchar_t* buffer) {
    return {buffer, static_cast<std::size_t>(std::copy(begin, end, buffer) - buffer)};
}

std::wstring_view withoutLeadingSpace(std::wstring_view text) {
    while (!text.empty() && (text[0] == L' ' || (text[0] >= L'\t' && text[0] <= L'\r')))
        text.remove_prefix(1);
    return text;
}

bool isDecimalDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }

}  // namespace

std::wstring_view int2string(long long value, NumberBuffer& buffer) {
    char digits[24];
    return widen(digits, std::to_chars(digits, std::end(digits), value).ptr, buffer);
}

std::wstring_view float2string(float value, NumberBuffer& buffer) {
    const double wide = value;
    // Up to this limit `wide * 100` is exact, so it is rounded correctly.
    if (wide >= 0 && wide < 1e6) {
        const long long hundredths = std::llrint(wide * 100);
        const std::size_t point = int2string(hundredths / 100, buffer).size();
        buffer[point] = L'.';
        buffer[point + 1] = static_cast<wchar_t>(L'0' + hundredths / 10 % 10);
        buffer[point + 2] = static_cast<wchar_t>(L'0' + hundredths % 10);
        return {buffer, point + 3};
    }
    char digits[std::size(NumberBuffer{})];
    return widen(digits,
                 std::to_chars(digits, std::end(digits), wide, std::chars_format::fixed, 2).ptr,
                 buffer);
}

int _wtoi(std::wstring_view text) {
    constexpr long long kMax = std::numeric_limits<int>::max();
    text = withoutLeadingSpace(text);
    const bool negative = text.starts_with(L'-');
    if (negative || text.starts_with(L'+')) text.remove_prefix(1);

    long long value = 0;
    for (const wchar_t c : text) {
        if (!isDecimalDigit(c)) break;
        value = std::min(value * 10 + (c - L'0'), kMax + 1);
    }
    return static_cast<int>(negative ? -value : std::min(value, kMax));
}

float _wtof(std::wstring_view text) {
    text = withoutLeadingSpace(text);
    if (text.starts_with(L'+')) {
        text.remove_prefix(1);
        if (text.starts_with(L'-')) return 0;
    }
    // Take only characters of decimal numbers, so that hexadecimal numbers, "inf" and "nan" aren't
    // accepted.
    std::string digits;
    for (const wchar_t c : text) {
        if (!isDecimalDigit(c) && c != L'.' && c != L'-' && c != L'+' && c != L'e' && c != L'E')
            break;
        digits += static_cast<char>(c);
    }
    const char* const begin = digits.data();

    // Go through a double on every platform: direct conversion to float rounds some numbers
    // differently.
    double value = 0;
    const std::from_chars_result read = std::from_chars(begin, begin + digits.size(), value);
    if (read.ec == std::errc::invalid_argument) return 0;
    if (read.ec == std::errc::result_out_of_range) {
        const std::string number(begin, read.ptr);
        const std::size_t exponent = number.find_first_of("eE");
        const bool tiny = exponent == std::string::npos
                              ? number.find_first_of("123456789") > number.find('.')
                              : number.compare(exponent + 1, 1, "-") == 0;
        if (tiny) return 0;
        value = number.starts_with('-') ? -std::numeric_limits<double>::max()
                                        : std::numeric_limits<double>::max();
    }
    constexpr double kMax = std::numeric_limits<float>::max();
    return static_cast<float>(std::clamp(value, -kMax, kMax));
}

}  // namespace filter
