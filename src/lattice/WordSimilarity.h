#pragma once

#include "base/Array.h"

namespace QEL::detail {

/// How alike two rows of units are when they are aligned as well as possible. 1 for equal rows,
/// not-a-number for two empty ones. `row` is memory to work in.
template <class PhoneSimilarity>
float wordSimilarity(const Array<unsigned short>& a, const Array<unsigned short>& b,
                     Array<double>& row, PhoneSimilarity phoneSimilarity) {
    const int n = a.size();
    const int m = b.size();
    row.resize(m + 1);
    for (int j = 0; j <= m; ++j) row[j] = j;
    for (int i = 1; i <= n; ++i) {
        double diagonal = row[0];
        row[0] = i;
        for (int j = 1; j <= m; ++j) {
            const double substituted =
                diagonal + 2 * (1 - static_cast<double>(phoneSimilarity(a[i - 1], b[j - 1])));
            const double left = row[j - 1] + 1;
            const double upper = row[j] + 1;
            diagonal = row[j];
            // The order of the comparisons matters: those with not-a-number are false.
            row[j] = left < substituted && left <= upper   ? left
                     : upper < substituted && upper < left ? upper
                                                           : substituted;
        }
    }
    return static_cast<float>(1 - row[m] / (n + m));
}

}  // namespace QEL::detail
