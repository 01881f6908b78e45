#pragma once

#include <utility>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/Heap.h"

namespace QEL {

/// Returns keys by their priority, the greatest first. Priorities need `<` and `>`, which may
/// disagree about what is equal. Of two children, the right one rises only if it is greater by `>`.
template <class K, class P>
class PriorityQueue {
public:
    int size() const { return keys_.size(); }
    bool empty() const { return keys_.empty(); }

    const K& top() const {
        check();
        return keys_[0];
    }
    const P& topPriority() const {
        check();
        return priorities_[0];
    }
    void push(const K& key, const P& priority) {
        keys_.pushBack(key);
        priorities_.pushBack(priority);
        detail::siftUp(size() - 1, less(), swap());
    }
    K pop() {
        check();
        K top = std::move(keys_[0]);
        if (size() > 1) {
            keys_[0] = std::move(keys_.back());
            priorities_[0] = std::move(priorities_.back());
        }
        keys_.removeElement(keys_.end() - 1);
        priorities_.removeElement(priorities_.end() - 1);
        const auto greater = [p = priorities_.data()](int a, int b) { return p[a] > p[b]; };
        detail::siftDown(0, size(), less(), greater, swap());
        return top;
    }
    /// Removes all keys but keeps the memory.
    void clear() {
        keys_.resize(0);
        priorities_.resize(0);
    }

private:
    void check() const {
        if (empty()) QEL_THROW(NoSuchElementException, "Priority queue is empty");
    }
    auto less() {
        return [p = priorities_.data()](int a, int b) { return p[a] < p[b]; };
    }
    auto swap() {
        return [k = keys_.data(), p = priorities_.data()](int a, int b) {
            std::swap(k[a], k[b]);
            std::swap(p[a], p[b]);
        };
    }

    Array<K> keys_;
    Array<P> priorities_;
};

}  // namespace QEL
