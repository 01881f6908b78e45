#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "base/AutoPtr.h"
#include "base/BitSet.h"
#include "base/Heap.h"
#include "base/IndexIterator.h"
#include "base/IndexPriorityQueue.h"
#include "base/IntegerMap.h"
#include "base/LruMap.h"
#include "base/MessageOf.h"
#include "base/Pair.h"
#include "base/PriorityQueue.h"
#include "base/QuantileSelector.h"
#include "base/Scoped.h"
#include "base/ScopedPtr.h"
#include "base/SortHelper.h"
#include "base/Stack.h"
#include "base/std_complex.h"

namespace QEL {
namespace {

using testing::ElementsAre;

/// A cost with a state. `<` compares only the cost, so the state tells how equal costs are ordered.
struct StateCost {
    int cost;
    int state;

    friend bool operator<(StateCost a, StateCost b) { return a.cost < b.cost; }
    friend bool operator>(StateCost a, StateCost b) {
        return (a.cost != b.cost || a.state != b.state) && !(a < b);
    }
};

TEST(PriorityQueue, letsTheRightOneOfTwoDistinguishableEqualsRise) {
    PriorityQueue<char, StateCost> pairs;
    PriorityQueue<char, int> plain;
    for (char key : {'a', 'b', 'c', 'd', 'e'}) {
        const int cost = key == 'a' ? 9 : key == 'e' ? 1 : 5;
        pairs.push(key, {cost, key});
        plain.push(key, cost);
    }
    std::string order, plainOrder;
    while (!pairs.empty()) order += pairs.pop();
    while (!plain.empty()) plainOrder += plain.pop();
    EXPECT_EQ(order, "acdbe");
    EXPECT_EQ(plainOrder, "abdce");
    EXPECT_EQ(messageOf([&] { plain.top(); }), "Priority queue is empty");
    EXPECT_THROW(plain.pop(), NoSuchElementException);
}

TEST(Heap, keepsTheGreatestOnTop) {
    std::mt19937 random(5);
    Heap<ModelScore> heap;
    std::multiset<int> expected;
    for (int step = 0; step < 5000; ++step) {
        const int x = static_cast<int>(random() % 100);
        const auto greatest = expected.empty() ? expected.end() : std::prev(expected.end());
        switch (random() % 4) {
            case 0:
                if (expected.empty()) break;
                heap.replaceTop(ModelScore::fromRaw(x));
                expected.erase(greatest);
                expected.insert(x);
                break;
            case 1:
                if (expected.empty()) break;
                heap.pop();
                expected.erase(greatest);
                break;
            default:
                heap.push(ModelScore::fromRaw(x));
                expected.insert(x);
        }
        ASSERT_EQ(heap.size(), static_cast<int>(expected.size()));
        if (!expected.empty()) {
            ASSERT_EQ(heap.top().raw(), *expected.rbegin());
        }
    }
    heap.clear();
    EXPECT_EQ(messageOf([&] { heap.replaceTop(ModelScore()); }), "heap is empty");
}

TEST(IndexPriorityQueue, keepsSlotsWhilePrioritiesChange) {
    std::mt19937 random(9);
    IndexPriorityQueue<int, int, int> queue;
    std::map<int, int> expected;  // The expected priority of each slot.
    for (int step = 0; step < 5000; ++step) {
        const int priority = static_cast<int>(random());
        if (random() % 3 == 0 && !expected.empty()) {
            auto highest =
                std::max_element(expected.begin(), expected.end(),
                                 [](const auto& a, const auto& b) { return a.second < b.second; });
            ASSERT_EQ(queue.topPriority(), highest->second);
            const int slot = queue.pop();
            ASSERT_EQ(slot, highest->first);
            expected.erase(highest);
            if (random() % 2) {
                ASSERT_EQ(queue.push(step, priority), slot);
                expected[slot] = priority;
            }
        } else if (random() % 2 && !expected.empty()) {
            auto entry = std::next(expected.begin(), static_cast<long>(random() % expected.size()));
            queue.setPriority(entry->first, priority);
            entry->second = priority;
        } else {
            const int slot = queue.push(step, priority);
            ASSERT_FALSE(expected.count(slot));
            expected[slot] = priority;
            ASSERT_EQ(queue.valueAt(slot), step);
        }
    }
    std::set<int> slots(queue.heap().begin(), queue.heap().end());
    EXPECT_EQ(slots.size(), expected.size());
    IndexPriorityQueue<int, int, int> copy = queue;
    copy.clear();
    EXPECT_EQ(queue.size(), static_cast<int>(expected.size()));
    EXPECT_EQ(messageOf([&] { copy.pop(); }), "Priority queue is empty");
}

TEST(IntegerMap, behavesLikeAMap) {
    std::mt19937 random(3);
    IntegerMap<unsigned int, unsigned long long, unsigned int> map;
    std::map<unsigned long long, unsigned int> expected;
    for (unsigned int step = 0; step < 20000; ++step) {
        const unsigned long long key = (random() % 700) * 0x100000003ULL;
        const auto old = expected.find(key);
        const unsigned int oldValue = old == expected.end() ? map.noValue : old->second;
        ASSERT_EQ(map.get(key), oldValue);
        if (random() % 3) {
            ASSERT_EQ(map.put(key, step), oldValue);
            expected[key] = step;
        } else {
            ASSERT_EQ(map.remove(key), oldValue);
            expected.erase(key);
        }
    }
    EXPECT_EQ(map.getSize(), static_cast<int>(expected.size()));
    EXPECT_EQ(map.keys().size(), static_cast<int>(expected.size()));
    map.removeAllElements();
    map.put(1, 2);
    EXPECT_EQ(map.get(1), 2u);
    EXPECT_EQ(map.find(8), nullptr);
}

TEST(IntegerMap, walksItsBucketsFromTheNewestKey) {
    const auto byBucket = [](const IntegerMap<int, int, int>& map) {
        std::vector<int> keys;
        map.forEachByBucket([&](int key, int) { keys.push_back(key); });
        return keys;
    };
    IntegerMap<int, int, int> map;
    for (int key : {4, 9, 7, 14}) map.put(key, 0);
    EXPECT_THAT(byBucket(map), ElementsAre(14, 7, 9, 4));  // 7 buckets
    map.removeAllElements();
    for (int key : {4, 9, 7, 14}) map.put(key, 0);
    EXPECT_THAT(byBucket(map), ElementsAre(14, 7, 9, 4));  // 1 bucket
}

TEST(IntegerMap, refusesTheKeyOfFreeNodes) {
    IntegerMap<int, unsigned short, int> map;
    EXPECT_THROW(map.put(65535, 1), IllegalArgumentException);
    EXPECT_EQ(map.get(65535), map.noValue);
    IntegerMap<int, int, int> wide;
    EXPECT_THROW(wide.put(static_cast<int>(0x80000001), 1), IllegalArgumentException);
    EXPECT_EQ(wide.put(-1, 1), wide.noValue);
}

TEST(LruMap, replacesWhatWasNotUsedForTheLongestTime) {
    LruMap<std::u16string, int> map(3);
    EXPECT_EQ(map.put(u"a", 1), 0);
    EXPECT_EQ(map.put(u"b", 2), 1);
    EXPECT_EQ(map.putIfAbsent(u"c", 3), 2);
    EXPECT_EQ(map.putIfAbsent(u"a", 9), 0);
    EXPECT_EQ(map.valueAt(0), 1);
    EXPECT_EQ(map.put(u"b", 5), 1);
    int evicted = -1;
    const auto place = map.getSlot(u"d", [&](int slot) { evicted = map.valueAt(slot); });
    EXPECT_TRUE(place.isNew);
    EXPECT_EQ(place.slot, 2);
    EXPECT_EQ(evicted, 3);
    EXPECT_EQ(map.find(u"c"), map.none);
    EXPECT_EQ(map.find(u"a"), 0);
    EXPECT_EQ(map.put(map.keyAt(0) + u"a", 7), 1);
    EXPECT_EQ(map.size(), 3);
    map.clear();
    EXPECT_EQ(map.put(u"x", 1), 0);

    LruMap<int, int> none(0), all(LruMap<int, int>::kNoLimit);
    EXPECT_EQ(messageOf([&] { none.put(1, 1); }), "Priority queue is empty");
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(all.put(i, i), i);
}

TEST(QuantileSelector, picksByRank) {
    const Array<float> values{5, 1, 4, 1, 3, 9, 2};
    const QuantileSelector<float> selector(values);
    const struct {
        float q, expected;
    } cases[] = {{0, 1}, {1, 9}, {0.5f, 3}, {0.49f, 2}, {-3, 1}, {7, 9}, {0.9f, 5}};
    for (const auto& c : cases) EXPECT_EQ(selector.getQuantile(c.q), c.expected) << c.q;
    Array<float> part(values);
    EXPECT_EQ(QuantileSelector<float>::selectNth(1, 2, 5, part), 3);
    const QuantileSelector<float> odd(Array<float>{NAN, 2, NAN, 1});
    EXPECT_EQ(odd.getQuantile(0.34f), 2);
    EXPECT_EQ(messageOf([] { QuantileSelector<ModelScore> none{Array<ModelScore>()}; }),
              "empty array in QuantileSelector");
}

TEST(BitSet, joinsAndWalks) {
    BitSet a(70), b(70);
    for (int i : {0, 31, 32, 69}) a.set(i);
    for (int i : {31, 40}) b.set(i);
    EXPECT_EQ(a.words()[0], 0x80000001u);
    a |= b;
    a.clear(0);
    std::vector<int> bits;
    a.forEach([&](int i) { bits.push_back(i); });
    EXPECT_THAT(bits, ElementsAre(31, 32, 40, 69));
    EXPECT_EQ(a.andNot(b).count(), 2);
    a.resize(69);
    a.resize(96);
    EXPECT_FALSE(a.test(69));
    EXPECT_TRUE(a.test(32));
}

class Names : public RefObject {
public:
    int getNameN() const { return 3; }
};

class NameIterator : public MapIterator<unsigned short, const Names, &Names::getNameN> {
    QEL_OBJECT("test/NameIterator", RefObject)

public:
    using MapIterator::MapIterator;
};

TEST(IndexIterator, staysAtTheEnd) {
    const Ref<NameIterator> it(new NameIterator(new Names));
    EXPECT_EQ(it->getIndex(), 0);
    EXPECT_TRUE(it->next() && it->next());
    EXPECT_FALSE(it->next() || it->next());
    EXPECT_EQ(it->getIndex(), 65535);
    EXPECT_TRUE(it->setIndex(1));
    EXPECT_FALSE(it->setIndex(3));
    EXPECT_TRUE(it->isNull());
    EXPECT_EQ(dynamicCast<NameIterator>(it), it.get());
}

TEST(Stack, givesBackTheLast) {
    Stack<String> stack;
    stack.push("a");
    stack.push("b");
    EXPECT_TRUE(stack.pop() == "b");
    EXPECT_TRUE(stack.pop() == "a");
    EXPECT_THROW(stack.pop(), NoSuchElementException);
}

TEST(SmallTypes, doTheirJob) {
    IndexSet<int, Pair<unsigned int, unsigned short>> pairs;
    EXPECT_EQ(pairs.put({5, 3}), 0);
    EXPECT_EQ(pairs.put({3, 5}), 1);
    EXPECT_EQ(pairs.hashAt(0), 6);
    EXPECT_EQ(pairs.getIndex({3, 5}), 1);

    int x = 1;
    {
        const Scoped<int> other(x, 2);
        EXPECT_EQ(x, 2);
    }
    EXPECT_EQ(x, 1);

    AutoPtr<int> owner(new int(4));
    const AutoPtr<int> next = std::move(owner);
    EXPECT_EQ(owner, nullptr);
    const ScopedPtr<int> scoped(new int(*next));
    EXPECT_EQ(*scoped, 4);

    const unsigned long long small = 1, big = ~0ULL;
    EXPECT_LT(detail::SortHelper<unsigned long long>::compare(&small, &big), 0);
    EXPECT_EQ(std_complex<float>(1, 2).imag(), 2);
}

}  // namespace
}  // namespace QEL
