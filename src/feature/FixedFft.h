#pragma once

#include <cstdint>

#include "base/Array.h"

namespace QEL {

/// A complex number of two 16-bit values.
struct ComplexFreqPoint {
    std::int16_t re;
    std::int16_t im;
};

/// Signal processing in whole numbers, with the same results on every processor.
class FixedFft {
public:
    /// Whether there is a transform of n points.
    static constexpr bool isSupported(int n) {
        return n == 64 || n == 256 || n == 512 || n == 1024;
    }

    /// Transforms n real samples into n / 2 points. These are divided by 2 to the power of a
    /// number, which is added to `exponent`. Returns the real value of the point in the middle of
    /// the spectrum. Values that leave 16 bits stop at the limit.
    static std::int16_t transform(const std::int16_t* samples, ComplexFreqPoint* points,
                                  std::int8_t& exponent, int n);
    /// These do the same, the first for processors that work on pairs of 16-bit numbers, the second
    /// for all others.
    static std::int16_t transformPairs(const std::int16_t* samples, ComplexFreqPoint* points,
                                       std::int8_t& exponent, int n);

    /// 4096 * ln x, cut off to an integer. 0 counts as 1/256.
    static int logInt12(std::uint32_t x);

    /// A Hamming window of n values, 32767 for 1.
    static Array<short> hamming(int n);

    static std::int16_t narrow(int x) {
        return static_cast<std::int16_t>(x > 32767 ? 32767 : x < -32768 ? -32768 : x);
    }
};

}  // namespace QEL
