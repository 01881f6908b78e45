#pragma once

#include <bit>
#include <climits>
#include <compare>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace QEL {

/// Turns a floating-point number into an integer, with the same result on every processor.
/// Fractions are cut off. Numbers out of range become the nearest limit, not-a-number becomes 0.
template <class To, class From>
constexpr To saturate(From x) {
    static_assert(std::is_integral_v<To> && std::is_floating_point_v<From>);
#if defined(__arm__) && defined(__ARM_FP) && (__ARM_FP & 4)
    // On ARM, one instruction does just that.
    if constexpr (sizeof(To) == sizeof(int) && std::is_same_v<From, float>) {
        if (!std::is_constant_evaluated()) {
            To whole = 0;
            if constexpr (std::is_signed_v<To>) {
                __asm__("vcvt.s32.f32 %0, %1" : "=t"(whole) : "t"(x));
            } else {
                __asm__("vcvt.u32.f32 %0, %1" : "=t"(whole) : "t"(x));
            }
            return whole;
        }
    }
#endif
    if (x != x) return 0;
    // The highest value may round up to a power of two, which is already out of range.
    if (x >= static_cast<From>(std::numeric_limits<To>::max())) {
        return std::numeric_limits<To>::max();
    }
    if (x <= static_cast<From>(std::numeric_limits<To>::min())) {
        return std::numeric_limits<To>::min();
    }
    return static_cast<To>(x);
}

/// The position of the highest set bit; 0 for 0.
constexpr int floorLog2(unsigned int x) { return x ? std::bit_width(x) - 1 : 0; }

/// A real number that is stored as an integer of type I. It has as many fraction bits as F has
/// bits.
template <class I, class F>
class FixedPointNumber {
public:
    static constexpr int kFractionBits = sizeof(F) * CHAR_BIT;

    FixedPointNumber() = default;
    /// Fractions are cut off toward zero, and what is out of range becomes the nearest limit.
    explicit constexpr FixedPointNumber(float x)
        : raw_(saturate<I>(x * static_cast<float>(1 << kFractionBits))) {}
    explicit constexpr FixedPointNumber(double x)
        : raw_(saturate<I>(x * static_cast<double>(1 << kFractionBits))) {}
    explicit constexpr FixedPointNumber(int n)
        : raw_(static_cast<I>(static_cast<std::uint32_t>(n) << kFractionBits)) {}

    static constexpr FixedPointNumber fromRaw(I raw) {
        FixedPointNumber x{};
        x.raw_ = raw;
        return x;
    }
    /// Makes a number from a raw value. Values out of range become the nearest limit.
    static constexpr FixedPointNumber fromRawSaturated(std::int64_t raw) {
        constexpr std::int64_t highest = std::numeric_limits<I>::max();
        constexpr std::int64_t lowest = std::numeric_limits<I>::min();
        return fromRaw(static_cast<I>(raw > highest ? highest : raw < lowest ? lowest : raw));
    }

    constexpr I raw() const { return raw_; }
    constexpr float toFloat() const {
        return static_cast<float>(raw_) * (1.0f / static_cast<float>(1 << kFractionBits));
    }
    /// Rounds toward minus infinity.
    constexpr int toInt() const { return raw_ >> kFractionBits; }

    // Sums wrap at 32 bits.
    friend constexpr FixedPointNumber operator+(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(static_cast<I>(static_cast<std::uint32_t>(a.raw_) +
                                      static_cast<std::uint32_t>(b.raw_)));
    }
    friend constexpr FixedPointNumber operator-(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(static_cast<I>(static_cast<std::uint32_t>(a.raw_) -
                                      static_cast<std::uint32_t>(b.raw_)));
    }
    constexpr FixedPointNumber operator-() const {
        return fromRaw(static_cast<I>(0u - static_cast<std::uint32_t>(raw_)));
    }
    friend constexpr FixedPointNumber operator*(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(static_cast<I>(std::int64_t{a.raw_} * b.raw_ >> kFractionBits));
    }
    friend constexpr FixedPointNumber operator/(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(static_cast<I>(std::int64_t{a.raw_} * (1 << kFractionBits) / b.raw_));
    }
    constexpr FixedPointNumber& operator+=(FixedPointNumber b) { return *this = *this + b; }
    constexpr FixedPointNumber& operator-=(FixedPointNumber b) { return *this = *this - b; }
    constexpr FixedPointNumber& operator*=(FixedPointNumber b) { return *this = *this * b; }

    friend constexpr bool operator==(FixedPointNumber a, FixedPointNumber b) = default;
    friend constexpr auto operator<=>(FixedPointNumber a, FixedPointNumber b) = default;

    // Takes its arguments by value, so that loops over arrays vectorise.
    friend constexpr FixedPointNumber min(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(a.raw_ < b.raw_ ? a.raw_ : b.raw_);
    }
    friend constexpr FixedPointNumber max(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(a.raw_ > b.raw_ ? a.raw_ : b.raw_);
    }

private:
    I raw_;
};

/// Scores and costs: lower is better.
using ModelScore = FixedPointNumber<int, char>;
/// The type for neural networks and the functions of SampledFunctions.h.
using Fixed16 = FixedPointNumber<int, short>;

/// The cost of what can't be: an unreachable state, an end where there is none, a missing path.
inline constexpr ModelScore WORSTSCORE = ModelScore::fromRaw(0x40000000);

/// Multiplies a cost by a weight. A forbidden cost stays forbidden at any weight. No product leaves
/// the range up to `WORSTSCORE`.
constexpr ModelScore weigh(ModelScore weight, ModelScore cost) {
    if (cost >= WORSTSCORE) return WORSTSCORE;
    const std::int64_t product =
        std::int64_t{weight.raw()} * cost.raw() >> ModelScore::kFractionBits;
    constexpr std::int64_t limit = WORSTSCORE.raw();
    const bool fits = static_cast<std::uint64_t>(product + limit) <= 2 * limit;
    return ModelScore::fromRaw(static_cast<int>(fits ? product : product < 0 ? -limit : limit));
}

}  // namespace QEL
