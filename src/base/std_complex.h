#pragma once

#include <complex>

namespace QEL {

/// A complex number. The real part comes first.
template <class T>
using std_complex = std::complex<T>;

}  // namespace QEL
