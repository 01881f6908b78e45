#pragma once

#include "base/IntegerMatrix.h"

namespace QEL {

/// Adds the algorithms for real numbers.
template <class T>
class Matrix : public IntegerMatrix<T> {
public:
    using IntegerMatrix<T>::IntegerMatrix;

    /// Decomposes A = U * diag(w) * V^T. This matrix becomes U. The singular values are not sorted;
    /// all are 0 when the iteration did not converge.
    Matrix& svd(Vector<T>& w, Matrix& v);
    /// Becomes a * b^T. A last column that only b has is a bias; the extra column stays 0.
    Matrix& mulMT(const Matrix& a, const Matrix& b, bool extraColumn);
    /// Becomes the inverse of m; stays as it is when there is none.
    Matrix& inv(const Matrix& m);
    Matrix& inv() { return inv(*this); }
    /// Copies a block from the rows from `startRow` on to the beginning of this matrix.
    void extract(const Matrix& source, int startRow, int rowN, int colN);

    /// Turns each row of scores into probabilities. The last column is a class with the score 0.
    void softmax();
    void tanh();

    // Differences of targets and outputs. A target is a row of numbers or the index of a class.
    void linearDelta(const Matrix& output, const Matrix& targets);
    void linearDelta(const Matrix& output, const Vector<short>& targetX);
    void softmaxDelta(const Matrix& output, const Matrix& targets);
    void softmaxDelta(const Matrix& output, const Vector<short>& targetX);

    /// The logarithm of the product of the diagonal; turns `sign` for each negative element.
    double logdet(double& sign) const;
    /// The entropy of each row's smoothed counts, weighted by its sum.
    double entropy() const;
};

extern template class Matrix<float>;
extern template class Matrix<double>;

/// Schraudolph's approximation of e^x from `factor` * x, the factor being 2^20 / ln 2 for e^x: the
/// number is written straight into the upper half of a double.
inline double fastExp(double x, double factor = 1512775.0) {
    const auto k = static_cast<std::uint32_t>(saturate<int>(x * factor)) + 1072632448u;
    return std::bit_cast<double>(std::uint64_t{k} << 32);
}

}  // namespace QEL
