#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Vector.h"

namespace QEL {

/// Finds the nearest value of a table, by the squared difference in single precision. Of equally
/// near ones the first counts, and beyond 1e10 none does: then it is entry 0.
class NearestEntry {
public:
    struct Found {
        int index = 0;
        float square = 1e10f;
    };

    explicit NearestEntry(const Vector<float>& table) {
        constexpr float kFar = std::numeric_limits<float>::infinity();
        for (int i = 0; i < table.size(); ++i) {
            if (std::isfinite(table[i])) sorted_.pushBack({table[i], i});
        }
        std::sort(sorted_.begin(), sorted_.end(),
                  [](const Entry& a, const Entry& b) { return a.value < b.value; });
        // Gives every value two neighbours on both sides.
        sorted_.insert(sorted_.begin(), 2, {-kFar, 0});
        sorted_.insert(sorted_.end(), 2, {kFar, 0});
    }

    // The nearest entry. The squared difference grows with the distance, so only neighbours are
    // looked at, and what is as near as these after rounding.
    Found find(float x) const {
        const Entry* const right = lowerBound(x);
        const Entry* const left = right - 1;
        const auto squareOf = [x](const Entry* entry) {
            return (x - entry->value) * (x - entry->value);
        };
        const float toLeft = squareOf(left);
        const float toRight = squareOf(right);
        Found found;
        const float nearest = toLeft < toRight ? toLeft : toRight;
        if (!(nearest < found.square)) return found;
        found.square = nearest;
        found.index = toLeft < toRight ? left->index : right->index;
        const bool isTie = (toLeft == toRight) | (squareOf(left - 1) == nearest) |
                           (squareOf(right + 1) == nearest);
        if (!isTie) return found;
        for (const Entry* e = left; squareOf(e) == nearest; --e) {
            found.index = std::min(found.index, e->index);
        }
        for (const Entry* e = right; squareOf(e) == nearest; ++e) {
            found.index = std::min(found.index, e->index);
        }
        return found;
    }

private:
    struct Entry {
        float value;
        int index;
    };

    const Entry* lowerBound(float x) const {
        const Entry* first = sorted_.begin() + 2;
        int n = sorted_.size() - 4;
        while (n > 0) {  // Without a branch that depends on the value.
            const int half = (n + 1) / 2;
            first += (first[half - 1].value < x) * half;
            n -= half;
        }
        return first;
    }

    Array<Entry> sorted_;
};

}  // namespace QEL
