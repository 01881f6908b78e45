#pragma once

#include <string>

#include "base/Log.h"

namespace QEL {

/// What an operation does that this edition only names.
inline void disabled(const char* operation) {
    Log::getInfo()->write((std::string(operation) + " is disabled ").c_str());
}

}  // namespace QEL
