#pragma once

#include <algorithm>
#include <utility>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/IndexSet.h"

namespace QEL {

/// A hash map from integers to integers; I numbers its nodes. The order of its two walks, by node
/// and by bucket, shows in stored files.
template <class I, class K, class V>
class IntegerMap {
public:
    /// Marks free nodes, so it can't be a key.
    static constexpr K noKey = detail::kNoIndex<K>;
    /// Returned by `put`, `get` and `remove` when the map doesn't have the key.
    static constexpr V noValue = detail::kNoIndex<V>;

    explicit IntegerMap(int capacity = 16) {
        nodes_.ensureCapacity(static_cast<std::size_t>(capacity));
        rehash();
    }

    int getSize() const { return count_; }

    /// Sets the value of a key. Returns its former value.
    V put(K key, V value) {
        if (key == noKey) {
            QEL_THROW(IllegalArgumentException, "IntegerMap: this key marks free nodes");
        }
        if (V* old = find(key)) return std::exchange(*old, value);
        I i = freeHead_;
        if (i == none) {
            i = static_cast<I>(nodes_.pushBack(Node{}));
        } else {
            freeHead_ = nodes_[at(i)].next;
        }
        I& head = buckets_.headOf(Type<K>::hashCode(key));
        nodes_[at(i)] = {key, value, head};
        head = i;
        ++count_;
        if (nodes_.size() > 4LL * buckets_.size()) rehash();
        return noValue;
    }

    V get(K key) const {
        const V* value = find(key);
        return value ? *value : noValue;
    }
    /// The value of a key. Null when the map doesn't have it.
    const V* find(K key) const { return const_cast<IntegerMap*>(this)->find(key); }
    V* find(K key) {
        if (key == noKey) return nullptr;
        for (I i = buckets_.headOf(Type<K>::hashCode(key)); i != none; i = nodes_[at(i)].next) {
            if (nodes_[at(i)].key == key) return &nodes_[at(i)].value;
        }
        return nullptr;
    }

    /// Removes a key and returns its value.
    V remove(K key) {
        if (key == noKey) return noValue;
        for (I* link = &buckets_.headOf(Type<K>::hashCode(key)); *link != none;
             link = &nodes_[at(*link)].next) {
            const I i = *link;
            Node& node = nodes_[at(i)];
            if (node.key != key) continue;
            *link = node.next;
            node.key = noKey;
            node.next = freeHead_;
            freeHead_ = i;
            --count_;
            return node.value;
        }
        return noValue;
    }
    void removeAllElements() {
        nodes_.removeAllElements();
        freeHead_ = none;
        count_ = 0;
        rehash();
    }

    /// Calls f(key, value) for all nodes. Unless something was removed, that is the order in which
    /// keys were added.
    template <class F>
    void forEach(F f) const {
        for (const Node& node : nodes_) {
            if (node.key != noKey) f(node.key, node.value);
        }
    }
    /// Calls f(key, value) bucket by bucket. In a bucket, the newest key comes first.
    template <class F>
    void forEachByBucket(F f) const {
        for (I head : buckets_.heads()) {
            for (I i = head; i != none; i = nodes_[at(i)].next)
                f(nodes_[at(i)].key, nodes_[at(i)].value);
        }
    }
    /// All keys in the order of the nodes.
    Array<K> keys() const {
        Array<K> keys;
        keys.ensureCapacity(static_cast<std::size_t>(count_));
        forEach([&](K key, V) { keys.pushBack(key); });
        return keys;
    }

private:
    static constexpr I none = detail::kNoIndex<I>;

    struct Node {
        K key = noKey;
        V value{};
        I next = none;
    };

    static constexpr std::size_t at(I i) { return static_cast<std::size_t>(i); }
    /// Makes the table anew, with a bucket for every four nodes.
    void rehash() {
        const auto room = static_cast<std::uint32_t>(nodes_.capacity());
        buckets_ = detail::Buckets<I>(Hash::getPrimeGreaterOrEqual(room / 4));
        for (int i = 0; i < nodes_.size(); ++i) {
            Node& node = nodes_[i];
            if (node.key == noKey) continue;
            I& head = buckets_.headOf(Type<K>::hashCode(node.key));
            node.next = head;
            head = static_cast<I>(i);
        }
    }

    detail::Buckets<I> buckets_;
    Array<Node> nodes_;
    I freeHead_ = none;
    int count_ = 0;
};

}  // namespace QEL
