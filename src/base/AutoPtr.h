#pragma once

#include <memory>

namespace QEL {

/// The only owner of an object. Assignment moves the ownership.
template <class T>
using AutoPtr = std::unique_ptr<T>;

}  // namespace QEL
