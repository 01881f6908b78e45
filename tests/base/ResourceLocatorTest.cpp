#include <gtest/gtest.h>

#include <cstdlib>

#include "base/Exception.h"
#include "base/ResourceLocator.h"
#include "base/TempDir.h"

namespace QEL {
namespace {

TEST(ResourceLocator, expandsVariables) {
    ::setenv("QEL_TEST_HOME", "/from/environment/", 1);
    EXPECT_EQ(ResourceLocator::resolvePath("$(QEL_TEST_HOME)", true), "/from/environment");
    ResourceLocator::setEnv("QEL_TEST_HOME", "/opt/engine");
    ResourceLocator::setEnv("QEL_TEST_1", "x$(QEL_TEST_2)");
    ResourceLocator::setEnv("QEL_TEST_2", "y$(QEL_TEST_1)");
    const struct {
        const char* path;
        const char* resolved;
    } cases[] = {
        {"$(QEL_TEST_HOME)/systems", "/opt/engine/systems"},
        {"$(QEL_TEST_HOME)", "/opt/engine"},
        {"a//b\\$(QEL_TEST_HOME)", "a/b/opt/engine"},
        {"$(QEL_TEST_1)z", "xy$(QEL_TEST_1)/z"},
        {"$a/$", "$a/$"},
        {"(a)$(b", "(a)$(b"},
        {"$)", nullptr},
        {"$()", nullptr},
        {"$(QEL_TEST_NOWHERE)/a", nullptr},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(ResourceLocator::resolvePath(c.path, true) == c.resolved) << c.path;
    }
    ResourceLocator::setEnv("QEL_TEST_HOME", String());
    EXPECT_TRUE(ResourceLocator::getEnv("QEL_TEST_HOME").isNull());
    try {
        ResourceLocator::getObjectPath("$(QEL_TEST_HOME)/systems", "a");
        FAIL();
    } catch (const IllegalArgumentException& e) {
        EXPECT_STREQ(e.message(), "resolvePath('$(QEL_TEST_HOME)/systems') failed.");
    }
}

TEST(ResourceLocator, findsObjectsAlongASearchPath) {
    const TempDir dir;
    EXPECT_EQ(ResourceLocator::getObjectPath("/data", "models.en.lm"), "/data/models/en/lm");
    EXPECT_EQ(ResourceLocator::getObjectPath("", "a.b"), "a/b");
    for (const char* folder : {"/a", "/b"}) {
        ResourceLocator::makeObjectPath((dir.path() + folder).c_str(), "x.g");
    }
    const String searchPath = (dir / "missing" + "::" + dir / "a" + ":" + dir / "b").c_str();
    EXPECT_TRUE(ResourceLocator::locateResource(searchPath, "x.g", ".gram").isNull());
    dir.write("b/x/g.gram", "");
    EXPECT_EQ(ResourceLocator::locateResource(searchPath, "x.g", ".gram"),
              (dir / "b/x/g.gram").c_str());
    dir.write("a/x/g.gram", "");
    EXPECT_EQ(ResourceLocator::locateResource(searchPath, "x.g", ".gram"),
              (dir / "a/x/g.gram").c_str());
    ResourceLocator::setEnv("QEL_TEST_DIR", dir.path().c_str());
    EXPECT_EQ(ResourceLocator::glob("$(QEL_TEST_DIR)/*/x/*").size(), 2);
}

TEST(ResourceLocator, knowsLegalNames) {
    for (const char* name : {"a.b", "A_1", "$'*<>?`{}", "\u3042.\u00E9"}) {
        EXPECT_TRUE(ResourceLocator::isLegalName(name)) << name;
    }
    for (const char* name :
         {"", "a..b", ".a", "a.", "a b", "a-b", "a/b", "a\\b", "a\u3000b", "a@"}) {
        EXPECT_FALSE(ResourceLocator::isLegalName(name)) << name;
    }
    EXPECT_FALSE(ResourceLocator::isLegalName(String()));
}

}  // namespace
}  // namespace QEL
