/*
 * Writes an index set field by field, and on reading rebuilds the chains and the free list instead
 * of taking over the stored links. The reader parses everything into local arrays first, so a
 * throw on the way leaves the set as it was. Then it empties the set, sizes it, places the keys
 * and lets `finishAssign` count, hash and link them.
 */
#pragma once

#include "base/IndexSet.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL::detail {

/// The stored form of an index set: its whole structure, of which readers use the keys, their
/// numbers and the number of buckets.
template <class I, class K>
class IndexSetSerializer {
    using Set = IndexSet<I, K>;
    static constexpr int kVersion = 0;
    static constexpr int kNone = static_cast<int>(0x80000001);

    static int stored(I index) { return index == Set::none ? kNone : static_cast<int>(index); }

public:
    // version, three fields that readers skip, bucket heads, first free entry, entries, count
    static void write(ObjectOutputStream* out, const Set& set) {
        out->write(kVersion);
        out->write(0);
        out->write(static_cast<char>(sizeof(I)));
        out->write(static_cast<int>(Set::none));
        out->write(set.getBucketCount());
        for (I head : set.getBuckets()) out->write(stored(head));
        out->write(stored(set.getFreeHead()));
        out->write(static_cast<int>(set.getHighWater()));
        for (I i = 0; i < set.getHighWater(); ++i) {
            const int hash = static_cast<int>(set.hashAt(i));
            if (set.hashAt(i) == Set::none) {
                out->write(kNone);
            } else {
                // A live entry must not show `kNone`, which marks a free one to the reader. The
                // reader makes no other use of the hash, so 0 will do.
                out->write(hash == kNone ? 0 : hash);
                writeItem(out, set.keyAt(i));
            }
            out->write(stored(set.nextAt(i)));
        }
        out->write(static_cast<int>(set.getCount()));
    }

    static void read(ObjectInputStream* in, Set& set) {
        const int version = in->readInt();
        if (version != kVersion) throwUnexpectedSerializedVersion("IndexSet", version);
        in->readInt();
        in->readByte();
        in->readInt();
        const int bucketCount = in->readCount();
        Array<int> heads;
        readElements(in, heads, bucketCount);
        in->readInt();
        const int highWater = in->readCount();
        // Keys need at least one bucket to be linked into, and their numbers must fit `I`. An
        // empty set may have 0 buckets.
        if ((bucketCount < 1 && highWater > 0) ||
            static_cast<unsigned long long>(highWater) >
                static_cast<unsigned long long>(kMaxIndexCapacity<I>)) {
            QEL_THROW(IOException, "IndexSet: impossible size");
        }
        Array<K> keys;
        Array<bool> isLive;
        for (int i = 0; i < highWater; ++i) {
            isLive.pushBack(in->readInt() != kNone);
            // A free entry stores no key, but gets a default one here so that `keys[i]` belongs to
            // number i.
            K key{};
            if (isLive.back()) readItem(in, key);
            keys.pushBack(std::move(key));
            in->readInt();
        }
        in->readInt();
        set.removeAllElements_();
        set.setCapacity(static_cast<I>(highWater));
        // Must follow `setCapacity`, which picks a bucket count of its own, such as 7 for capacity
        // 16. The count affects the order of `forEachByBucket`.
        set.setBucketCount(static_cast<std::uint32_t>(bucketCount));
        for (int i = 0; i < highWater; ++i) {
            if (isLive[i]) set.assignAt(static_cast<I>(i), std::move(keys[i]));
        }
        set.finishAssign(static_cast<I>(highWater));
    }
};

}  // namespace QEL::detail
