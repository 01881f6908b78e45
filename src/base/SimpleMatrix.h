#pragma once

#include <algorithm>
#include <type_traits>

#include "base/StringBuffer.h"
#include "base/Vector.h"

namespace QEL {

/// A table of numbers. All are in one array, row after row.
template <class T>
class SimpleMatrix {
public:
    SimpleMatrix() = default;
    /// Makes a matrix in which all numbers are 0.
    SimpleMatrix(int rows, int cols) : rows_(rows), cols_(cols) { block_.resize_(count(), T()); }

    int rows() const { return rows_; }
    int cols() const { return cols_; }
    T* row(std::ptrdiff_t r) { return block_.data() + r * cols_; }
    const T* row(std::ptrdiff_t r) const { return block_.data() + r * cols_; }
    T* operator[](std::ptrdiff_t r) { return row(r); }
    const T* operator[](std::ptrdiff_t r) const { return row(r); }
    T& at(int r, int c) { return row(r)[c]; }
    const T& at(int r, int c) const { return row(r)[c]; }
    /// All elements in one array, row after row.
    Array<T>& block() { return block_; }
    const Array<T>& block() const { return block_; }

    /// Changes the shape. Elements only keep their values when it stays the same; else they have to
    /// be set.
    void resize(int rows, int cols) {
        if (rows == rows_ && cols == cols_) return;
        checkShape(rows, cols);
        rows_ = cols_ = 0;
        block_.removeAllElements();
        block_ = Array<T>(static_cast<unsigned>(rows * cols));
        rows_ = rows;
        cols_ = cols;
    }
    /// Changes the shape and keeps the elements that fit. New ones get `value`.
    void adjust(int rows, int cols, T value = T()) {
        if (rows == rows_ && cols == cols_) return;
        checkShape(rows, cols);
        if (cols == cols_ && rows > rows_) {
            block_.resize_(rows * cols, value);
            rows_ = rows;
            return;
        }
        Array<T> block(static_cast<unsigned>(rows * cols), value);
        for (int r = 0; r < std::min(rows, rows_); ++r) {
            std::copy_n(row(r), std::min(cols, cols_),
                        block.data() + static_cast<std::ptrdiff_t>(r) * cols);
        }
        block_.swap(block);
        rows_ = rows;
        cols_ = cols;
    }
    /// Takes over an array of rows * cols elements.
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
    /// Not available for fixed-point numbers.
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
    if constexpr (std::is_arithmetic_v<T>) {
        StringBuffer text(16);
        for (int r = 0; r < rows_; ++r) {
            for (int c = 0; c < cols_; ++c) {
                text->append_("%15.5f  ", static_cast<double>(at(r, c)));
            }
            text->append("\n");
        }
        return text;
    } else {
        QEL_THROW(NotImplementedException, "Fixed-point matrices have no text form");
    }
}

// Stored as: rows, columns, their product, the elements row after row.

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
        detail::logAssertion("src/base/MatrixSerialization", __LINE__);
        detail::assertionFailed("length==m*n");
    }
    constexpr int kMaxEmpty = 1 << 20;
    if (n == 0 && std::max(rows, cols) > kMaxEmpty) {
        QEL_THROW(IOException, "ObjectInputStream: corrupt archive (unexpected matrix shape)");
    }
    m.resize(0, 0);
    Array<T> block;
    readElements(in, block, n);
    m.adopt(rows, cols, std::move(block));
}

/// Reads a matrix and throws unless it has this shape.
template <class T>
void read(ObjectInputStream* in, SimpleMatrix<T>& m, int rows, int cols) {
    read(in, m);
    if (m.rows() != rows || m.cols() != cols) {
        QEL_THROW(IOException, "ObjectInputStream: corrupt archive (unexpected matrix shape)");
    }
}

}  // namespace QEL
