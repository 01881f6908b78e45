#include "client/runtime/Settings.h"

#include <charconv>
#include <limits>

#include "base/FixedPointNumber.h"

namespace ORV {

namespace {

constexpr std::string_view kSpace = " \t\r\n";

std::string_view withoutPlus(std::string_view text) {
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
    return text;
}

}  // namespace

double SettingItem::toDouble() const {
    const std::string_view text = withoutPlus(value);
    double number = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    if (result.ec != std::errc::result_out_of_range) return number;
    const std::string_view digits(text.data(), static_cast<std::size_t>(result.ptr - text.data()));
    if (digits.find("e-") != digits.npos || digits.find("E-") != digits.npos) return 0;
    const double infinity = std::numeric_limits<double>::infinity();
    return digits[0] == '-' ? -infinity : infinity;
}

int SettingItem::toInteger() const {
    const std::string_view text = withoutPlus(value);
    int number = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    if (result.ec != std::errc::result_out_of_range) return number;
    return text[0] == '-' ? INT_MIN : INT_MAX;
}

bool SettingItem::read(const SettingRule& rule, int& number) const {
    int n = rule.isInteger ? toInteger() : QEL::saturate<int>(toDouble());
    if (rule.isShort) n = static_cast<short>(n);
    number = n;
    switch (rule.accept) {
        case SettingRule::Accept::Positive:
            return n > 0 || value == "0";
        case SettingRule::Accept::NonZero:
            return n != 0 || value == "0";
        default:
            return n >= rule.min && n <= rule.max;
    }
}

bool SettingItem::next(std::string_view& text, SettingItem& item) {
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
        if (text.empty()) return false;
        const std::string_view word = text.substr(0, text.find_first_of(kSpace));
        text.remove_prefix(word.size());
        const std::size_t equals = word.find('=');
        if (equals == word.npos || equals + 1 == word.size()) continue;
        item = {word.substr(0, equals), word.substr(equals + 1)};
        return true;
    }
}

bool SettingItem::nextQuoted(std::string_view& text, SettingItem& item) {
    const std::size_t equals = text.find('=');
    if (equals == text.npos) return false;
    item.name = text.substr(0, equals);
    text.remove_prefix(equals + 1);
    const bool quoted = !text.empty() && text[0] == '"';
    if (quoted) text.remove_prefix(1);
    item.value = text.substr(0, quoted ? text.find('"') : text.find_first_of(kSpace));
    text.remove_prefix(item.value.size());
    // The closing quote and one separator.
    if (quoted) text.remove_prefix(std::min<std::size_t>(2, text.size()));
    text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
    return true;
}

}  // namespace ORV
