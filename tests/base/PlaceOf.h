#pragma once

#include <cstddef>
#include <cstring>

namespace QEL {

/// The place of a virtual function in the table of functions. Hosts that were built with older
/// headers call it by this place.
template <class Operation>
std::ptrdiff_t placeOf(Operation operation) {
    std::ptrdiff_t parts[2];
    static_assert(sizeof parts == sizeof operation);
    std::memcpy(parts, &operation, sizeof parts);
    return parts[0] / std::ptrdiff_t{sizeof(void*)};
}

}  // namespace QEL
