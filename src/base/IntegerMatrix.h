#pragma once

#include <algorithm>

#include "base/SimpleMatrix.h"

namespace QEL {

/// A matrix with the operations that also work for whole numbers.
template <class T>
class IntegerMatrix : public SimpleMatrix<T> {
public:
    using SimpleMatrix<T>::SimpleMatrix;

    // A row. The index is checked; loops use `row`, which doesn't.
    T* operator[](std::ptrdiff_t r) { return this->row(checkedRow(r)); }
    const T* operator[](std::ptrdiff_t r) const { return this->row(checkedRow(r)); }
    /// A copy of the row.
    Vector<T> getRow(int r) const {
        checkedRow(r);
        Vector<T> copy;
        copy.resize(this->cols_);
        std::copy_n(this->row(r), this->cols_, copy.begin());
        return copy;
    }

    // Sets this matrix to a + b. It may be one of them.
    void add(const IntegerMatrix& a, const IntegerMatrix& b) {
        combine(a, b, [](T x, T y) { return static_cast<T>(x + y); });
    }
    void sub(const IntegerMatrix& a, const IntegerMatrix& b) {
        combine(a, b, [](T x, T y) { return static_cast<T>(x - y); });
    }
    /// Multiplies element by element.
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
    std::ptrdiff_t checkedRow(std::ptrdiff_t r) const {
        if (r < 0 || r >= this->rows_) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal IntegerMatrix indices");
        }
        return r;
    }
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

}  // namespace QEL
