#pragma once

#include "base/std_complex.h"

namespace QEL {

/// m for n = 2^m with m from 1 on, else 0.
int fastlog2(int n);

/// Transforms n real values in place into the real parts of the first and the middle point, then
/// the real and imaginary part of each point between them. False when n is no power of two.
bool FAST(double* b, int n);

/// Transforms the real parts of n values, n being a power of two, into the conjugated spectrum.
void FFT(std_complex<float>* data, int n);

}  // namespace QEL
