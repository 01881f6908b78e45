#pragma once

#include "base/IndexSet.h"

namespace QEL {

/// An index set with a value for each key. The value of a removed key stays in its slot until the
/// number is used again.
template <class I, class K, class V>
class IndexMap {
public:
    using Index = I;
    static constexpr I none = IndexSet<I, K>::none;

    explicit IndexMap(I capacity = 16) : keys_(capacity) {
        values_.ensureCapacity(static_cast<std::size_t>(capacity));
    }
    IndexMap(const IndexMap&) = default;
    IndexMap(IndexMap&&) noexcept = default;
    IndexMap& operator=(IndexMap other) noexcept {
        keys_.swap(other.keys_);
        values_.swap(other.values_);
        return *this;
    }

    I getSize() const { return keys_.getSize(); }
    I getHighWater() const { return keys_.getHighWater(); }

    /// Replaces the value of a key that is present. Returns the key's number.
    I put(const K& key, const V& value) {
        // Makes room first: without memory for the value, the key mustn't be added either.
        if (values_.size() < values_.capacity()) return put_(key, value);
        const I i = keys_.getIndex(key);
        if (i != none && at(i) < static_cast<std::size_t>(values_.size())) {
            values_[at(i)] = value;
            return i;
        }
        const V copy(value);
        values_.increaseCapacity_();
        return put_(key, copy);
    }
    /// Adds a key with the default value. The key must not be in the map.
    I put(const K& key) {
        const I i = keys_.getIndex(key);
        return i != none ? i : put(key, V());
    }

    const V& get(const K& key) const { return values_[at(indexOf(key))]; }
    V& get(const K& key) { return values_[at(indexOf(key))]; }
    I getIndex(const K& key) const { return keys_.getIndex(key); }
    template <class Equals>
    I getIndex(std::uint32_t hashCode, Equals equals) const {
        return keys_.getIndex(hashCode, equals);
    }
    bool contains(const K& key) const { return keys_.contains(key); }
    I remove(const K& key) { return keys_.remove(key); }

    I castIndex(I i) const { return keys_.castIndex(i); }
    bool isLive(I i) const { return keys_.isLive(i); }
    const K& getKey(I i) const { return keys_.getKey(i); }
    const V& getValue(I i) const { return values_[at(keys_.castIndex(i))]; }
    V& getValue(I i) { return values_[at(keys_.castIndex(i))]; }
    /// The key and the value with this number, which isn't checked.
    const K& keyAt(I i) const { return keys_.keyAt(i); }
    const V& valueAt(I i) const { return values_[at(i)]; }
    V& valueAt(I i) { return values_[at(i)]; }
    Array<K> getKeys() const { return keys_.getKeys(); }

    template <class F>
    void forEach(F f) const {
        keys_.forEach(f);
    }
    template <class F>
    void forEachByBucket(F f) const {
        keys_.forEachByBucket(f);
    }

    void ensureCapacity(I n) {
        if (n > keys_.getCapacity()) keys_.setCapacity(n);
        values_.ensureCapacity(static_cast<std::size_t>(n));
    }
    void removeAllElements() {
        keys_.removeAllElements();
        values_.removeAllElements();
    }
    void minimizeCapacity() {
        keys_.minimizeCapacity();
        values_.resize(static_cast<int>(keys_.getHighWater()));
        values_.minimizeCapacity();
    }

    IndexSet<I, K>& keys() { return keys_; }
    const IndexSet<I, K>& keys() const { return keys_; }
    Array<V>& values() { return values_; }
    const Array<V>& values() const { return values_; }

private:
    static constexpr std::size_t at(I i) { return static_cast<std::size_t>(i); }

    I put_(const K& key, const V& value) {
        const I i = keys_.put(key);
        if (at(i) < static_cast<std::size_t>(values_.size())) {
            values_[at(i)] = value;
        } else {
            values_.pushBack(value);
        }
        return i;
    }
    I indexOf(const K& key) const {
        const I i = keys_.getIndex(key);
        if (i == none) detail::throwNoSuchKey();
        return i;
    }

    IndexSet<I, K> keys_;
    Array<V> values_;
};

/// A base for object classes that are index maps at the same time. Has no class record of its own.
template <class B, class I, class K, class V>
class IndexMapRef : public B {
public:
    using B::B;

    I getSize() const { return map_.getSize(); }
    I put(const K& key, const V& value) { return map_.put(key, value); }
    I getIndex(const K& key) const { return map_.getIndex(key); }

    IndexMap<I, K, V>& map() { return map_; }
    const IndexMap<I, K, V>& map() const { return map_; }

protected:
    IndexMap<I, K, V> map_;
};

}  // namespace QEL
