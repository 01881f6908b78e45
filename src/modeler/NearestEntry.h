#pragma once

#include <algorithm>
#include <cmath>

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
        for (int i = 0; i < table.size(); ++i) {
            if (std::isfinite(table[i])) sorted_.pushBack({table[i], i});
        }
        std::sort(sorted_.begin(), sorted_.end(),
                  [](const Entry& a, const Entry& b) { return a.value < b.value; });
    }

    // The square grows away from the value, so only its neighbours can be nearest, and what is as
    // near as they are after rounding.
    Found find(float x) const {
        const Entry* right = lowerBound(x);
        const Entry* left = right;
        Found found;
        const auto look = [&](const Entry& entry) {
            const float square = (x - entry.value) * (x - entry.value);
            if (!(square <= found.square) || !(square < 1e10f)) return false;
            if (square < found.square || entry.index < found.index) found.index = entry.index;
            found.square = square;
            return true;
        };
        while (left > sorted_.begin() && look(left[-1])) --left;
        while (right < sorted_.end() && look(*right)) ++right;
        return found;
    }

private:
    struct Entry {
        float value;
        int index;
    };

    const Entry* lowerBound(float x) const {
        const Entry* first = sorted_.begin();
        int n = sorted_.size();
        while (n > 0) {  // Without a branch that depends on the value.
            const int half = (n + 1) / 2;
            first += first[half - 1].value < x ? half : 0;
            n -= half;
        }
        return first;
    }

    Array<Entry> sorted_;
};

}  // namespace QEL
