#pragma once

#include "base/FixedPointNumber.h"

namespace QEL {

// These functions interpolate between the values of tables. They use only integers, so the results
// are the same on every processor.

namespace detail {

/// tanh at each eighth from 0 on. The last two values make all results from 7.875 on 1.
inline constexpr int kTanh[65] = {
    963,   7661,  15858, 23933, 29800, 36492, 41702, 45809, 50243, 52974, 55439, 57918, 59242,
    60596, 61771, 62471, 63180, 63707, 64067, 64430, 64656, 64839, 65022, 65115, 65207, 65290,
    65336, 65382, 65418, 65441, 65464, 65479, 65491, 65502, 65509, 65514, 65520, 65523, 65526,
    65528, 65529, 65531, 65532, 65533, 65533, 65534, 65534, 65535, 65535, 65535, 65535, 65535,
    65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65535, 65536, 65536};

/// e^x at each quarter below 0, and one value more for the last step.
inline constexpr int kExp[33] = {65536, 51039, 39749, 30957, 24109, 18776, 14623, 11388, 8869,
                                 6907,  5379,  4189,  3262,  2541,  1979,  1541,  1200,  934,
                                 728,   566,   441,   343,   267,   208,   162,   126,   98,
                                 76,    59,    46,    36,    28,    0};

}  // namespace detail

// The first two have no branches, since they are applied to whole rows of activations.

/// About tanh x; exactly 1 or -1 from 7.875 on. sampledTanh(0) is not quite 0.
inline Fixed16 sampledTanh(Fixed16 x) {
    const std::uint32_t sign = static_cast<std::uint32_t>(x.raw() >> 31);
    const std::uint32_t magnitude = (static_cast<std::uint32_t>(x.raw()) ^ sign) - sign;
    const std::uint32_t p = magnitude < 63 * 8192 ? magnitude : 63 * 8192;
    const int* v = &detail::kTanh[p >> 13];
    const int y = v[0] + 8 * (((v[1] - v[0]) * static_cast<int>(p & 8191)) >> 16);
    return Fixed16::fromRaw(static_cast<int>((static_cast<std::uint32_t>(y) ^ sign) - sign));
}
/// About e^x for x below 0; 1 from there on.
inline Fixed16 sampledExp(Fixed16 x) {
    constexpr std::uint32_t kEnd = 31 * 16384;
    const std::uint32_t below = x.raw() < 0 ? 0u - static_cast<std::uint32_t>(x.raw()) : 0u;
    const std::uint32_t p = below < kEnd ? below : kEnd;
    const int* v = &detail::kExp[p >> 14];
    const int y = v[0] + 4 * (((v[1] - v[0]) * static_cast<int>(p & 16383)) >> 16);
    return Fixed16::fromRaw(p < kEnd ? y : 0);
}

/// About ln x from 1 to 9.7; 0 below.
Fixed16 sampledLog(Fixed16 x);

}  // namespace QEL
