#pragma once

namespace QEL::detail {

/// Compares two elements, in the form that C functions such as `bsearch` need.
template <class T>
struct SortHelper {
    static int compare(const void* a, const void* b) {
        const T& x = *static_cast<const T*>(a);
        const T& y = *static_cast<const T*>(b);
        return x < y ? -1 : y < x ? 1 : 0;
    }
};

}  // namespace QEL::detail
