#include "filter/SpaceRule.h"

namespace filter {

namespace {

bool isBetween(wchar_t c, wchar_t first, wchar_t last) { return c >= first && c <= last; }

/// Whether the set, which has single characters and ranges, contains c.
bool isInSet(std::wstring_view set, wchar_t c) {
    wchar_t previous = 0;
    for (std::size_t i = 0; i < set.size(); ++i) {
        const bool isRange = i > 0 && set[i] == L'-';
        if (isRange && ++i == set.size()) return false;  // The range has no end.
        if (set[i] == L'\\' && i + 1 < set.size()) ++i;
        if (isBetween(c, isRange ? previous : set[i], set[i])) return true;
        previous = set[i];
    }
    return false;
}

bool isInClass(std::wstring_view name, wchar_t c) {
    if (name.size() > 2 && name.front() == L'[' && name.back() == L']')
        return isInSet(name.substr(1, name.size() - 2), c);
    // Names may be shortened. The first one that fits counts.
    if (std::wstring_view(L"\\a").starts_with(name))
        return isBetween(c, L'A', L'Z') || isBetween(c, L'a', L'z');
    if (name == L"\\d") return isBetween(c, L'0', L'9');
    return name == L"\\z" && static_cast<char32_t>(c) >= 256;
}

}  // namespace

bool matchesSpaceRule(std::wstring_view rule, wchar_t left, wchar_t right) {
    const std::size_t colon = rule.find(L':');
    if (colon == std::wstring_view::npos || colon == 0 || rule.back() == L':') return false;
    return left != 0 && right != 0 && isInClass(rule.substr(0, colon), left) &&
           isInClass(rule.substr(colon + 1), right);
}

}  // namespace filter
