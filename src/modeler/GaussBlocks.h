#pragma once

namespace QEL {

/// The sum of term(d) over the dimensions: first in blocks of four, then a pair and a single one,
/// in single precision within a block. Stops after a block when the sum has reached the budget.
template <class Term>
double sumOfBlocks(int dimN, double budget, Term term) {
    double sum = 0.0;
    int d = 0;
    for (; d + 4 <= dimN; d += 4) {
        sum += static_cast<double>(((term(d) + term(d + 1)) + term(d + 2)) + term(d + 3));
        if (budget <= sum) return sum;
    }
    if (d + 2 <= dimN) {
        sum += static_cast<double>(term(d) + term(d + 1));
        if (budget <= sum) return sum;
        d += 2;
    }
    if (d < dimN) sum += static_cast<double>(term(d));
    return sum;
}

/// The squared distance of a frame from a mean.
inline double squaredDistance(const float* x, const float* mean, int dimN, double budget = 1e300) {
    return sumOfBlocks(dimN, budget, [&](int d) {
        const float diff = x[d] - mean[d];
        return diff * diff;
    });
}

}  // namespace QEL
