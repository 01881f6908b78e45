#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "base/NarrowArray.h"

namespace QEL {
namespace {

TEST(NarrowArray, keepsNumbersOfAllSizes) {
    std::mt19937 random(3);
    for (int round = 0; round < 50; ++round) {
        NarrowArray narrow;
        std::vector<std::uint32_t> expected;
        for (int step = 0; step < 300; ++step) {
            // Large numbers come late, when the array has many small ones already.
            const std::uint32_t x = random() >> (step < 200 ? 24 - step / 50 * 8 : 0);
            switch (random() % 8) {
                case 0:
                    if (expected.empty()) break;
                    expected[x % expected.size()] = x;
                    narrow.set(static_cast<int>(x % expected.size()), x);
                    break;
                case 1:
                    expected.resize(expected.size() + x % 5);
                    narrow.resize(static_cast<int>(expected.size()));
                    break;
                case 2:
                    expected.resize(expected.size() / 2);
                    narrow.resize(static_cast<int>(expected.size()));
                    narrow.minimizeCapacity();
                    break;
                default:
                    expected.push_back(x);
                    narrow.pushBack(x);
            }
            ASSERT_EQ(narrow.size(), static_cast<int>(expected.size()));
        }
        const NarrowArray copy(narrow);
        narrow.removeAllElements();
        for (int i = 0; i < copy.size(); ++i) ASSERT_EQ(copy[i], expected[std::size_t(i)]) << i;
    }
}

}  // namespace
}  // namespace QEL
