#pragma once

#include <climits>

#ifdef __ARM_FEATURE_DSP
#include <arm_acle.h>
#endif

namespace QEL {

// Add and subtract with limits: results out of range become the nearest limit. ARM has an
// instruction for each.

inline int limitedSum(int a, int b) {
#ifdef __ARM_FEATURE_DSP
    return __qadd(a, b);
#else
    int sum;
    return __builtin_add_overflow(a, b, &sum) ? (b < 0 ? INT_MIN : INT_MAX) : sum;
#endif
}

inline int limitedDifference(int a, int b) {
#ifdef __ARM_FEATURE_DSP
    return __qsub(a, b);
#else
    int difference;
    return __builtin_sub_overflow(a, b, &difference) ? (a < 0 ? INT_MIN : INT_MAX) : difference;
#endif
}

}  // namespace QEL
