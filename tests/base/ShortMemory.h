#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

namespace QEL {

/// Leaves this process 16 MiB more than it has. For one that ends soon.
inline void makeMemoryShort() {
    std::ifstream statm("/proc/self/statm");
    rlim_t pages = 0;
    statm >> pages;
    const rlim_t size = pages * static_cast<rlim_t>(::getpagesize()) + (16 << 20);
    const rlimit limit{size, size};
    ::setrlimit(RLIMIT_AS, &limit);
}

}  // namespace QEL
