#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/time.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "base/TempDir.h"
#include "client/facade/OrvFileTools.h"

namespace {

namespace fs = std::filesystem;

/// Returns noon of the day `daysAgo`, so that the time is far from the ends of that day.
std::time_t noon(int daysAgo) {
    const std::time_t now = std::time(nullptr);
    std::tm day;
    localtime_r(&now, &day);
    day.tm_mday -= daysAgo;
    day.tm_hour = 12;
    day.tm_min = day.tm_sec = 0;
    day.tm_isdst = -1;
    return std::mktime(&day);
}

class OrvFileToolsTest : public testing::Test {
protected:
    void create(const std::string& name, int daysAgo = 0, int sizeMB = 0, int seconds = 0) {
        const fs::path path = directory_ / name;
        fs::create_directories(path.parent_path());
        std::ofstream(path) << "x";
        fs::resize_file(path, static_cast<std::uintmax_t>(sizeMB) << 20);
        const timeval time{noon(daysAgo) + seconds, 0};
        const timeval times[] = {time, time};
        ASSERT_EQ(utimes(path.c_str(), times), 0);
    }
    std::set<std::string> left() const {
        std::set<std::string> names;
        const fs::path top = directory_.path();
        for (const auto& entry : fs::recursive_directory_iterator(top)) {
            if (entry.is_regular_file()) names.insert(entry.path().lexically_relative(top));
        }
        return names;
    }
    int clean(int days, int sizeMB, const char* below = "") {
        ORV::OrvFileTools tools;
        tools.setPathName((directory_ / below).c_str());
        tools.setFileExtentions(".adc|wav");
        return tools.deleteFiles(days, sizeMB);
    }

    const QEL::TempDir directory_;
};

TEST_F(OrvFileToolsTest, deletesOnlyLogs) {
    for (const char* name : {"a.wav", "REC.WAV", "deep/er/b.adc", "logs.wav/c.wav", "x.wav.bak",
                             "x.dat", ".hidden.wav", ".hidden/a.wav"}) {
        create(name);
    }
    EXPECT_EQ(clean(0, 0), 4);
    EXPECT_EQ(left(),
              (std::set<std::string>{"x.wav.bak", "x.dat", ".hidden.wav", ".hidden/a.wav"}));
    EXPECT_EQ(clean(0, 0, "missing"), 0);
    EXPECT_EQ(clean(-1, 0), -2);
    EXPECT_EQ(ORV::OrvFileTools().deleteFiles(0, 0), -1);
}

TEST_F(OrvFileToolsTest, takesAPathAsItIs) {
    create("logs/a.wav");
    create("log*/b.wav");
    create("[l]ogs/c.wav");
    EXPECT_EQ(clean(0, 0, "log*"), 1);
    EXPECT_EQ(clean(0, 0, "[l]ogs"), 1);
    EXPECT_EQ(left(), std::set<std::string>{"logs/a.wav"});
}

TEST_F(OrvFileToolsTest, followsLinksOnce) {
    create("logs/a.wav");
    create("elsewhere/b.wav");
    fs::create_directory_symlink("../elsewhere", directory_ / "logs/link");
    fs::create_directory_symlink("..", directory_ / "elsewhere/back");
    EXPECT_EQ(clean(0, 0, "logs"), 2);
}

TEST_F(OrvFileToolsTest, keepsWholeDays) {
    const struct {
        int days, sizeMB;
        std::set<std::string> left;
    } cases[] = {
        {1, 0, {"0.wav", "1.wav", "1b.wav"}},
        {3, 0, {"0.wav", "1.wav", "1b.wav", "2.wav", "3.wav"}},
        {0, 100, {"0.wav"}},
        {0, 130, {"0.wav", "1.wav", "1b.wav"}},
        {1, 1000, {"0.wav"}},
        {3, 1000, {"0.wav", "1.wav", "1b.wav", "2.wav"}},
        {0, 39, {}},
        {0, 4000, {"0.wav", "1.wav", "1b.wav", "2.wav", "3.wav", "4.wav"}},
    };
    for (const auto& c : cases) {
        create("0.wav", 0, 40);
        create("1.wav", 1, 40, -600);
        create("1b.wav", 1, 40, 600);
        create("2.wav", 2, 40);
        create("3.wav", 3, 40);
        create("4.wav", 4, 40);
        EXPECT_EQ(clean(c.days, c.sizeMB), 6 - static_cast<int>(c.left.size()));
        EXPECT_EQ(left(), c.left) << c.days << ' ' << c.sizeMB;
    }
}

}  // namespace
