#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "base/HeapManager.h"

namespace QEL {

/// A view of consecutive elements.
template <class T>
struct ArrayRange {
    const T* first = nullptr;
    const T* last = nullptr;

    const T* begin() const { return first; }
    const T* end() const { return last; }
    int size() const { return static_cast<int>(last - first); }
    const T& operator[](std::ptrdiff_t i) const { return first[i]; }
};

/// The growable array behind almost every data structure. Numbers are left uninitialised where no
/// value is given. Its capacity never shrinks by itself.
template <class T>
class Array {
    static constexpr bool kPlain = std::is_trivially_copyable_v<T>;
    static constexpr std::size_t kSmall = 64;

public:
    using value_type = T;

    Array() = default;
    explicit Array(unsigned n) {
        begin_ = allocate(n);
        end_ = capacityEnd_ = begin_ + n;
        constructOrFree([&] { constructDefault(begin_, end_); });
    }
    Array(unsigned n, const T& value) {
        begin_ = allocate(n);
        end_ = capacityEnd_ = begin_ + n;
        constructOrFree([&] { std::uninitialized_fill(begin_, end_, value); });
    }
    Array(std::initializer_list<T> values) { construct_(values.begin(), values.end()); }
    explicit Array(const ArrayRange<T>& range) { construct_(range.begin(), range.end()); }
    Array(const Array& other) { construct_(other.begin_, other.end_); }
    Array(Array&& other) noexcept { swap(other); }
    ~Array() { release(); }

    Array& operator=(const Array& other) {
        if (this == &other) return *this;
        if (other.size() > capacity()) {
            Array copy(other);
            swap(copy);
            return *this;
        }
        const int common = std::min(size(), other.size());
        std::copy(other.begin_, other.begin_ + common, begin_);
        if (other.size() > common) {
            end_ = std::uninitialized_copy(other.begin_ + common, other.end_, end_);
        } else {
            destroyFrom(begin_ + common);
        }
        return *this;
    }
    Array& operator=(Array&& other) noexcept {
        if (this != &other) {
            Array old(std::move(*this));
            swap(other);
        }
        return *this;
    }

    int size() const { return static_cast<int>(end_ - begin_); }
    int capacity() const { return static_cast<int>(capacityEnd_ - begin_); }
    bool empty() const { return begin_ == end_; }
    T* begin() { return begin_; }
    T* end() { return end_; }
    const T* begin() const { return begin_; }
    const T* end() const { return end_; }
    T* data() { return begin_; }
    const T* data() const { return begin_; }
    T& operator[](std::ptrdiff_t i) { return begin_[i]; }
    const T& operator[](std::ptrdiff_t i) const { return begin_[i]; }
    T& back() { return end_[-1]; }
    const T& back() const { return end_[-1]; }
    operator ArrayRange<T>() const { return {begin_, end_}; }

    /// Replaces all elements by copies of this range.
    void construct_(const T* first, const T* last) {
        Array copy;
        const auto n = static_cast<std::size_t>(last - first);
        copy.begin_ = copy.end_ = allocate(n);
        copy.capacityEnd_ = copy.begin_ + n;
        copy.end_ = std::uninitialized_copy(first, last, copy.begin_);
        swap(copy);
    }

    /// Returns the index of the new element.
    int pushBack(const T& x) { return append(x); }
    int pushBack(T&& x) { return append(std::move(x)); }

    void increaseCapacity_() { ensureCapacity_(2 * std::size_t(size()) + 1); }
    void ensureCapacity(std::size_t n) {
        if (n > std::size_t(capacity())) ensureCapacity_(n);
    }
    /// Moves the elements into memory for exactly n elements.
    void ensureCapacity_(std::size_t n) {
        Storage storage(n);
        moveInto(storage);
    }

    /// Changes the number of elements. New ones have the default value, 0 for numbers.
    void resize(int n) {
        growFor(n);
        T* newEnd = begin_ + n;
        if (newEnd > end_) {
            std::uninitialized_value_construct(end_, newEnd);
            end_ = newEnd;
        } else {
            destroyFrom(newEnd);
        }
    }
    void resize_(int n, const T& value) {
        if (n <= size()) {
            destroyFrom(begin_ + n);
            return;
        }
        const T copy(value);
        growFor(n);
        std::uninitialized_fill(end_, begin_ + n, copy);
        end_ = begin_ + n;
    }

    /// Adds n elements, which the caller has to set. Returns the first.
    T* extend_(int n) {
        static_assert(kPlain);
        growFor(size() + n);
        end_ += n;
        return end_ - n;
    }

    /// Inserts n copies of the value before `pos`.
    T* insert(T* pos, int n, const T& value) {
        const std::ptrdiff_t at = pos - begin_;
        if (n <= 0) return pos;
        const T copy(value);
        if (capacityEnd_ - end_ < n) {
            ensureCapacity_(std::size_t(size()) + std::size_t(std::max(size(), n)));
        }
        const int oldSize = size();
        if constexpr (kPlain) {
            std::memmove(static_cast<void*>(begin_ + at + n), static_cast<void*>(begin_ + at),
                         std::size_t(oldSize - at) * sizeof(T));
            std::uninitialized_fill_n(begin_ + at, n, copy);
            end_ += n;
        } else {
            std::uninitialized_fill_n(end_, n, copy);
            end_ += n;
            std::rotate(begin_ + at, begin_ + oldSize, end_);
        }
        return begin_ + at;
    }
    T* insert(T* pos, const T& value) { return insert(pos, 1, value); }

    /// Removes the last element and returns it.
    T takeBack() {
        T last = std::move(back());
        destroyFrom(end_ - 1);
        return last;
    }
    T* removeElement(T* pos) { return removeElements(pos, pos + 1); }
    T* removeElements(T* first, T* last) {
        if (first != last) destroyFrom(std::move(last, end_, first));
        return first;
    }
    /// Removes all elements and frees the memory.
    void removeAllElements() { release(); }
    void minimizeCapacity() {
        if (end_ != capacityEnd_) ensureCapacity_(std::size_t(size()));
    }
    void swap(Array& other) noexcept {
        std::swap(begin_, other.begin_);
        std::swap(end_, other.end_);
        std::swap(capacityEnd_, other.capacityEnd_);
    }

    friend bool operator==(const Array& a, const Array& b) {
        return std::equal(a.begin_, a.end_, b.begin_, b.end_);
    }

private:
    /// Memory for elements. Freed in the destructor unless an array has taken it over.
    struct Storage {
        explicit Storage(std::size_t n) : begin(allocate(n)), capacity(n) {}
        ~Storage() { getUpoHeapManager().free(begin); }
        Storage(const Storage&) = delete;

        T* begin;
        std::size_t capacity;
    };

    /// Sizes are numbers of type int.
    static T* allocate(std::size_t n) {
        if (n > std::size_t(PTRDIFF_MAX) / sizeof(T) || n > std::size_t(INT_MAX)) {
            getUpoHeapManager().throwOutOfMemoryError();
        }
        return static_cast<T*>(upo_throwing_malloc(n * sizeof(T)));
    }
    template <class X>
    int append(X&& x) {
        if (end_ == capacityEnd_) {
            if constexpr (kPlain && sizeof(T) <= kSmall) {
                // Copies x here, so that the caller's x may stay in a register: only this code
                // needs its address.
                T copy(x);
                return appendAndGrow(std::move(copy));
            } else {
                return appendAndGrow(std::forward<X>(x));
            }
        }
        new (end_) T(std::forward<X>(x));
        return static_cast<int>(end_++ - begin_);
    }
    /// Appends x when there is no room. Copies it first, since x may lie in the memory that is
    /// given up.
    template <class X>
    [[gnu::noinline]] int appendAndGrow(X&& x) {
        const int n = size();
        Storage storage(2 * std::size_t(n) + 1);
        T* added = new (storage.begin + n) T(std::forward<X>(x));
        if constexpr (kPlain || std::is_nothrow_move_constructible_v<T>) {
            moveInto(storage);
        } else {
            try {
                moveInto(storage);
            } catch (...) {
                std::destroy_at(added);
                throw;
            }
        }
        ++end_;
        return n;
    }
    void moveInto(Storage& storage) {
        end_ = relocate(begin_, end_, storage.begin);
        std::swap(begin_, storage.begin);
        capacityEnd_ = begin_ + storage.capacity;
    }
    static void constructDefault(T* first, T* last) {
        if constexpr (!std::is_trivially_default_constructible_v<T>) {
            std::uninitialized_value_construct(first, last);
        }
    }
    static T* relocate(T* first, T* last, T* to) {
        if constexpr (kPlain) {
            if (first != last) {
                std::memcpy(static_cast<void*>(to), static_cast<const void*>(first),
                            std::size_t(last - first) * sizeof(T));
            }
            return to + (last - first);
        } else {
            T* newEnd = std::uninitialized_move(first, last, to);
            std::destroy(first, last);
            return newEnd;
        }
    }
    template <class F>
    void constructOrFree(F construct) {
        if constexpr (kPlain) {
            construct();
        } else {
            try {
                construct();
            } catch (...) {
                getUpoHeapManager().free(begin_);
                throw;
            }
        }
    }
    void growFor(int n) {
        if (n > capacity()) ensureCapacity_(std::max(2 * std::size_t(capacity()), std::size_t(n)));
    }
    void destroyFrom(T* newEnd) {
        std::destroy(newEnd, end_);
        end_ = newEnd;
    }
    void release() {
        if (!begin_) return;
        std::destroy(begin_, end_);
        getUpoHeapManager().free(begin_);
        begin_ = end_ = capacityEnd_ = nullptr;
    }

    T* begin_ = nullptr;
    T* end_ = nullptr;
    T* capacityEnd_ = nullptr;
};

/// The first index from `start` on whose element equals the value, or -1.
template <class T>
int find(const ArrayRange<T>& range, const std::type_identity_t<T>& value, unsigned start = 0) {
    if (start >= static_cast<unsigned>(range.size())) return -1;
    const T* at = std::find(range.begin() + start, range.end(), value);
    return at == range.end() ? -1 : static_cast<int>(at - range.begin());
}
template <class T>
int find(const Array<T>& array, const std::type_identity_t<T>& value, unsigned start = 0) {
    return find(ArrayRange<T>(array), value, start);
}

/// Appends a value unless an equal one is present. Returns whether it did.
template <class T>
bool pushBackUnique(Array<T>& array, const std::type_identity_t<T>& value) {
    if (find(array, value) >= 0) return false;
    array.pushBack(value);
    return true;
}

}  // namespace QEL
