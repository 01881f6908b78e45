#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

#include "base/FixedPointNumber.h"
#include "base/String.h"

namespace QEL {

/// The best path that ends in a state. The search's own value and the frames since the HMM was
/// entered travel with it.
struct TrellisToken {
    static constexpr std::uint32_t kNoIndex = 0xFFFFFF;

    ModelScore score = WORSTSCORE;
    // The search's value in the low 24 bits, the frames in the HMM above.
    std::uint32_t word = kNoIndex;

    std::uint32_t index() const { return word & kNoIndex; }
    std::uint32_t dur() const { return word >> 24; }
    void setIndex(std::uint32_t index) { word = (word & ~kNoIndex) | (index & kNoIndex); }
    void setDur(std::uint32_t dur) { word = (word & kNoIndex) | dur << 24; }
    bool isReachable() const { return score < WORSTSCORE; }
    String toString() const;
};
static_assert(sizeof(TrellisToken) == 8);

/// Chooses one of two tokens, or of two of their parts, without a branch: compilers would make one,
/// and choices that go either way are slow with it.
template <class T>
T choose(bool isFirst, T a, T b) {
    using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
    Bits chosen = isFirst ? std::bit_cast<Bits>(a) : std::bit_cast<Bits>(b);
    __asm__("" : "+r"(chosen));
    return std::bit_cast<T>(chosen);
}

namespace detail {
class Weird4BitTag;
}

/// Costs in 16 bits, 4 of which are for the fraction. Sums wrap.
template <>
class FixedPointNumber<short, detail::Weird4BitTag> {
public:
    static constexpr int kFractionBits = 4;

    FixedPointNumber() = default;
    /// The 16-bit form of a cost; 1000 and more is unreachable.
    explicit constexpr FixedPointNumber(ModelScore cost)
        : raw_(static_cast<short>(cost.raw() >= 256000 ? 16000 : cost.raw() >> 4)) {}
    static constexpr FixedPointNumber fromRaw(int raw) {
        FixedPointNumber x{};
        x.raw_ = static_cast<short>(raw);
        return x;
    }

    constexpr short raw() const { return raw_; }
    friend constexpr FixedPointNumber operator+(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(a.raw_ + b.raw_);
    }
    friend constexpr FixedPointNumber operator-(FixedPointNumber a, FixedPointNumber b) {
        return fromRaw(a.raw_ - b.raw_);
    }
    friend constexpr bool operator==(FixedPointNumber a, FixedPointNumber b) = default;
    friend constexpr auto operator<=>(FixedPointNumber a, FixedPointNumber b) = default;

private:
    short raw_;
};

using TinyScore = FixedPointNumber<short, detail::Weird4BitTag>;

/// A `TrellisToken` of half the size.
struct TinyTrellisToken {
    static constexpr TinyScore kWorst = TinyScore::fromRaw(16000);

    TinyScore score = kWorst;
    std::uint16_t index = 0xFFFF;

    bool isReachable() const { return score < kWorst; }
};
static_assert(sizeof(TinyTrellisToken) == 4);

}  // namespace QEL
