#pragma once

#include <utility>

#include "base/Array.h"
#include "base/Exception.h"

namespace QEL {

namespace detail {

// The two steps of which all binary heaps consist. The greatest element is at position 0. Positions
// are compared by `less` and `greater` and exchanged by `swap`. Not `std::push_heap` and its like:
// they put equal elements into another order, which would show in recognition results.

template <class Less, class Swap>
void siftUp(int at, Less less, Swap swap) {
    while (at > 0) {
        const int parent = (at - 1) / 2;
        if (!less(parent, at)) return;
        swap(parent, at);
        at = parent;
    }
}

/// Sinks an element to its place. Of two children that `greater` calls equal, the left one rises.
template <class Less, class Greater, class Swap>
void siftDown(int at, int size, Less less, Greater greater, Swap swap) {
    for (int left = 2 * at + 1; left < size; left = 2 * at + 1) {
        const int right = left + 1;
        const bool hasRight = right < size;
        if (!less(at, left) && !(hasRight && less(at, right))) return;
        const int child = hasRight && greater(right, left) ? right : left;
        swap(at, child);
        at = child;
    }
}

}  // namespace detail

/// A heap of elements, with the greatest on top.
template <class T>
class Heap {
public:
    int size() const { return elements_.size(); }
    bool empty() const { return elements_.empty(); }
    /// All elements in the order of the heap. The first is the greatest.
    const Array<T>& elements() const { return elements_; }

    const T& top() const {
        check();
        return elements_[0];
    }
    void push(const T& x) {
        elements_.pushBack(x);
        detail::siftUp(size() - 1, less(), swap());
    }
    void replaceTop(const T& x) {
        check();
        elements_[0] = x;
        sinkTop();
    }
    void pop() {
        check();
        if (size() > 1) elements_[0] = std::move(elements_.back());
        elements_.removeElement(elements_.end() - 1);
        sinkTop();
    }
    /// Removes all elements but keeps the memory.
    void clear() { elements_.resize(0); }
    void ensureCapacity(int n) { elements_.ensureCapacity(static_cast<std::size_t>(n)); }

private:
    void check() const {
        if (empty()) QEL_THROW(NoSuchElementException, "heap is empty");
    }
    auto less() {
        return [e = elements_.data()](int a, int b) { return e[a] < e[b]; };
    }
    auto swap() {
        return [e = elements_.data()](int a, int b) { std::swap(e[a], e[b]); };
    }
    void sinkTop() {
        const auto greater = [e = elements_.data()](int a, int b) { return e[b] < e[a]; };
        detail::siftDown(0, size(), less(), greater, swap());
    }

    Array<T> elements_;
};

}  // namespace QEL
