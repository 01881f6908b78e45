#pragma once

#include <algorithm>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/FixedPointNumber.h"

namespace QEL {

/// Picks values by their rank. Works on a copy of its own, which every question reorders, so
/// threads must not share one.
template <class T>
class QuantileSelector {
public:
    explicit QuantileSelector(Array<T> values) : values_(std::move(values)) {
        if (values_.empty()) {
            QEL_THROW(IllegalArgumentException, "empty array in QuantileSelector");
        }
    }

    /// The value below which the share q of all values lies: the smallest for 0, the greatest for
    /// 1.
    T getQuantile(float q) const { return getQuantile(q, values_); }
    /// The same for the values of an array, which must have one at least. Changes their order.
    static T getQuantile(float q, Array<T>& values) {
        const int last = values.size() - 1;
        const int rank = std::clamp(saturate<int>(static_cast<float>(last) * q), 0, last);
        return selectNth(static_cast<unsigned>(rank), 0, static_cast<unsigned>(last) + 1, values);
    }

    /// Finds the value that would have the index `rank` if the positions from `from` up to before
    /// `to` were sorted. Changes their order. For fewer than two positions, returns the value at
    /// the first.
    static T selectNth(unsigned rank, unsigned from, unsigned to, Array<T>& values) {
        T* const first = values.begin() + from;
        if (to < from + 2) return *first;
        T* const nth = first + std::min(rank, to - from - 1);
        // Not-a-number counts as the greatest value, since the algorithm needs a strict order.
        std::nth_element(first, nth, values.begin() + to, [](const T& a, const T& b) {
            if constexpr (std::is_floating_point_v<T>) return a < b || (b != b && a == a);
            return a < b;
        });
        return *nth;
    }

private:
    mutable Array<T> values_;
};

}  // namespace QEL
