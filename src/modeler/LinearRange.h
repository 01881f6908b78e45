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

/// Refuses a part of a whole that isn't from 0 to 1.
void checkQuantil(float quantil);
/// The range for all means but the quantile of the outermost ones.
LinearRange<255> meanRangeOf(const Matrix<float>& means, float quantil);

/// A stored code of so many bits, at the width that is wanted here.
inline int rescaledCode(int code, long long bits, int wantedBits) {
    const long long shift = bits - wantedBits;
    if (shift >= 8 || shift <= -8) return 0;
    return (shift > 0 ? code >> shift : code << -shift) & 255;
}

}  // namespace QEL
