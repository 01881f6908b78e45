#pragma once

#include <string>

#include "base/Exception.h"

namespace QEL {

/// Calls f and returns the message of the exception that it throws; "(null)" if the exception has
/// none.
template <class F>
std::string messageOf(F f) {
    try {
        f();
    } catch (const Exception& e) {
        return e.message() ? e.message() : "(null)";
    }
    return "(nothing thrown)";
}

}  // namespace QEL
