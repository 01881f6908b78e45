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

}  // namespace
}  // namespace QEL
