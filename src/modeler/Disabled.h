#pragma once

#include <string>

#include "base/Log.h"

namespace QEL {

/// Called by operations that this edition has only in name. Throws.
inline void disabled(const char* operation) {
    Log::getInfo()->write((std::string(operation) + " is disabled ").c_str());
}

}  // namespace QEL
