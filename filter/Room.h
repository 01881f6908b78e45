#pragma once

#include <cstddef>
#include <stdexcept>

namespace filter {

/// Limits the length of a translation, in proportion to the length of the text. The limit is far
/// above any real result. Without it, alternatives that inherit long data items, or patterns that
/// multiply tokens, could fill the memory.
class Room {
public:
    explicit Room(std::size_t textLength) : characters_((1 << 20) + 64LL * textLength) {}

    /// Throws when `length` more characters would exceed the limit.
    void spend(std::size_t length) {
        characters_ -= static_cast<long long>(length);
        if (characters_ < 0) throw std::length_error("Room: the result outgrows its text");
    }

private:
    long long characters_;
};

}  // namespace filter
