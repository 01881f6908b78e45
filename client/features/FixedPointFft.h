#pragma once

#include "feature/FixedFft.h"

namespace ORV {

using Complex = QEL::ComplexFreqPoint;

/// Transforms n real samples, which serve as work area, into n / 2 + 1 bins, divided by 2 to the
/// power of what it adds to the exponent. Does nothing for an n other than 64, 256, 512 and 1024.
inline void FIXP_FFT_NEW(short* data, Complex* out, std::int8_t* exponent, unsigned int n) {
    if (!QEL::FixedFft::isSupported(static_cast<int>(n))) return;
    const short last = QEL::FixedFft::transform(data, out, *exponent, static_cast<int>(n));
    out[n / 2] = {last, 0};
}

/// 4096 * ln x, and -22713 for 0.
inline int logInt12(unsigned int x) { return QEL::FixedFft::logInt12(x); }

}  // namespace ORV
