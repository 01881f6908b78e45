#include <gtest/gtest.h>

#include <chrono>

#include "base/TempDir.h"
#include "client/facade/MessageLog.h"

namespace ORV {
namespace {

TEST(MessageLog, hidesPasswordsInAddressesAndNothingElse) {
    const struct {
        const char* reported;
        const char* written;
    } cases[] = {
        {"[http://user:secret@host/a.abnf]", "[http://***@host/a.abnf]"},
        {"http://secret@host/ http://u:s'e/cr@et@host", "http://***@host/ http://***@host"},
        {"http://u:secret@a/|http://u:/secret@b/", "http://***@a/|http://u:/***@b/"},
        {"http:/u:secret@host/a", "http:/***@host/a"},
        {"http://host/menu@1.2/a.abnf", "http://host/menu@1.2/a.abnf"},
        {"http://host:80/menu@1.2/a.abnf", "http://host:80/menu@1.2/a.abnf"},
        {"ERROR: b3:d@ ann@home [http://host]", "ERROR: b3:d@ ann@home [http://host]"},
    };
    const QEL::TempDir directory;
    const MessageLog log((directory / "log").c_str());
    std::string expected;
    for (const auto& c : cases) {
        log.report(c.reported);
        expected += std::string(c.written) + '\n';
    }
    EXPECT_EQ(directory.read("log"), expected);
}

// The text of a refused grammar is one line.
TEST(MessageLog, writesLongLinesAtOnce) {
    std::string line;
    for (int i = 0; i < 50000; ++i) line += "a:/";
    const QEL::TempDir directory;
    const MessageLog log((directory / "log").c_str());
    const auto start = std::chrono::steady_clock::now();
    log.report(line);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_EQ(directory.read("log"), line + '\n');
}

}  // namespace
}  // namespace ORV
