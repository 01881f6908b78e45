#pragma once

#include <algorithm>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// A row of numbers.
template <class T>
class Vector {
public:
    using value_type = T;

    Vector() = default;
    /// Makes a vector of n zeros.
    explicit Vector(unsigned n) : data_(n, T()) {}
    Vector(std::initializer_list<T> values) : data_(values) {}

    int size() const { return data_.size(); }
    T* data() { return data_.data(); }
    const T* data() const { return data_.data(); }
    T* begin() { return data_.begin(); }
    T* end() { return data_.end(); }
    const T* begin() const { return data_.begin(); }
    const T* end() const { return data_.end(); }
    T& operator[](std::ptrdiff_t i) { return data_[i]; }
    const T& operator[](std::ptrdiff_t i) const { return data_[i]; }

    /// Changes the size. Elements only keep their values when it stays the same.
    void resize(int n) {
        if (n != size()) data_ = Array<T>(static_cast<unsigned>(n));
    }
    /// Changes the size and keeps the elements that fit. New ones get `value`.
    void adjust(int n, T value = T()) {
        if (n == size()) return;
        if (n > size()) return data_.resize_(n, value);
        Array<T> data(static_cast<unsigned>(n), value);
        std::copy_n(data_.begin(), n, data.begin());
        data_.swap(data);
    }

    void add(const Vector& a, const Vector& b) {
        checkSizes(a, b);
        resize(a.size());
        for (int i = 0; i < size(); ++i) data_[i] = a[i] + b[i];
    }
    /// Sets this vector to alpha * a + beta * b.
    void add(T alpha, const Vector& a, T beta, const Vector& b) {
        checkSizes(a, b);
        resize(a.size());
        for (int i = 0; i < size(); ++i) data_[i] = alpha * a[i] + beta * b[i];
    }
    Vector& operator+=(const Vector& other) {
        if (other.size() != size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch in source vector size");
        }
        for (int i = 0; i < size(); ++i) data_[i] += other[i];
        return *this;
    }
    /// Adds a multiple of another vector.
    void add(T factor, const Vector& other) {
        if (other.size() != size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch in source vector size");
        }
        for (int i = 0; i < size(); ++i) data_[i] += factor * other[i];
    }
    /// The scalar product.
    T operator*(const Vector& other) const {
        if (other.size() != size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch between source and target vector size");
        }
        T sum{};
        for (int i = 0; i < size(); ++i) sum += data_[i] * other[i];
        return sum;
    }
    /// Copies n elements of the source from `start` on to the beginning of this vector.
    void extract(const Vector& source, int start, int n) {
        if (start < 0 || start >= source.size() || n < 0 || n > source.size() - start ||
            size() == 0 || n > size()) {
            QEL_THROW(IllegalArgumentException, "Illegal size of sub-vector");
        }
        std::copy_n(source.begin() + start, n, begin());
    }
    T minimum(unsigned int& index) const {
        if (size() == 0) QEL_THROW(Exception, "Cannot find minimum element of 0-size vector.");
        const T* smallest = std::min_element(begin(), end());
        index = static_cast<unsigned>(smallest - begin());
        return *smallest;
    }

    bool operator==(const Vector& other) const {
        if (other.size() != size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch between source and target vector size");
        }
        return data_ == other.data_;
    }

    Array<T>& array() { return data_; }
    const Array<T>& array() const { return data_; }

private:
    static void checkSizes(const Vector& a, const Vector& b) {
        if (a.size() != b.size()) {
            QEL_THROW(IllegalArgumentException, "Mismatch between source vectors sizes");
        }
    }

    Array<T> data_;
};

template <class T>
void write(ObjectOutputStream* out, const Vector<T>& v) {
    write(out, v.array());
}

template <class T>
void read(ObjectInputStream* in, Vector<T>& v) {
    v.resize(0);
    readElements(in, v.array(), in->readCount());
}

/// Reads a vector and throws unless it has n elements.
template <class T>
void read(ObjectInputStream* in, Vector<T>& v, int n) {
    read(in, v.array(), n);
}

template <class T>
void readItem(ObjectInputStream* in, Vector<T>& v) {
    read(in, v);
}
template <class T>
void writeItem(ObjectOutputStream* out, const Vector<T>& v) {
    write(out, v);
}

}  // namespace QEL
