#pragma once

#include <string_view>

namespace filter {

/// Returns the index of a Japanese era, which is given by its full name, or -1.
int findEra(std::wstring_view name);

/// Returns the name of an era. `figure` chooses the form: 1 for a half-width letter, 3 for a
/// full-width letter, 6 for one kanji, any other for the full name.
std::wstring_view getEraName(int era, int figure);

}  // namespace filter
