#pragma once

#include <cstdint>

namespace QEL {

/// A hash of a state and a number. Its upper bits are the best ones.
inline std::uint32_t hashOfState(unsigned long long state, std::uint32_t number) {
    const auto low = static_cast<std::uint32_t>(state);
    const auto high = static_cast<std::uint32_t>(state >> 32);
    return (low ^ (high * 0x9E3779B1u) ^ (number * 0x85EBCA6Bu)) * 0xC2B2AE35u;
}

}  // namespace QEL
