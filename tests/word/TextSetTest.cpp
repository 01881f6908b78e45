#include <gtest/gtest.h>

#include "word/TextSet.h"

namespace QEL {
namespace {

TEST(TextSet, tellsTextsApart) {
    TextSet set;
    EXPECT_EQ(set.getIndex("a"), TextSet::none);
    EXPECT_EQ(set.getIndex(String()), TextSet::none);
    EXPECT_EQ(set.put(""), 0u);
    EXPECT_EQ(set.getIndex(String()), TextSet::none);
    EXPECT_EQ(set.put(String()), 1u);
    EXPECT_EQ(set.put(""), 0u);
    EXPECT_TRUE(set.at(1).isNull());
    EXPECT_FALSE(set.at(0).isNull());

    constexpr unsigned kTextN = 5000;
    for (unsigned i = 2; i < kTextN; ++i) {
        ASSERT_EQ(set.put(String::valueOf(i * i)), i);
        if (i % 1000 == 0) set.minimizeCapacity();
        if (i % 1500 == 0) set.ensureCapacity(2 * i);
    }
    TextSet copy(set);
    EXPECT_EQ(copy.put("new"), kTextN);
    EXPECT_EQ(set.getIndex("new"), TextSet::none);
    EXPECT_EQ(set.getSize(), kTextN);
    for (unsigned i = 2; i < kTextN; ++i) {
        ASSERT_TRUE(set.at(i) == String::valueOf(i * i));
        ASSERT_EQ(set.getIndex(set.at(i)), i);
        ASSERT_EQ(set.put(set.at(i)), i);
    }
}

}  // namespace
}  // namespace QEL
