#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {
namespace {

TEST(Array, growsToTwiceItsSizeAndOne) {
    Array<int> a;
    EXPECT_EQ(a.begin(), nullptr);
    const int capacities[] = {1, 3, 3, 7, 7, 7, 7, 15};
    for (int capacity : capacities) {
        a.pushBack(0);
        EXPECT_EQ(a.capacity(), capacity);
    }
    a.removeAllElements();
    EXPECT_EQ(a.begin(), nullptr);
}

TEST(Array, takesItsOwnElementsAsArguments) {
    Array<String> a{"first", "second"};
    for (int i = 0; i < 20; ++i) a.pushBack(a[0]);
    a.insert(a.begin() + 1, 30, a[1]);
    a.resize_(100, a[0]);
    EXPECT_TRUE(a[21] == "second" && a[30] == "second" && a[31] == "second");
    EXPECT_TRUE(a[99] == "first");
}

/// Does the same random steps with an array and a vector, and compares both.
template <class T, class Make>
void checkAgainstVector(Make make) {
    std::mt19937 random(7);
    Array<T> a;
    std::vector<T> v;
    for (int step = 0; step < 3000; ++step) {
        const T x = make(random() % 50);
        const int at = v.empty() ? 0 : static_cast<int>(random() % v.size());
        switch (random() % 8) {
            case 0:
            case 1:
                EXPECT_EQ(a.pushBack(x), static_cast<int>(v.size()));
                v.push_back(x);
                break;
            case 2:
                a.insert(a.begin() + at, 3, x);
                v.insert(v.begin() + at, 3, x);
                break;
            case 3:
                if (v.empty()) break;
                a.removeElement(a.begin() + at);
                v.erase(v.begin() + at);
                break;
            case 4:
                a.removeElements(a.begin() + at / 2, a.begin() + at);
                v.erase(v.begin() + at / 2, v.begin() + at);
                break;
            case 5:
                a.resize_(at + 5, x);
                v.resize(static_cast<std::size_t>(at) + 5, x);
                break;
            case 6: {
                Array<T> copy(a);
                copy.pushBack(x);
                a = copy;
                v.push_back(x);
                break;
            }
            default:
                a.minimizeCapacity();
                EXPECT_EQ(find(a, x), [&] {
                    const auto found = std::find(v.begin(), v.end(), x);
                    return found == v.end() ? -1 : static_cast<int>(found - v.begin());
                }());
        }
        ASSERT_TRUE(std::equal(a.begin(), a.end(), v.begin(), v.end())) << "step " << step;
    }
}

TEST(Array, behavesLikeAVector) {
    checkAgainstVector<int>([](unsigned n) { return static_cast<int>(n); });
    checkAgainstVector<String>([](unsigned n) { return String(std::to_string(n).c_str()); });
}

}  // namespace
}  // namespace QEL
