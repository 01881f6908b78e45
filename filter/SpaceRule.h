#pragma once

#include <string_view>

namespace filter {

/// Whether a rule asks for a space between two characters. A rule is a class for the left one, a
/// colon and a class for the right one: \a an ASCII letter, \d an ASCII digit, \z any character
/// from 256 on, or a set in square brackets, as in [a-cx\-].
bool matchesSpaceRule(std::wstring_view rule, wchar_t left, wchar_t right);

}  // namespace filter
