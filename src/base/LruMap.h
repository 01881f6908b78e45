#pragma once

#include <limits>
#include <string>
#include <utility>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/IndexSet.h"

namespace QEL {

template <>
struct Type<std::u16string> {
    static std::uint32_t hashCode(const std::u16string& key) {
        std::uint32_t h = 0;
        for (char16_t c : key) h = h * 33 + c;
        return h;
    }
    static bool equals(const std::u16string& a, const std::u16string& b) { return a == b; }
};

/// A map of limited size. When it is full, a new key replaces the one that was not used for the
/// longest time. Entries keep their slots, which are numbered 0, 1, 2 ... as they are made.
template <class K, class V>
class LruMap {
public:
    static constexpr int kNoLimit = std::numeric_limits<int>::max();
    static constexpr int none = IndexSet<int, K>::none;

    struct Place {
        int slot;
        bool isNew;
    };

    explicit LruMap(int capacity) : capacity_(capacity) {}

    /// How many slots are in use: all with lower numbers.
    int size() const { return values_.size(); }
    int capacity() const { return capacity_; }
    const K& keyAt(int slot) const { return keys_.keyAt(slot); }
    const V& valueAt(int slot) const { return values_[slot]; }
    V& valueAt(int slot) { return values_[slot]; }

    /// The slot of a key, or none. Counts as a use of the key.
    int find(const K& key) {
        const int slot = keys_.getIndex(key);
        if (slot != none) use(slot);
        return slot;
    }

    /// The slot of a key, which gets one when it is new. If the slot was another key's,
    /// `evict(slot)` is called while everything is still there. The slot keeps the old value until
    /// the caller sets it.
    template <class Evict>
    Place getSlot(const K& key, Evict evict) {
        int slot = find(key);
        if (slot != none) return {slot, false};
        if (size() < capacity_) {
            values_.pushBack(V());
            links_.pushBack(Link{});
            slot = keys_.put(key);
        } else {
            if (size() == 0) QEL_THROW(IllegalStateException, "Priority queue is empty");
            slot = oldest_;
            // A copy, since `key` may refer to the key that is being replaced.
            const K copy(key);
            evict(slot);
            unlink(slot);
            keys_.replaceAt_(slot, copy);
        }
        linkAsNewest(slot);
        return {slot, true};
    }
    Place getSlot(const K& key) {
        return getSlot(key, [](int) {});
    }

    /// Sets the value of a key, also if it has one. Returns the slot.
    int put(const K& key, V value) {
        const int slot = getSlot(key).slot;
        values_[slot] = std::move(value);
        return slot;
    }
    /// Sets the value of a key unless it has one. Returns the slot.
    int putIfAbsent(const K& key, V value) {
        const Place place = getSlot(key);
        if (place.isNew) values_[place.slot] = std::move(value);
        return place.slot;
    }

    void clear() {
        keys_.removeAllElements();
        values_.removeAllElements();
        links_.removeAllElements();
        newest_ = oldest_ = none;
    }

private:
    struct Link {
        int newer = none;
        int older = none;
    };

    void use(int slot) {
        if (slot == newest_) return;
        unlink(slot);
        linkAsNewest(slot);
    }
    void unlink(int slot) {
        const Link link = links_[slot];
        (link.newer == none ? newest_ : links_[link.newer].older) = link.older;
        (link.older == none ? oldest_ : links_[link.older].newer) = link.newer;
    }
    void linkAsNewest(int slot) {
        links_[slot] = {none, newest_};
        (newest_ == none ? oldest_ : links_[newest_].newer) = slot;
        newest_ = slot;
    }

    IndexSet<int, K> keys_;
    Array<V> values_;
    Array<Link> links_;
    int newest_ = none;
    int oldest_ = none;
    int capacity_;
};

}  // namespace QEL
