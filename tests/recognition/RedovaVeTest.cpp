/*
 * Starts the library first without a home directory, which only logs an error, and then with one,
 * which fixes the directory of character sets for good.
 */
#include <gtest/gtest.h>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/Log.h"
#include "base/ResourceLocator.h"
#include "recognition/RedovaVe.h"

namespace QEL {
namespace {

TEST(RedovaVe, startsWithAndWithoutAHome) {
    const Ref<StringWriter> err = StringWriter::construct();
    Log::setErr(err.get());
    ResourceLocator::setEnv("QEL_LOG", "NONE");
    ResourceLocator::setEnv("QEL_HOME", String());
    RedovaVe::init();
    EXPECT_STREQ(err->toString().utf8(), "Couldn't resolve $(QEL_HOME)/characterConversionSpecs\n");

    ResourceLocator::setEnv("QEL_HOME", "/opt//engine/");
    RedovaVe::init();
    // Repeating the start is allowed because it names the same directory, with surplus slashes
    // removed; a different one throws.
    RedovaVe::init();
    CharSetProvider::setDirectory("/opt/engine/characterConversionSpecs");
    EXPECT_THROW(CharSetProvider::setDirectory("/opt/engine"), Exception);
}

}  // namespace
}  // namespace QEL
