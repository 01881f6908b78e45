#pragma once

#include <utility>

#include "base/Array.h"
#include "base/Exception.h"

namespace QEL {

namespace detail {

// The two steps of all binary heaps, whose greatest element stands at position 0. Positions are
// compared by `less` and `greater` and exchanged by `swap`. What happens to equal elements shows in
// recognition results, so `std::push_heap` and its like, which break ties differently, can't do it.

template <class Less, class Swap>
void siftUp(int at, Less less, Swap swap) {
    while (at > 0) {
        const int parent = (at - 1) / 2;
        if (!less(parent, at)) return;
        swap(parent, at);
        at = parent;
    }
}

/// Of two equal children the left one rises, as far as `greater` calls them equal.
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

/// Keeps the greatest element at hand.
template <class T>
class Heap {
public:
    int size() const { return elements_.size(); }
    bool empty() const { return elements_.empty(); }
    /// In heap order, the greatest first.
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
    /// Keeps the storage.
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
