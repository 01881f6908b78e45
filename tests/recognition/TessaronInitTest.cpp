#include <gtest/gtest.h>

#include "base/StreamBytes.h"
#include "recognition/RedovaVe.h"
#include "util/Properties.h"

namespace QEL {
namespace {

TEST(TessaronInit, makesStoredPropertiesReadable) {
    const Ref<Properties> set(new Properties);
    set->setProperty("text", "value");
    set->setProperty("n", 5);
    set->setProperty("x", 0.5f);
    set->setProperty("yes", true);
    set->setProperty(new PropertyVectorFloat("v", {1.0f, 2.5f}));
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(set); });

    RedovaVe::initMinimal();
    RedovaVe::initMinimal();
    Ref<Properties> back;
    read(streamOver(bytes).get(), back);
    EXPECT_TRUE(back->equal(set.get()));
}

}  // namespace
}  // namespace QEL
