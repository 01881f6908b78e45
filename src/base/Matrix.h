#pragma once

#include <algorithm>

#include "base/StringBuffer.h"
#include "base/Vector.h"

namespace QEL {

/// Numbers in rows and columns, all in one block row after row.
template <class T>
class SimpleMatrix {
public:
    SimpleMatrix() = default;
    /// All zero.
    SimpleMatrix(int rows, int cols) : rows_(rows), cols_(cols) { block_.resize_(count(), T()); }

    int rows() const { return rows_; }
    int cols() const { return cols_; }
    T* row(std::ptrdiff_t r) { return block_.data() + r * cols_; }
    const T* row(std::ptrdiff_t r) const { return block_.data() + r * cols_; }
    T* operator[](std::ptrdiff_t r) { return row(r); }
    const T* operator[](std::ptrdiff_t r) const { return row(r); }
    T& at(int r, int c) { return row(r)[c]; }
    const T& at(int r, int c) const { return row(r)[c]; }
    /// The block of all elements.
    Array<T>& block() { return block_; }
    const Array<T>& block() const { return block_; }

    /// Keeps nothing unless the shape is the same. New elements are not set.
    void resize(int rows, int cols) {
        if (rows == rows_ && cols == cols_) return;
        checkShape(rows, cols);
        rows_ = cols_ = 0;
        block_ = Array<T>(static_cast<unsigned>(rows * cols));
        rows_ = rows;
        cols_ = cols;
    }
    /// Keeps the elements that fit; new ones are `value`.
    void adjust(int rows, int cols, T value = T()) {
        if (rows == rows_ && cols == cols_) return;
        checkShape(rows, cols);
        Array<T> block(static_cast<unsigned>(rows * cols), value);
        for (int r = 0; r < std::min(rows, rows_); ++r) {
            std::copy_n(row(r), std::min(cols, cols_),
                        block.data() + static_cast<std::ptrdiff_t>(r) * cols);
        }
        block_.swap(block);
        rows_ = rows;
        cols_ = cols;
    }
    /// Takes over a block that has rows * cols elements.
    void adopt(int rows, int cols, Array<T>&& block) {
        block_ = std::move(block);
        rows_ = rows;
        cols_ = cols;
    }
    void fill(T value) { std::fill(block_.begin(), block_.end(), value); }

    bool operator==(const SimpleMatrix& other) const {
        if (rows_ != other.rows_ || cols_ != other.cols_) {
            QEL_THROW(IllegalArgumentException, "Sizes of source and target SimpleMatrix differ");
        }
        return block_ == other.block_;
    }
    String toString() const;

protected:
    static void checkShape(int rows, int cols) {
        if (rows < 0 || cols < 0 || static_cast<long long>(rows) * cols > 0x7FFFFFFF) {
            throwException(OutOfMemoryError("out of memory"));
        }
    }
    int count() const {
        checkShape(rows_, cols_);
        return rows_ * cols_;
    }

    int rows_ = 0;
    int cols_ = 0;
    Array<T> block_;
};

template <class T>
String SimpleMatrix<T>::toString() const {
    StringBuffer text(16);
    for (int r = 0; r < rows_; ++r) {
        for (int c = 0; c < cols_; ++c) {
            if constexpr (requires(T x) { x.toFloat(); }) {
                text->append_("%15.5f  ", static_cast<double>(at(r, c).toFloat()));
            } else {
                text->append_("%15.5f  ", static_cast<double>(at(r, c)));
            }
        }
        text->append("\n");
    }
    return text;
}

/// Adds what works for whole numbers too.
template <class T>
class IntegerMatrix : public SimpleMatrix<T> {
public:
    using SimpleMatrix<T>::SimpleMatrix;

    /// A copy of the row; loops take `row`.
    Vector<T> getRow(int r) const {
        if (r < 0 || r >= this->rows_) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal IntegerMatrix indices");
        }
        Vector<T> copy;
        copy.resize(this->cols_);
        std::copy_n(this->row(r), this->cols_, copy.begin());
        return copy;
    }

    // The result may be one of the operands.
    void add(const IntegerMatrix& a, const IntegerMatrix& b) {
        combine(a, b, [](T x, T y) { return static_cast<T>(x + y); });
    }
    void sub(const IntegerMatrix& a, const IntegerMatrix& b) {
        combine(a, b, [](T x, T y) { return static_cast<T>(x - y); });
    }
    /// Element by element.
    void prod(const IntegerMatrix& a, const IntegerMatrix& b) {
        combine(a, b, [](T x, T y) { return static_cast<T>(x * y); });
    }

    Vector<T> operator*(const Vector<T>& v) const {
        if (v.size() != this->cols_) {
            QEL_THROW(IllegalArgumentException, "Mismatch between IntegerMatrix and Vector");
        }
        Vector<T> product;
        product.resize(this->rows_);
        for (int r = 0; r < this->rows_; ++r) {
            const T* x = this->row(r);
            T sum{};
            for (int c = 0; c < this->cols_; ++c) sum = static_cast<T>(sum + x[c] * v[c]);
            product[r] = sum;
        }
        return product;
    }

private:
    template <class F>
    void combine(const IntegerMatrix& a, const IntegerMatrix& b, F f) {
        if (a.rows() != b.rows() || a.cols() != b.cols()) {
            QEL_THROW(IllegalArgumentException, "Mismatch between source matrices");
        }
        this->resize(a.rows(), a.cols());
        const int n = this->block_.size();
        for (int i = 0; i < n; ++i) this->block_[i] = f(a.block()[i], b.block()[i]);
    }
};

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
    void linearDelta(const Matrix& output, const Vector<int>& targetX);
    void softmaxDelta(const Matrix& output, const Matrix& targets);
    void softmaxDelta(const Matrix& output, const Vector<int>& targetX);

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

// Rows, columns, their product, the elements row after row.

template <class T>
void write(ObjectOutputStream* out, const SimpleMatrix<T>& m) {
    out->write(m.rows());
    out->write(m.cols());
    write(out, m.block());
}

template <class T>
void read(ObjectInputStream* in, SimpleMatrix<T>& m) {
    const int rows = in->readCount();
    const int cols = in->readCount();
    const int n = in->readInt();
    if (static_cast<long long>(rows) * cols != n) {
        QEL_THROW(Exception, "assertion failed: length==m*n");
    }
    m.resize(0, 0);
    Array<T> block;
    readElements(in, block, n);
    m.adopt(rows, cols, std::move(block));
}

/// A matrix that must have this shape.
template <class T>
void read(ObjectInputStream* in, SimpleMatrix<T>& m, int rows, int cols) {
    read(in, m);
    if (m.rows() != rows || m.cols() != cols) {
        QEL_THROW(IOException, "ObjectInputStream: corrupt archive (unexpected matrix shape)");
    }
}

}  // namespace QEL
