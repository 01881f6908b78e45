#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/IndexMap.h"
#include "base/IndexSet.h"

namespace QEL {
namespace {

TEST(IndexSet, keepsNumbersWhileItGrows) {
    IndexSet<int, unsigned int> set(16);
    EXPECT_EQ(set.getBucketCount(), 7u);
    for (unsigned int key = 0; key < 17; ++key) EXPECT_EQ(set.put(100 + key), int(key));
    EXPECT_EQ(set.getCapacity(), 33);
    EXPECT_EQ(set.getBucketCount(), 13u);
    for (unsigned int key = 0; key < 17; ++key) EXPECT_EQ(set.getIndex(100 + key), int(key));
    EXPECT_EQ(set.remove(103), 3);
    EXPECT_EQ(set.remove(103), set.none);
    EXPECT_THROW(set.castIndex(3), IndexOutOfBoundsException);
    EXPECT_EQ(set.put(999), 3);
}

TEST(IndexSet, walksBucketsFromTheNewestKey) {
    IndexSet<int, unsigned int> set(16);
    for (unsigned int key : {8u, 1u, 15u, 7u}) set.put(key);
    Array<int> order;
    set.forEachByBucket([&](int i) { order.pushBack(i); });
    EXPECT_EQ(order, (Array<int>{3, 2, 1, 0}));
}

TEST(IndexSet, refusesKeysBeyondItsIndexType) {
    IndexSet<unsigned short, int> set;
    for (int key = 0; key < 65534; ++key) set.put(key);
    EXPECT_EQ(set.getIndex(65533), 65533);
    try {
        set.put(70000);
        FAIL();
    } catch (const IndexOutOfBoundsException& e) {
        EXPECT_STREQ(e.message(), "Index set overflow.");
        EXPECT_STREQ(e.getFile(), "src/base/IndexSet");
    }
    EXPECT_EQ(set.put(5), 5);
}

TEST(IndexSet, findsKeysWhoseHashMeansNone) {
    IndexSet<unsigned int, unsigned int> set;
    EXPECT_EQ(set.put(0xFFFFFFFF), 0u);
    EXPECT_EQ(set.getIndex(0xFFFFFFFF), 0u);
    EXPECT_EQ(set.hashAt(0), 0u);
}

TEST(IndexSet, replacesKeysInPlace) {
    IndexSet<int, String> set;
    for (const char* key : {"a", "b", "c"}) set.put(key);
    set.remove("b");
    set.replaceAt(0, "x");
    set.replaceAt(0, "x");
    EXPECT_EQ(set.getIndex("x"), 0);
    EXPECT_EQ(set.getIndex("a"), set.none);
    const struct {
        int index;
        const char* key;
        const char* message;
    } cases[] = {
        {0, "c", "Key is already used in map (index=2)"},
        {1, "y", "Given index is not currently defined in IndexSet"},
        {-1, "y", "Given index is not currently defined in IndexSet"},
    };
    for (const auto& c : cases) {
        try {
            set.replaceAt(c.index, c.key);
            ADD_FAILURE() << c.message;
        } catch (const IllegalArgumentException& e) {
            EXPECT_STREQ(e.message(), c.message);
        }
    }
}

TEST(IndexSet, isEmptyAfterAMove) {
    IndexSet<int, int> from;
    from.put(7);
    IndexSet<int, int> to = std::move(from);
    EXPECT_EQ(to.getIndex(7), 0);
    EXPECT_EQ(from.getIndex(7), from.none);
    EXPECT_EQ(from.put(8), 0);
    from = std::move(to);
    EXPECT_EQ(from.getIndex(7), 0);
    EXPECT_FALSE(from.contains(8));
}

TEST(Buckets, divideExactly) {
    for (std::uint32_t n : {1u, 2u, 3u, 7u, 8u, 113u, 65521u, 8388593u}) {
        detail::Buckets<int> buckets(n);
        for (std::uint32_t k = 0; k < 2000; ++k) {
            for (std::uint32_t hash : {k, ~k, k * n, k * n - 1, k * 0x9E3779B9u}) {
                ASSERT_EQ(&buckets.headOf(hash) - buckets.heads().begin(), hash % n) << hash;
            }
        }
    }
}

TEST(IndexMap, behavesLikeAMap) {
    std::mt19937 random(3);
    IndexMap<int, unsigned long long, int> map;
    std::map<unsigned long long, int> expected;
    for (int step = 0; step < 20000; ++step) {
        const unsigned long long key = (random() % 700) * 0x100000001ULL;
        if (random() % 3) {
            map.put(key, step);
            expected[key] = step;
        } else {
            EXPECT_EQ(map.remove(key) != map.none, expected.erase(key) == 1);
        }
        if (step % 4000 == 0) map.minimizeCapacity();
    }
    EXPECT_EQ(map.getSize(), int(expected.size()));
    for (const auto& [key, value] : expected) EXPECT_EQ(map.get(key), value);
    EXPECT_THROW(map.get(1), NoSuchElementException);
}

TEST(IndexMap, takesItsOwnValuesAsArguments) {
    IndexMap<int, int, String> map;
    map.put(0, "text");
    for (int key = 1; key < 100; ++key) map.put(key, map.get(0));
    EXPECT_TRUE(map.get(99) == "text");
}

/// A number that can't be copied when there is no memory.
struct Fragile {
    static inline bool memoryIsShort = false;

    Fragile(int n = 0) : n(n) {}
    Fragile(const Fragile& other) : n(other.n) {
        if (memoryIsShort) throwException(OutOfMemoryError("out of memory"));
    }
    Fragile& operator=(const Fragile&) = default;
    bool operator==(const Fragile&) const = default;
    std::uint32_t hashCode() const { return static_cast<std::uint32_t>(n); }

    int n;
};

TEST(IndexMap, staysAsItWasWhenThereIsNoMemoryForACopy) {
    IndexSet<int, Fragile> set, otherSet;
    IndexMap<int, int, Fragile> map, otherMap;
    set.put(7);
    map.put(7, 70);
    for (int key = 100; key < 140; ++key) {
        otherSet.put(key);
        otherMap.put(key, key);
    }
    Fragile::memoryIsShort = true;
    EXPECT_THROW(set = otherSet, OutOfMemoryError);
    EXPECT_THROW(map = otherMap, OutOfMemoryError);
    Fragile::memoryIsShort = false;
    EXPECT_EQ(set.getIndex(7), 0);
    EXPECT_EQ(set.getIndex(100), set.none);
    EXPECT_EQ(map.get(7), 70);
    EXPECT_EQ(map.getSize(), 1);
}

}  // namespace
}  // namespace QEL
