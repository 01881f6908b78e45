#pragma once

#include <string>

#include "base/Exception.h"

namespace QEL {

/// The message of the exception that f lets pass; "(null)" for one without.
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
