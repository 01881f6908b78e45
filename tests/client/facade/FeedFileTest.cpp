#include <fstream>

#include "client/facade/Host.h"
#include "examples/feed.h"

namespace {

using namespace std::literals;
using QEL::TempDir;

TEST(FeedFile, endsWithAnyDamagedHead) {
    const TempDir directory;
    const std::string path = directory / "damaged.wav";
    Host host(false);
    const std::string head = "RIFF\0\0\0\0WAVE"s;
    for (const std::string& chunk :
         {""s, "LIST"s, "LIST\xF8\xFF\xFF\xFF"s, "LIST\xFF\xFF\xFF\x7F"s, "fmt \0\0\0\0"s}) {
        std::ofstream(path, std::ios::binary) << head << chunk << std::string(40, 'x');
        EXPECT_EQ(feedFile(host.handle, path.c_str()), 0);
    }
}

}  // namespace
