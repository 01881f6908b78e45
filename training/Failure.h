#pragma once

#include <cstdio>
#include <exception>

#include "base/Exception.h"

namespace training {

/// Prints the exception that was caught. Returns the exit code for `main`.
inline int reportFailure() {
    try {
        throw;
    } catch (const QEL::Exception& e) {
        std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s\n", e.what());
    }
    return 1;
}

}  // namespace training
