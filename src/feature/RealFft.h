#pragma once

#include "base/std_complex.h"

namespace QEL {

/// The m for which n = 2^m; 0 when there is none from 1 on.
int fastlog2(int n);

/// Transforms n real values in place into the real parts of the first and the middle point, then
/// the real and imaginary part of each point between them. False when n is no power of two.
bool FAST(double* b, int n);

/// Computes the conjugated spectrum of the real parts of n values. n must be a power of two.
void FFT(std_complex<float>* data, int n);

}  // namespace QEL
