#pragma once

#include <climits>

#include "base/Exception.h"
#include "base/Pair.h"
#include "base/Vector.h"

namespace QEL {

/// Holds a number for each component of each mixture: weights, or counts of their use.
template <class T>
class MixtureVectors {
public:
    int getSize() const { return vectors_.size(); }
    /// The capacity that was asked for. Storage grows with what it holds.
    int getCapacity() const { return capacity_; }
    void incrCapacity(int n) {
        if (n <= 0) return;
        if (n > INT_MAX - capacity_) throwException(OutOfMemoryError("out of memory"));
        capacity_ += n;
    }

    void check(int i) const {
        if (i >= 0 && i < getSize()) return;
        QEL_THROW(IndexOutOfBoundsException, "Illegal mixture index");
    }
    Vector<T>& operator[](int i) { return vectors_[i]; }
    const Vector<T>& operator[](int i) const { return vectors_[i]; }
    Vector<T>* begin() { return vectors_.begin(); }
    Vector<T>* end() { return vectors_.end(); }

    /// Returns the index of the new mixture.
    int add(const Vector<T>& v) {
        if (getSize() == capacity_) incrCapacity(1);
        return vectors_.pushBack(v);
    }
    bool hasShapeOf(const MixtureVectors& other) const {
        return std::equal(vectors_.begin(), vectors_.end(), other.vectors_.begin(),
                          other.vectors_.end(),
                          [](const auto& a, const auto& b) { return a.size() == b.size(); });
    }

    /// Replaces each marked component by n, whose values `share` makes from the old one.
    template <class Share>
    void split(int i, const Vector<unsigned short>& flags, unsigned int n, Share share) {
        check(i);
        const Vector<T>& old = vectors_[i];
        if (flags.size() != old.size()) {
            QEL_THROW(IllegalStateException, "Mismatch split flag size and Mixture weight size");
        }
        if (n < 1) QEL_THROW(IllegalArgumentException, "Mixtures can't be split into nothing");
        const auto marked = flags.size() - std::count(flags.begin(), flags.end(), 0);
        const long long newSize = old.size() + (static_cast<long long>(n) - 1) * marked;
        if (newSize == old.size()) return;
        if (newSize > INT_MAX) throwException(OutOfMemoryError("out of memory"));
        Vector<T> result(static_cast<unsigned>(newSize));
        T* out = result.begin();
        for (int k = 0; k < old.size(); ++k) {
            out = flags[k] == 0 ? std::fill_n(out, 1, old[k]) : std::fill_n(out, n, share(old[k]));
        }
        vectors_[i] = result;
    }
    /// Gives the first component of each pair the value that `combine` makes from both, and removes
    /// the second.
    template <class Combine>
    void merge(int i, const Array<Pair<int, int>>& pairs, const char* goneText, Combine combine) {
        if (pairs.empty()) return;
        check(i);
        Vector<T> v(vectors_[i]);
        Array<bool> isGone(static_cast<unsigned>(v.size()), false);
        const auto isComponent = [&](int k) { return k >= 0 && k < v.size(); };
        for (const Pair<int, int>& pair : pairs) {
            if (!isComponent(pair.first) || !isComponent(pair.second) ||
                pair.first == pair.second) {
                QEL_THROW(IndexOutOfBoundsException, "Illegal components of a mixture");
            }
            if (isGone[pair.first] || isGone[pair.second])
                QEL_THROW(IllegalStateException, goneText);
            v[pair.first] = combine(v[pair.first], v[pair.second]);
            isGone[pair.second] = true;
        }
        int n = 0;
        for (int k = 0; k < v.size(); ++k) {
            if (!isGone[k]) v[n++] = v[k];
        }
        v.adjust(n);
        vectors_[i] = v;
    }

    // Stored as: capacity, size, each mixture's vector.
    void write(ObjectOutputStream* out) const {
        out->write(capacity_);
        QEL::write(out, vectors_);
    }
    void read(ObjectInputStream* in) {
        capacity_ = in->readCount();
        const int size = std::max(in->readInt(), 0);
        vectors_.removeAllElements();
        for (int i = 0; i < size; ++i) {
            Vector<T> v;
            QEL::read(in, v);
            vectors_.pushBack(std::move(v));
        }
        capacity_ = std::max(capacity_, size);
    }

private:
    Array<Vector<T>> vectors_;
    int capacity_ = 0;
};

}  // namespace QEL
