#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

namespace QEL {

/// Leaves this process so much more than it has. For one that ends soon.
inline void makeMemoryShort(rlim_t byteCount = 16 << 20) {
    std::ifstream statm("/proc/self/statm");
    rlim_t pages = 0;
    statm >> pages;
    const rlim_t size = pages * static_cast<rlim_t>(::getpagesize()) + byteCount;
    const rlimit limit{size, size};
    ::setrlimit(RLIMIT_AS, &limit);
}

}  // namespace QEL
