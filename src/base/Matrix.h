#pragma once

#include "base/IntegerMatrix.h"

namespace QEL {

/// A matrix with the algorithms for real numbers.
template <class T>
class Matrix : public IntegerMatrix<T> {
public:
    using IntegerMatrix<T>::IntegerMatrix;

    /// Decomposes A = U * diag(w) * V^T. This matrix becomes U. The singular values are not sorted;
    /// all are 0 when the iteration did not converge.
    Matrix& svd(Vector<T>& w, Matrix& v);
    /// Sets this matrix to a * b^T. When b has one column more than a, that is a bias. An extra
    /// column of this matrix stays 0.
    Matrix& mulMT(const Matrix& a, const Matrix& b, bool extraColumn);
    /// Sets this matrix to the inverse of m. When m has none, nothing changes.
    Matrix& inv(const Matrix& m);
    Matrix& inv() { return inv(*this); }
    /// Copies a block of the source, from row `startRow` on, to the beginning of this matrix.
    void extract(const Matrix& source, int startRow, int rowN, int colN);

    /// Turns the scores in each row into probabilities. The last column stands for a class with the
    /// score 0.
    void softmax();
    void tanh();

    // These subtract outputs from targets. A target is a row of numbers, or the index of a class.
    void linearDelta(const Matrix& output, const Matrix& targets);
    void linearDelta(const Matrix& output, const Vector<short>& targetX);
    void softmaxDelta(const Matrix& output, const Matrix& targets);
    void softmaxDelta(const Matrix& output, const Vector<short>& targetX);

    /// The logarithm of the product of the elements on the diagonal. Each negative one changes the
    /// sign in `sign`.
    double logdet(double& sign) const;
    /// The entropy of each row, whose numbers are taken for counts and smoothed. Rows are weighted
    /// by their sums.
    double entropy() const;
};

extern template class Matrix<float>;
extern template class Matrix<double>;

/// Schraudolph's approximation of an exponential function: writes factor * x straight into the
/// upper half of a double. With the factor 2^20 / ln 2, the result is e^x.
inline double fastExp(double x, double factor = 1512775.0) {
    const auto k = static_cast<std::uint32_t>(saturate<int>(x * factor)) + 1072632448u;
    return std::bit_cast<double>(std::uint64_t{k} << 32);
}

}  // namespace QEL
