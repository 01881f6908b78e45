#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "base/Array.h"
#include "base/Exception.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

struct Hash {
    /// The smallest prime of a fixed list that is at least n. For very large n, the largest of the
    /// list.
    static std::uint32_t getPrimeGreaterOrEqual(std::uint32_t n);
    static const std::uint32_t primes_[32];
};

/// A key that consists of two 64-bit numbers.
struct LongPair {
    long long first;
    long long second;

    bool operator==(const LongPair&) const = default;
};

/// Tells how to hash and compare keys. Specialise it for further types of keys.
template <class K>
struct Type {
    static std::uint32_t hashCode(const K& key) {
        if constexpr (std::is_integral_v<K> || std::is_enum_v<K>) {
            const auto wide = static_cast<std::uint64_t>(key);
            if constexpr (sizeof(K) <= 4) return static_cast<std::uint32_t>(wide);
            return static_cast<std::uint32_t>(wide ^ wide >> 32);
        } else {
            return static_cast<std::uint32_t>(key.hashCode());
        }
    }
    static bool equals(const K& a, const K& b) { return a == b; }
};

template <>
struct Type<LongPair> {
    static std::uint32_t hashCode(const LongPair& key) {
        return Type<long long>::hashCode(key.first) ^ Type<long long>::hashCode(key.second);
    }
    static bool equals(const LongPair& a, const LongPair& b) { return a == b; }
};

/// Objects as keys. Their own `hashCode` is used, but only the same object is equal.
template <class T>
struct Type<Ref<T>> {
    static std::uint32_t hashCode(const Ref<T>& key) {
        return static_cast<std::uint32_t>(key->hashCode());
    }
    static bool equals(const Ref<T>& a, const Ref<T>& b) { return a == b; }
};

namespace detail {

/// The index that stands for none. All bits are set; for signed types, it is close to the smallest
/// number.
template <class I>
inline constexpr I kNoIndex = std::is_same_v<I, int> ? static_cast<I>(0x80000001)
                              : std::is_signed_v<I>  ? std::numeric_limits<I>::min()
                                                     : std::numeric_limits<I>::max();
template <class I>
inline constexpr I kMaxIndexCapacity = std::is_signed_v<I>
                                           ? std::numeric_limits<I>::max()
                                           : static_cast<I>(std::numeric_limits<I>::max() - 1);

[[noreturn]] void throwNoSuchIndex();
[[noreturn]] void throwNoSuchKey();
[[noreturn]] void throwIndexSetOverflow();
[[noreturn]] void throwKeyIsUsed(long long index);
[[noreturn]] void throwIndexIsFree();

/// The heads of a hash table's chains. Divides by multiplying, since the ARM target has no
/// instruction to divide.
template <class I>
class Buckets {
public:
    explicit Buckets(std::uint32_t n = 0) : heads_(n, kNoIndex<I>), reciprocal_(~0u / (n | !n)) {}

    std::uint32_t size() const { return static_cast<std::uint32_t>(heads_.size()); }
    const Array<I>& heads() const { return heads_; }
    I& headOf(std::uint32_t hash) { return heads_[indexOf(hash)]; }
    I headOf(std::uint32_t hash) const { return heads_[indexOf(hash)]; }
    void unlinkAll() { std::fill(heads_.begin(), heads_.end(), kNoIndex<I>); }

private:
    std::uint32_t indexOf(std::uint32_t hash) const {
        const std::uint32_t n = size();
        // This quotient is right, or 1 too small.
        const auto quotient = static_cast<std::uint32_t>(std::uint64_t{hash} * reciprocal_ >> 32);
        const std::uint32_t rest = hash - quotient * n;
        return rest < n ? rest : rest - n;
    }

    Array<I> heads_;
    std::uint32_t reciprocal_;
};

}  // namespace detail

/// A hash set that gives every key a small number of its own, which it keeps while it is in the
/// set. There are two walks over the keys: by number, and by bucket (`forEachByBucket`), whose
/// order shows in results that stored files and tests rely on.
template <class I, class K>
class IndexSet {
public:
    using Index = I;
    using Key = K;
    static constexpr I none = detail::kNoIndex<I>;

    explicit IndexSet(I capacity = 16) { setCapacity(capacity); }
    IndexSet(const IndexSet&) = default;
    /// Leaves the other set empty.
    IndexSet(IndexSet&& other) noexcept { swap(other); }
    /// Takes a copy by value, so that this set stays as it was when there is no memory for the
    /// copy.
    IndexSet& operator=(IndexSet other) noexcept {
        swap(other);
        return *this;
    }

    void swap(IndexSet& other) noexcept {
        std::swap(buckets_, other.buckets_);
        entries_.swap(other.entries_);
        std::swap(freeHead_, other.freeHead_);
        std::swap(highWater_, other.highWater_);
        std::swap(count_, other.count_);
    }

    /// How many keys there are.
    I getSize() const { return count_; }
    I getCount() const { return count_; }
    /// The highest number in use plus 1.
    I getHighWater() const { return highWater_; }
    I getCapacity() const { return static_cast<I>(entries_.size()); }
    std::uint32_t getBucketCount() const { return buckets_.size(); }

    /// The number of a key, which is added when it is new.
    I put(const K& key) {
        const I hash = storedHash(Type<K>::hashCode(key));
        const I found = findIn(hash, [&](const K& other) { return Type<K>::equals(other, key); });
        return found != none ? found : add(key, hash);
    }

    I getIndex(const K& key) const {
        return getIndex(Type<K>::hashCode(key),
                        [&](const K& other) { return Type<K>::equals(other, key); });
    }
    /// Finds a key by its hash code and a function that recognises it.
    template <class Equals>
    I getIndex(std::uint32_t hashCode, Equals equals) const {
        return findIn(storedHash(hashCode), equals);
    }
    bool contains(const K& key) const { return getIndex(key) != none; }

    /// Removes a key. Returns its number, or none.
    I remove(const K& key) {
        if (buckets_.size() == 0) return none;
        const I hash = storedHash(Type<K>::hashCode(key));
        I* link = &headOf(hash);
        while (*link != none) {
            const I i = *link;
            Entry& entry = entries_[at(i)];
            if (entry.hash == hash && Type<K>::equals(entry.key, key)) {
                *link = entry.next;
                entry.next = freeHead_;
                entry.hash = none;
                entry.key = K();
                freeHead_ = i;
                --count_;
                return i;
            }
            link = &entry.next;
        }
        return none;
    }

    bool isLive(I i) const {
        if constexpr (std::is_signed_v<I>) {
            if (i < 0) return false;
        }
        return i < highWater_ && entries_[at(i)].hash != none;
    }
    /// Returns i if a key has this number. Else throws.
    I castIndex(I i) const {
        if (!isLive(i)) detail::throwNoSuchIndex();
        return i;
    }
    const K& getKey(I i) const { return entries_[at(castIndex(i))].key; }
    /// The key with this number, which isn't checked.
    const K& keyAt(I i) const { return entries_[at(i)].key; }
    /// All keys in the order of their numbers.
    Array<K> getKeys() const {
        Array<K> keys;
        keys.ensureCapacity(at(count_));
        forEach([&](I i) { keys.pushBack(entries_[at(i)].key); });
        return keys;
    }

    /// Calls f(number) for all keys in the order of their numbers.
    template <class F>
    void forEach(F f) const {
        for (I i = 0; i < highWater_; ++i) {
            if (entries_[at(i)].hash != none) f(i);
        }
    }
    /// Calls f(number) for all keys, bucket by bucket. In a bucket, the newest key comes first.
    template <class F>
    void forEachByBucket(F f) const {
        for (I head : buckets_.heads()) {
            for (I i = head; i != none; i = entries_[at(i)].next) f(i);
        }
    }

    /// Changes the capacity. Keys keep their numbers, and the lowest free number is used next.
    void setCapacity(I n) {
        detail::Buckets<I> buckets(Hash::getPrimeGreaterOrEqual(static_cast<std::uint32_t>(n) / 4));
        Array<Entry> entries;
        entries.ensureCapacity(at(n));
        const I kept = std::min(n, getCapacity());
        for (I i = 0; i < kept; ++i) entries.pushBack(std::move(entries_[at(i)]));
        entries.resize(static_cast<int>(n));
        std::swap(buckets_, buckets);
        entries_.swap(entries);
        highWater_ = std::min(highWater_, n);
        relink();
    }
    /// Lowers the capacity as far as the numbers in use allow.
    void minimizeCapacity() {
        I h = highWater_;
        while (h > 1 && entries_[at(h) - 1].hash == none) --h;
        setCapacity(h);
    }
    /// Computes all hash codes anew, for keys whose content has changed.
    void rehash() {
        buckets_.unlinkAll();
        forEach([&](I i) {
            Entry& entry = entries_[at(i)];
            entry.hash = storedHash(Type<K>::hashCode(entry.key));
            link(i);
        });
    }
    void removeAllElements() {
        removeAllElements_();
        setCapacity(1);
    }
    /// Removes all keys and all memory. Only for an owner that fills the set anew.
    void removeAllElements_() {
        entries_.removeAllElements();
        buckets_ = detail::Buckets<I>();
        freeHead_ = none;
        highWater_ = count_ = 0;
    }

    /// Puts a key at a chosen number, which must be free and below the capacity. For readers, which
    /// call `finishAssign` at the end.
    void assignAt(I i, K key) {
        Entry& entry = entries_[at(i)];
        entry.key = std::move(key);
        entry.hash = 0;
    }
    void finishAssign(I highWater) {
        highWater_ = highWater;
        count_ = 0;
        forEach([&](I) { ++count_; });
        relink();
        rehash();
    }
    /// Replaces the buckets, for readers that restore a stored number of them.
    void setBucketCount(std::uint32_t n) { buckets_ = detail::Buckets<I>(n); }

    /// Replaces the key of an entry. No other entry may have the new key.
    void replaceAt(I i, const K& key) {
        const I other = getIndex(key);
        if (other != none && other != i) detail::throwKeyIsUsed(static_cast<long long>(other));
        if (!isLive(i)) detail::throwIndexIsFree();
        replaceAt_(i, key);
    }
    void replaceAt_(I i, const K& key) {
        unlink(i);
        Entry& entry = entries_[at(i)];
        entry.hash = storedHash(Type<K>::hashCode(key));
        entry.key = key;
        link(i);
    }

    // Parts of the inner structure, which the stored form contains.
    I getFreeHead() const { return freeHead_; }
    const Array<I>& getBuckets() const { return buckets_.heads(); }
    I hashAt(I i) const { return entries_[at(i)].hash; }
    I nextAt(I i) const { return entries_[at(i)].next; }

private:
    struct Entry {
        K key{};
        I hash = none;  // The hash code; none for a free entry.
        I next = none;
    };

    static constexpr std::size_t at(I i) { return static_cast<std::size_t>(i); }

    static I storedHash(std::uint32_t hashCode) {
        const I hash = static_cast<I>(hashCode);
        return hash == none ? I{0} : hash;
    }
    I& headOf(I hash) { return buckets_.headOf(static_cast<std::uint32_t>(hash)); }

    template <class Equals>
    I findIn(I hash, Equals equals) const {
        if (buckets_.size() == 0) return none;
        for (I i = buckets_.headOf(static_cast<std::uint32_t>(hash)); i != none;) {
            const Entry& entry = entries_[at(i)];
            if (entry.hash == hash && equals(entry.key)) return i;
            i = entry.next;
        }
        return none;
    }

    I add(const K& key, I hash) {
        if (freeHead_ == none) {
            // A copy, since the key may be in the entries that are about to move.
            const K copy(key);
            const I capacity = getCapacity();
            constexpr I largest = detail::kMaxIndexCapacity<I>;
            if (capacity == largest) detail::throwIndexSetOverflow();
            const auto wanted = 2 * static_cast<std::uint64_t>(capacity) + 1;
            setCapacity(static_cast<I>(std::min(wanted, static_cast<std::uint64_t>(largest))));
            return insert(copy, hash);
        }
        return insert(key, hash);
    }
    I insert(const K& key, I hash) {
        const I i = freeHead_;
        Entry& entry = entries_[at(i)];
        entry.key = key;
        freeHead_ = entry.next;
        entry.hash = hash;
        link(i);
        if (highWater_ <= i) highWater_ = static_cast<I>(i + 1);
        ++count_;
        return i;
    }
    void link(I i) {
        Entry& entry = entries_[at(i)];
        I& head = headOf(entry.hash);
        entry.next = head;
        head = i;
    }
    void unlink(I i) {
        I* link = &headOf(entries_[at(i)].hash);
        while (*link != i) link = &entries_[at(*link)].next;
        *link = entries_[at(i)].next;
    }
    /// Rebuilds the chains from the stored hashes, and the free list in rising order.
    void relink() {
        buckets_.unlinkAll();
        freeHead_ = none;
        I* lastFree = &freeHead_;
        for (int i = 0, n = entries_.size(); i < n; ++i) {
            Entry& entry = entries_[i];
            if (entry.hash != none) {
                link(static_cast<I>(i));
            } else {
                entry.next = none;
                *lastFree = static_cast<I>(i);
                lastFree = &entry.next;
            }
        }
    }

    detail::Buckets<I> buckets_;
    Array<Entry> entries_;
    I freeHead_ = none;
    I highWater_ = 0;
    I count_ = 0;
};

/// A base for object classes that are index sets at the same time. Has no class record of its own.
template <class B, class I, class K>
class IndexSetRef : public B {
public:
    using B::B;

    I getSize() const { return set_.getSize(); }
    I put(const K& key) { return set_.put(key); }
    I getIndex(const K& key) const { return set_.getIndex(key); }
    void setCapacity(I n) { set_.setCapacity(n); }

    IndexSet<I, K>& set() { return set_; }
    const IndexSet<I, K>& set() const { return set_; }

protected:
    IndexSet<I, K> set_;
};

}  // namespace QEL
