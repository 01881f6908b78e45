#pragma once

#include <bit>

#include "feature/FixedFft.h"

namespace ORV {

/// Logarithms of integers.
class Tools {
public:
    /// The binary logarithm, rounded down; 0 for 0.
    static int floorLog2(int x) { return x > 0 ? std::bit_width(static_cast<unsigned>(x)) - 1 : 0; }
    static int ceilLog2(int x) { return x > 0 ? std::bit_width(static_cast<unsigned>(x) - 1) : 0; }
    /// 4096 times the natural logarithm, by the highest 8 bits of the number.
    static int logInt12(int x) { return QEL::FixedFft::logInt12(static_cast<unsigned>(x)); }
};

}  // namespace ORV
