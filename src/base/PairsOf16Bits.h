#pragma once

#include <cstdint>

#ifdef __ARM_FEATURE_SIMD32
#include <arm_acle.h>
#endif

namespace QEL {

// Compute with two signed 16-bit numbers in a word. ARMv6 has an instruction for each of these
// functions. For other processors there are plain forms with the same results.

constexpr std::int32_t lowOf(std::uint32_t x) { return static_cast<std::int16_t>(x); }
constexpr std::int32_t highOf(std::uint32_t x) { return static_cast<std::int32_t>(x) >> 16; }
/// Joins the low 16 bits of both numbers into a pair.
constexpr std::uint32_t pairOf(std::int32_t low, std::int32_t high) {
    return static_cast<std::uint32_t>(low & 0xFFFF) | static_cast<std::uint32_t>(high) << 16;
}

#ifdef __ARM_FEATURE_SIMD32

// Assembler, since there is no intrinsic for these two, and compilers take three instructions.
/// The low number of one pair and the high one of the other.
inline std::uint32_t lowAndHigh(std::uint32_t a, std::uint32_t b) {
    std::uint32_t pair;
    __asm__("pkhbt %0, %1, %2" : "=r"(pair) : "r"(a), "r"(b));
    return pair;
}
/// Joins the low 16 bits of both numbers into a pair.
inline std::uint32_t joined(std::int32_t low, std::int32_t high) {
    std::uint32_t pair;
    __asm__("pkhbt %0, %1, %2, lsl #16" : "=r"(pair) : "r"(low), "r"(high));
    return pair;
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
inline std::uint32_t minOfPairs(std::uint32_t a, std::uint32_t b) {
    __ssub16(static_cast<int16x2_t>(a), static_cast<int16x2_t>(b));
    return __sel(b, a);
}

#else

constexpr std::uint32_t lowAndHigh(std::uint32_t a, std::uint32_t b) {
    return (a & 0xFFFF) | (b & 0xFFFF0000);
}
constexpr std::uint32_t joined(std::int32_t low, std::int32_t high) { return pairOf(low, high); }
/// Half of each sum. Rounded down, as by all shifts to the right here.
constexpr std::uint32_t halfSums(std::uint32_t a, std::uint32_t b) {
    return pairOf((lowOf(a) + lowOf(b)) >> 1, (highOf(a) + highOf(b)) >> 1);
}
constexpr std::uint32_t halfDifferences(std::uint32_t a, std::uint32_t b) {
    return pairOf((lowOf(a) - lowOf(b)) >> 1, (highOf(a) - highOf(b)) >> 1);
}
/// The sum of both products: low * low + high * high.
constexpr std::int32_t sumOfProducts(std::uint32_t a, std::uint32_t b) {
    return lowOf(a) * lowOf(b) + highOf(a) * highOf(b);
}
/// The difference of the crossed products: low of a * high of b - high of a * low of b.
constexpr std::int32_t crossDifference(std::uint32_t a, std::uint32_t b) {
    return lowOf(a) * highOf(b) - highOf(a) * lowOf(b);
}
/// Limits a number to 16 bits.
constexpr std::int32_t narrowTo16(std::int32_t x) {
    return x > 32767 ? 32767 : x < -32768 ? -32768 : x;
}
constexpr std::uint32_t maxOfPairs(std::uint32_t a, std::uint32_t b) {
    return pairOf(lowOf(a) > lowOf(b) ? lowOf(a) : lowOf(b),
                  highOf(a) > highOf(b) ? highOf(a) : highOf(b));
}
constexpr std::uint32_t minOfPairs(std::uint32_t a, std::uint32_t b) {
    return pairOf(lowOf(a) < lowOf(b) ? lowOf(a) : lowOf(b),
                  highOf(a) < highOf(b) ? highOf(a) : highOf(b));
}

#endif

}  // namespace QEL
