#pragma once

#include <string_view>

namespace filter {

/// Where blanks stand around the marks of an English text. Is asked about all neighbours in their
/// order, since a '.' of its own is a decimal point between digits.
class EnglishSpacing {
public:
    enum class Blank { No, Yes, ByRules };

    /// Whether a blank belongs between two texts, or the rules for letters and digits tell.
    Blank check(std::wstring_view left, std::wstring_view right);

    /// The letter that the rules know for one beyond ASCII, and any other character as it is.
    static wchar_t asRuleCharacter(wchar_t c);

private:
    wchar_t previous_ = 0;  // The character before the left text, or 0.
};

}  // namespace filter
