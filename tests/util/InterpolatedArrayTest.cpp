/*
 * Checks a table of x and y values that is read in both directions, from argument to value and
 * back, and its stored form. Between two points the table interpolates linearly. Outside its range
 * a value lookup keeps to the nearest end, while the inverse refuses the question.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/StreamBytes.h"
#include "util/InterpolatedArray.h"

namespace QEL {
namespace {

TEST(InterpolatedArray, interpolatesAndStaysConstantOutside) {
    const InterpolatedArray table({0, 1, 2}, {10, 20, 40});
    const struct {
        float x, y;
    } cases[] = {{-1, 10}, {0.5f, 15}, {1, 20}, {1.5f, 30}, {2, 40}, {3, 40}, {NAN, 10}};
    for (auto [x, y] : cases) EXPECT_EQ(table.getValue(x), y) << x;
    // Without x values, the two points lie at 0 and 1: 10 + 0.25 * 20 = 15.
    EXPECT_EQ(InterpolatedArray({10, 30}).getValue(0.25f), 15);
    EXPECT_EQ(InterpolatedArray({1, 1, 2}, {5, 6, 7}).getValue(1), 5) << "equal x values";
}

TEST(InterpolatedArray, findsTheArgumentOfAValue) {
    const InterpolatedArray falling({0, 1, 2}, {3, 2, 1});
    EXPECT_EQ(falling.getInverse(2.5f), 0.5f);
    EXPECT_EQ(falling.getInverse(1), 2);
    EXPECT_EQ(falling.getInverse(3), 0);
    for (float outside : {0.5f, 3.5f, NAN}) {
        EXPECT_FALSE(falling.isInvertible(outside));
        EXPECT_THROW(falling.getInverse(outside), IllegalArgumentException) << outside;
    }
    const InterpolatedArray single({4}, {7});
    EXPECT_EQ(single.getInverse(7), 4);
    EXPECT_THROW(single.getInverse(8), IllegalArgumentException);
    // The value 1 belongs to every x from 0 to 1, so there is no single argument to return.
    const InterpolatedArray level({0, 1, 2}, {1, 1, 2});
    EXPECT_FALSE(level.isInvertible(1));
    EXPECT_THROW(level.getInverse(1), IllegalArgumentException);
}

TEST(InterpolatedArray, hasAStoredForm) {
    const InterpolatedArray table({0, 1}, {10, 20});
    const std::string bytes = written([&](ObjectOutputStream* out) { table.write(out); });
    EXPECT_EQ(bytes, streamBytes(2, 0.0f, 1.0f, 2, 10.0f, 20.0f));
    const Ref<InterpolatedArray> back =
        InterpolatedArray::readAndConstruct(streamOver(bytes).get());
    EXPECT_STREQ(
        back->toString().utf8(),
        "<InterpolatedArray  xVal=\"0.000000 1.000000 \"  yVal=\"10.000000 20.000000 \" />");
    // The first stream has two x values but one y value, the second a negative length. Both must
    // be refused before a table exists.
    for (const std::string& bad : {streamBytes(2, 0.0f, 1.0f, 1, 10.0f), streamBytes(0, -1)}) {
        EXPECT_THROW(InterpolatedArray::readAndConstruct(streamOver(bad).get()),
                     IllegalArgumentException);
    }
}

}  // namespace
}  // namespace QEL
