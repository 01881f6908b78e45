#pragma once

#include <utility>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/Heap.h"
#include "base/IndexSet.h"

namespace QEL {

/// A priority queue whose entries keep a slot number while they are queued, so that their priority
/// can change. The slot freed last is used next.
template <class I, class K, class P>
class IndexPriorityQueue {
public:
    static constexpr I none = detail::kNoIndex<I>;

    int size() const { return heap_.size(); }
    bool empty() const { return heap_.empty(); }
    /// The slots in heap order, the greatest priority first.
    const Array<I>& heap() const { return heap_; }
    const K& valueAt(I slot) const { return slots_[at(slot)].value; }
    K& valueAt(I slot) { return slots_[at(slot)].value; }
    const P& priorityAt(I slot) const { return slots_[at(slot)].priority; }

    I topSlot() const {
        if (empty()) QEL_THROW(IllegalStateException, "Priority queue is empty");
        return heap_[0];
    }
    const K& top() const { return valueAt(topSlot()); }
    const P& topPriority() const { return priorityAt(topSlot()); }

    /// Adds an entry and returns its slot.
    I push(const K& value, const P& priority) {
        I slot = freeHead_;
        if (slot == none) {
            slot = static_cast<I>(slots_.pushBack(Slot{value, priority, none}));
        } else {
            Slot& old = slots_[at(slot)];
            freeHead_ = old.link;
            old.value = value;
            old.priority = priority;
        }
        const int position = heap_.pushBack(slot);
        slots_[at(slot)].link = static_cast<I>(position);
        moveUp(position);
        return slot;
    }
    /// Removes the greatest entry and returns its slot. The value can be read until the next
    /// `push`.
    I pop() {
        const I slot = topSlot();
        slots_[at(slot)].link = freeHead_;
        freeHead_ = slot;
        const I last = heap_.takeBack();
        if (!empty()) {
            heap_[0] = last;
            slots_[at(last)].link = 0;
            moveDown(0);
        }
        return slot;
    }
    /// Changes the priority of an entry. The slot must be in use.
    void setPriority(I slot, const P& priority) {
        Slot& entry = slots_[at(slot)];
        const bool rises = entry.priority < priority;
        entry.priority = priority;
        const int position = static_cast<int>(entry.link);
        rises ? moveUp(position) : moveDown(position);
    }
    /// Keeps the storage.
    void clear() {
        slots_.resize(0);
        heap_.resize(0);
        freeHead_ = none;
    }
    void ensureCapacity(int n) {
        slots_.ensureCapacity(static_cast<std::size_t>(n));
        heap_.ensureCapacity(static_cast<std::size_t>(n));
    }

private:
    struct Slot {
        K value{};
        P priority{};
        I link = none;  // The entry's position in the heap. For a free slot, the next free slot.
    };

    static constexpr std::size_t at(I slot) { return static_cast<std::size_t>(slot); }

    auto less() {
        return [h = heap_.data(), s = slots_.data()](int a, int b) {
            return s[at(h[a])].priority < s[at(h[b])].priority;
        };
    }
    auto swap() {
        return [h = heap_.data(), s = slots_.data()](int a, int b) {
            std::swap(h[a], h[b]);
            s[at(h[a])].link = static_cast<I>(a);
            s[at(h[b])].link = static_cast<I>(b);
        };
    }
    void moveUp(int position) { detail::siftUp(position, less(), swap()); }
    void moveDown(int position) {
        const auto greater = [less = less()](int a, int b) { return less(b, a); };
        detail::siftDown(position, size(), less(), greater, swap());
    }

    Array<Slot> slots_;
    Array<I> heap_;
    I freeHead_ = none;
};

}  // namespace QEL
