#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

namespace QEL {

/// Allows this process only `byteCount` more memory than it has. Use it in a process that ends
/// soon.
inline void makeMemoryShort(rlim_t byteCount = 16 << 20) {
    std::ifstream statm("/proc/self/statm");
    rlim_t pages = 0;
    statm >> pages;
    const rlim_t size = pages * static_cast<rlim_t>(::getpagesize()) + byteCount;
    const rlimit limit{size, size};
    ::setrlimit(RLIMIT_AS, &limit);
}

}  // namespace QEL
