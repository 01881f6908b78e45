#pragma once

#include <algorithm>

#include "base/FixedPointNumber.h"
#include "base/Matrix.h"

namespace QEL {

/// Numbers as codes from 0 to `kMaxCode` in equal steps.
template <int kMaxCode>
struct LinearRange {
    float min = 0.0f;
    float max = 1.0f;
    float range = 1.0f;

    void set(float newMin, float newMax) {
        min = newMin;
        max = newMax;
        range = newMax - newMin;
    }
    float step() const { return range * (1.0f / static_cast<float>(kMaxCode)); }
    float valueOf(int code) const { return min + step() * static_cast<float>(code); }
    /// The nearest code. Not-a-number gives 0.
    unsigned char codeOf(float x) const {
        const float code = (x - min) * static_cast<float>(kMaxCode) / range + 0.5f;
        return static_cast<unsigned char>(std::clamp(saturate<int>(code), 0, kMaxCode));
    }
};

/// Throws unless the quantile lies between 0 and 1.
void checkQuantil(float quantil);
/// The range that covers all means but the outermost ones, whose share is the quantile.
LinearRange<255> meanRangeOf(const Matrix<float>& means, float quantil);

/// Turns a stored code of `bits` bits into one of `wantedBits` bits.
inline int rescaledCode(int code, long long bits, int wantedBits) {
    const long long shift = bits - wantedBits;
    if (shift >= 8 || shift <= -8) return 0;
    return (shift > 0 ? code >> shift : code << -shift) & 255;
}

}  // namespace QEL
