#pragma once

#include <string_view>

namespace filter {

/// Whether a rule asks for a space between two characters. A rule consists of a class for the left
/// character, a colon and a class for the right one. The classes are \a for an ASCII letter, \d for
/// an ASCII digit, \z for any character from 256 on, and sets in square brackets such as [a-cx\-].
bool matchesSpaceRule(std::wstring_view rule, wchar_t left, wchar_t right);

}  // namespace filter
