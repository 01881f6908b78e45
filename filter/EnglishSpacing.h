#pragma once

#include <string_view>

namespace filter {

/// Tells where blanks belong around the marks of an English text. Call `check` for all neighbouring
/// texts in their order, since it has to know what stands before a single '.': between digits that
/// is a decimal point.
class EnglishSpacing {
public:
    enum class Blank { No, Yes, ByRules };

    /// Whether a blank belongs between the two texts. `ByRules` means that the rules for letters
    /// and digits decide.
    Blank check(std::wstring_view left, std::wstring_view right);

    /// Returns 'a' for letters beyond ASCII, since the rules don't know these, and any other
    /// character as it is.
    static wchar_t asRuleCharacter(wchar_t c);

private:
    wchar_t previous_ = 0;  // The character before the left text, or 0.
};

}  // namespace filter
