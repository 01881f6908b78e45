#pragma once

#include <charconv>
#include <string>

namespace ORV {

/// The number as "%f" writes it with so many decimals, in every locale.
inline std::string decimalText(double x, int decimals = 6) {
    char text[400];  // The largest number has 309 digits.
    const auto end =
        std::to_chars(text, text + sizeof text, x, std::chars_format::fixed, decimals).ptr;
    return {text, end};
}

}  // namespace ORV
