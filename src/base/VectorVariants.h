#pragma once

#include <climits>  // Says which C library there is.

/// Before a function with loops over plain numbers: compiles it a second time, for processors with
/// AVX2. Both give the same, since products and sums stay apart.
#if defined(__x86_64__) && defined(__GLIBC__) && defined(__OPTIMIZE__) && !defined(__clang__) && \
    !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define QEL_VECTOR_VARIANTS [[gnu::target_clones("avx2", "default")]]
#else
#define QEL_VECTOR_VARIANTS
#endif
