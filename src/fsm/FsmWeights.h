#pragma once

#include <algorithm>
#include <cstdint>

#include "base/FixedPointNumber.h"

namespace QEL {

/// Adds weighted costs. A forbidden cost stays forbidden, and no sum wraps into a good one.
template <class... Costs>
constexpr ModelScore sumOfWeighted(Costs... costs) {
    const std::int64_t limit = WORSTSCORE.raw();
    if (((costs >= WORSTSCORE) || ...)) return WORSTSCORE;
    const std::int64_t sum = (std::int64_t{costs.raw()} + ...);
    return ModelScore::fromRaw(static_cast<int>(std::clamp(sum, -limit, limit)));
}

}  // namespace QEL
