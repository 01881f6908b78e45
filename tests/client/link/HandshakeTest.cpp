#include <gtest/gtest.h>

#include "client/link/Handshake.h"

namespace {

TEST(HandshakeTest, readsWhatServersSay) {
    const ORV::Handshake h(
        "960000 serverId='a server' serverVersion=2.1.39 serverEncoding=UTF8 noiseLevel=3 "
        "shiftN=80 fmax=4000 winFmin=4000 winFmax=4001 other=1 nonce=0x10 Stop nonce=2");
    EXPECT_EQ(h.status, ORV::Handshake::Accepted);
    EXPECT_EQ(h.maxUtteranceMs, 30000);
    EXPECT_EQ(h.serverId, "a server");
    EXPECT_EQ(h.serverVersion, 0x02012700u);
    EXPECT_EQ(h.nonce, 16u);
    EXPECT_EQ(h.frontEnd.noiseLevel, 3);
    EXPECT_EQ(h.frontEnd.shift, 80);
    EXPECT_EQ(h.frontEnd.maxFrequency, 4000);
    EXPECT_EQ(h.frontEnd.lowerLimit, -1);
    EXPECT_EQ(h.frontEnd.upperLimit, -1);
    const struct {
        const char* text;
        int status;
        const char* message;
    } cases[] = {
        {"0 backup:14101", 1, "backup:14101"},
        {"-2 (no such user)", -2, "No such user"},
        {"-7 odd", -7, "odd"},
        {"1 serverVersion=2.1.38", -1, "Can't find server with requied version (>= 2.1.39)"},
        {"1 serverVersion=200.1", 2, ""},
        {"1 serverEncoding=EUC-JP", -1, "Can't find server with requied encoding (UTF-8)"},
        {"99999999999999999999 serverId='open", 2, ""},
        {"-3 (", -3, ""},
    };
    for (const auto& c : cases) {
        const ORV::Handshake handshake(c.text);
        EXPECT_EQ(handshake.status, c.status) << c.text;
        EXPECT_EQ(handshake.message, c.message) << c.text;
    }
}

}  // namespace
