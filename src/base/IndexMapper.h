#pragma once

#include <algorithm>
#include <type_traits>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// Gives numbers to the indices that a stored part uses, from 0 on without gaps. A writer puts all
/// indices in. A reader assigns the list that it has read, in which an index may stand twice and
/// some may be missing.
template <class T>
class IndexMapper {
public:
    static constexpr T none =
        std::is_same_v<T, int> ? static_cast<T>(0x80000001) : static_cast<T>(0xFFFF);

    /// Gives numbers to those indices of a range that have none yet, in their order.
    void put(const T* first, const T* last) {
        for (; first < last; ++first) {
            const T index = *first;
            if (index == none) continue;
            checkIndex(index);
            if (index >= forward_.size()) forward_.resize_(static_cast<int>(index) + 1, none);
            if (forward_[index] != none) continue;
            forward_[index] = static_cast<T>(inverse_.size());
            inverse_.pushBack(index);
        }
    }
    void put(const Array<T>& indices) { put(indices.begin(), indices.end()); }
    void put(T index) { put(&index, &index + 1); }

    /// Takes over a list that was read, exactly as it is.
    void assign(const Array<T>& list) {
        clear();
        for (T index : list) append(index);
    }
    /// Appends an index that was read, exactly as it is.
    void append(T index) {
        if (index != none) {
            checkIndex(index);
            if (index >= forward_.size()) forward_.resize_(static_cast<int>(index) + 1, none);
            if (forward_[index] == none) forward_[index] = static_cast<T>(inverse_.size());
        }
        inverse_.pushBack(index);
    }
    void clear() {
        forward_.removeAllElements();
        inverse_.removeAllElements();
    }

    /// The new number of an index, or none.
    T operator[](int index) const {
        checkIndex(index);
        return index < forward_.size() ? forward_[index] : none;
    }
    /// The index of a new number, or none.
    T operator()(int number) const {
        if (!isPossible(number)) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::operator()()");
        }
        return number < inverse_.size() ? inverse_[number] : none;
    }
    /// The list of indices by their new numbers, which is stored with the part.
    const Array<T>& getInverse() const { return inverse_; }

    void writeInt(ObjectOutputStream* out, T index) const {
        out->write(index == none ? static_cast<int>(0x80000001)
                                 : static_cast<int>(newNumber(index)));
    }
    /// Writes the new number of an index in 16 bits.
    void writeShort(ObjectOutputStream* out, T index) const {
        out->write(index == none ? short{-1} : static_cast<short>(newNumber(index)));
    }
    T readInt(ObjectInputStream* in) const {
        const int k = in->readInt();
        if (k == static_cast<int>(0x80000001)) return none;
        if (!isPossible(k)) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::operator()()");
        }
        return originalOf(k);
    }
    /// Reads a number of 16 bits and returns its index.
    T readShort(ObjectInputStream* in) const {
        const auto k = static_cast<unsigned short>(in->readShort());
        return k == 0xFFFF ? none : originalOf(k);
    }
    /// The index for a stored number. Throws when there is none.
    T originalOf(int number) const {
        if (number < 0 || number >= inverse_.size() || inverse_[number] == none) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::readInt");
        }
        return inverse_[number];
    }

private:
    static bool isPossible(long long index) {
        return index >= 0 && index < (std::is_same_v<T, int> ? 0x7FFFFFFF : 0xFFFF);
    }
    static void checkIndex(long long index) {
        if (!isPossible(index)) {
            QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::operator[]()");
        }
    }
    T newNumber(T index) const {
        const T number = (*this)[index];
        if (number == none) QEL_THROW(IndexOutOfBoundsException, "IndexMapper<T_>::writeInt");
        return number;
    }

    Array<T> forward_;
    Array<T> inverse_;
};

}  // namespace QEL
