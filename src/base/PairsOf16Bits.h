#pragma once

#include <cstdint>

#ifdef __ARM_FEATURE_SIMD32
#include <arm_acle.h>
#endif

namespace QEL {

// Two signed 16-bit numbers in a word. ARMv6 has an instruction for each of these functions; the
// plain forms give the same.

constexpr std::int32_t lowOf(std::uint32_t x) { return static_cast<std::int16_t>(x); }
constexpr std::int32_t highOf(std::uint32_t x) { return static_cast<std::int32_t>(x) >> 16; }
/// The low 16 bits of both.
constexpr std::uint32_t pairOf(std::int32_t low, std::int32_t high) {
    return static_cast<std::uint32_t>(low & 0xFFFF) | static_cast<std::uint32_t>(high) << 16;
}
/// The low number of one pair and the high one of the other.
constexpr std::uint32_t lowAndHigh(std::uint32_t a, std::uint32_t b) {
    return (a & 0xFFFF) | (b & 0xFFFF0000);
}

#ifdef __ARM_FEATURE_SIMD32

inline std::uint32_t evenBytes(std::uint32_t x) { return __uxtb16(x); }
inline std::uint32_t oddBytes(std::uint32_t x) {
    // The intrinsic would take two instructions.
    std::uint32_t bytes;
    __asm__("uxtb16 %0, %1, ror #8" : "=r"(bytes) : "r"(x));
    return bytes;
}
inline std::uint32_t differences(std::uint32_t a, std::uint32_t b) {
    return static_cast<std::uint32_t>(
        __ssub16(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b)));
}
inline std::uint32_t halfSums(std::uint32_t a, std::uint32_t b) {
    return static_cast<std::uint32_t>(
        __shadd16(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b)));
}
inline std::uint32_t halfDifferences(std::uint32_t a, std::uint32_t b) {
    return static_cast<std::uint32_t>(
        __shsub16(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b)));
}
inline std::int32_t sumOfProducts(std::uint32_t a, std::uint32_t b) {
    return __smuad(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b));
}
inline std::int32_t crossDifference(std::uint32_t a, std::uint32_t b) {
    return __smusdx(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b));
}
inline std::int32_t narrowTo16(std::int32_t x) { return __ssat(x, 16); }
inline std::uint32_t maxOfPairs(std::uint32_t a, std::uint32_t b) {
    __ssub16(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b));
    return __sel(a, b);
}

#else

/// Bytes 0 and 2.
constexpr std::uint32_t evenBytes(std::uint32_t x) { return x & 0x00FF00FF; }
/// Bytes 1 and 3.
constexpr std::uint32_t oddBytes(std::uint32_t x) { return x >> 8 & 0x00FF00FF; }
constexpr std::uint32_t differences(std::uint32_t a, std::uint32_t b) {
    return pairOf(lowOf(a) - lowOf(b), highOf(a) - highOf(b));
}
/// Rounded down, like all that is shifted right here.
constexpr std::uint32_t halfSums(std::uint32_t a, std::uint32_t b) {
    return pairOf((lowOf(a) + lowOf(b)) >> 1, (highOf(a) + highOf(b)) >> 1);
}
constexpr std::uint32_t halfDifferences(std::uint32_t a, std::uint32_t b) {
    return pairOf((lowOf(a) - lowOf(b)) >> 1, (highOf(a) - highOf(b)) >> 1);
}
/// low * low + high * high
constexpr std::int32_t sumOfProducts(std::uint32_t a, std::uint32_t b) {
    return lowOf(a) * lowOf(b) + highOf(a) * highOf(b);
}
/// low of a * high of b - high of a * low of b
constexpr std::int32_t crossDifference(std::uint32_t a, std::uint32_t b) {
    return lowOf(a) * highOf(b) - highOf(a) * lowOf(b);
}
/// What is out of range becomes the nearest limit.
constexpr std::int32_t narrowTo16(std::int32_t x) {
    return x > 32767 ? 32767 : x < -32768 ? -32768 : x;
}
constexpr std::uint32_t maxOfPairs(std::uint32_t a, std::uint32_t b) {
    return pairOf(lowOf(a) > lowOf(b) ? lowOf(a) : lowOf(b),
                  highOf(a) > highOf(b) ? highOf(a) : highOf(b));
}

#endif

}  // namespace QEL
