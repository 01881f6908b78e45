#pragma once

#include <string>

namespace ORV {

/// The longest start of a UTF-8 text that fits and ends at a whole character.
inline std::string cutHostText(std::string text, std::size_t limit) {
    if (text.size() <= limit) return text;
    while (limit > 0 && (static_cast<unsigned char>(text[limit]) & 0xC0) == 0x80) --limit;
    text.resize(limit);
    return text;
}

}  // namespace ORV
