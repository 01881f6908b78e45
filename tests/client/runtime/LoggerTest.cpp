#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <thread>

#include "base/TempDir.h"
#include "client/runtime/Logger.h"

namespace {

using testing::HasSubstr;

TEST(LoggerTest, TracesIntoNewFiles) {
    const QEL::TempDir directory;
    for (int i = 0; i < 2; ++i) {
        ORV::Logger logger;
        logger.logging("off");
        logger.loggingStart(directory.path().c_str(), "x_");
        logger.logging("line %d", i);
        std::thread([&] { logger.logging("%s", std::string(5000, 'y').c_str()); }).join();
    }
    std::string all;
    int fileN = 0;
    for (const auto& entry : std::filesystem::directory_iterator(directory.path())) {
        all += directory.read(entry.path().filename());
        ++fileN;
    }
    EXPECT_EQ(fileN, 2);
    EXPECT_THAT(all, HasSubstr("] line 0\r\n\r\n"));
    EXPECT_THAT(all, HasSubstr("] line 1\r\n\r\n"));
    EXPECT_EQ(std::count(all.begin(), all.end(), 'y'), 2 * 2094);
}

}  // namespace
