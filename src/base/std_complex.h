#pragma once

#include <complex>

namespace QEL {

/// The real and the imaginary part, in this order.
template <class T>
using std_complex = std::complex<T>;

}  // namespace QEL
