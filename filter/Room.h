#pragma once

#include <cstddef>
#include <stdexcept>

namespace filter {

/// Bounds what a translation writes: far above any real result, yet in proportion to the text.
/// Alternatives that inherit long data items and patterns that multiply tokens know no bound of
/// their own.
class Room {
public:
    explicit Room(std::size_t textLength) : characters_((1 << 20) + 64LL * textLength) {}

    /// Throws when there is no room for so many characters.
    void spend(std::size_t length) {
        characters_ -= static_cast<long long>(length);
        if (characters_ < 0) throw std::length_error("Room: the result outgrows its text");
    }

private:
    long long characters_;
};

}  // namespace filter
