#pragma once

#include "base/FixedPointNumber.h"

namespace QEL {

// Interpolated from tables, with integers only: the same on every processor.

/// About tanh x; exactly 1 or -1 from 7.875 on. sampledTanh(0) is not quite 0.
Fixed16 sampledTanh(Fixed16 x);
/// About e^x for x below 0; 1 from there on.
Fixed16 sampledExp(Fixed16 x);
/// About ln x from 1 to 9.7; 0 below.
Fixed16 sampledLog(Fixed16 x);

}  // namespace QEL
