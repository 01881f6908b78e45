#pragma once

#include <string_view>

namespace filter {

/// The index of a Japanese era by its full name, or -1.
int findEra(std::wstring_view name);

/// The name of an era the way that a figure of a format asks for: 1 a half-width letter, 3 a
/// full-width letter, 6 one kanji, any other the full name.
std::wstring_view getEraName(int era, int figure);

}  // namespace filter
