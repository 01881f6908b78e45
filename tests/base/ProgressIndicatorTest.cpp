#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/ProgressIndicator.h"
#include "base/Ref.h"

namespace QEL {
namespace {

TEST(ProgressIndicator, mapsTheProgressOfAStepIntoItsRange) {
    const Ref<ProgressIndicator> progress(new ProgressIndicator);
    const struct {
        int start, end, local, done;
    } cases[] = {{10, 60, 50, 35}, {10, 60, 100, 60}, {10, 60, 1, 10}, {0, 29, 100, 28}};
    for (const auto& c : cases) {
        progress->setRange(c.start, c.end);
        EXPECT_EQ(progress->getLocalPercentDone(), 0);
        progress->setLocalPercentDone(c.local);
        EXPECT_EQ(progress->getPercentDone(), c.done);
    }
    const int refused[][2] = {{50, 50}, {60, 10}, {-1, 10}, {0, 101}};
    for (const auto& r : refused) {
        EXPECT_THROW(progress->setRange(r[0], r[1]), IllegalArgumentException);
    }
    EXPECT_THROW(progress->setPercentDone(101), IllegalArgumentException);
    EXPECT_THROW(progress->setLocalPercentDone(-1), IllegalArgumentException);
    EXPECT_EQ(progress->getPercentDone(), 28);
    progress->reset();
    EXPECT_EQ(progress->getPercentDone(), 0);
}

}  // namespace
}  // namespace QEL
