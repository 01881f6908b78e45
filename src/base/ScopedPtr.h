#pragma once

#include <memory>

namespace QEL {

/// Owns an object for the length of a scope.
template <class T>
using ScopedPtr = const std::unique_ptr<T>;

}  // namespace QEL
