#pragma once

#include <climits>  // Included to learn which C library there is.

/// Put this before a function with loops over plain numbers. It is then compiled twice, the second
/// time for processors with AVX2. Both forms give the same results, since products and sums are
/// rounded separately.
#if defined(__x86_64__) && defined(__GLIBC__) && defined(__OPTIMIZE__) && !defined(__clang__) && \
    !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define QEL_VECTOR_VARIANTS [[gnu::target_clones("avx2", "default")]]
#else
#define QEL_VECTOR_VARIANTS
#endif
