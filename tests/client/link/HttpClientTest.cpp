#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "client/link/HttpClient.h"
#include "client/link/ScriptedServer.h"

namespace ORV {
namespace {

TEST(HttpClient, postsThroughAProxy) {
    std::pair<std::string, std::string> request;
    ScriptedServer proxy([&](ScriptedServer::Connection& c) {
        request = c.receiveRequest();
        c.send("HTTP/1.1 200 OK\r\nDSR-Session-Id: S1\r\nContent-Length: 3\r\n\r\na" +
               std::string("\0b", 2));
        c.receiveRequest();
        c.send("HTTP/1.1 204 No Content\r\n\r\n");
    });
    HttpClient client(false, nullptr);
    client.setTimeout(5000);
    ASSERT_TRUE(client.post("speech:14101", "127.0.0.1", proxy.port(), "cHJveHk=", "relay", 80,
                            nullptr, false, nullptr, "x\0y", 3, nullptr));
    EXPECT_EQ(client.getHeader("DSR-Session-Id"), "S1");
    int length = 0;
    const char* const body = client.getBody(&length);
    EXPECT_EQ(std::string(body, static_cast<std::size_t>(length)), std::string("a\0b", 3));
    EXPECT_EQ(client.getBody(nullptr), nullptr);

    ASSERT_TRUE(client.post("speech:14101", "127.0.0.1", proxy.port(), nullptr, "relay", 80,
                            nullptr, true, "S1", nullptr, 0, nullptr));
    EXPECT_EQ(client.getBody(&length), nullptr);
    EXPECT_EQ(length, 0);

    proxy.stop();
    EXPECT_EQ(request.first,
              "POST http://relay:80/ HTTP/1.1\r\nUser-Agent: Kestrune DSR Client\r\n"
              "Host: relay:80\r\nContent-Length: 3\r\nCache-Control: no-cache\r\n"
              "DSR-Command: open speech:14101\r\nProxy-Authorization: Basic cHJveHk=\r\n\r\n");
    EXPECT_EQ(request.second, std::string("x\0y", 3));
}

TEST(HttpClient, takesABodyThatEndsWithTheConnection) {
    const std::string body = std::string(5000, 'a') + '\0';
    for (const char* header :
         {"HTTP/1.0 200 OK\r\n\r\n", "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n"}) {
        ScriptedServer server([&](ScriptedServer::Connection& c) {
            c.receiveRequest();
            c.send(header + body);
        });
        HttpClient client(false, nullptr);
        client.setTimeout(5000);
        for (int i = 0; i < 2; ++i) {
            ASSERT_TRUE(client.post("speech:14101", nullptr, 0, nullptr, "127.0.0.1", server.port(),
                                    nullptr, false, nullptr, "x", 1, nullptr));
            EXPECT_EQ(client.getBody(), body) << header;
        }
    }
}

TEST(HttpClient, waitsForNoResponseThatNeverEnds) {
    for (const char* start :
         {"HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\n", "HTTP/1.1 200 O"}) {
        ScriptedServer server([&](ScriptedServer::Connection& c) {
            c.receiveRequest();
            c.send(start);
            for (int i = 0; i < 1000 && c.send("K"); ++i) {
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
            c.send("\r\n\r\n");
        });
        HttpClient client(false, nullptr);
        client.setTimeout(200);
        client.setTimeoutEnabled(true);
        EXPECT_FALSE(client.post("speech:14101", nullptr, 0, nullptr, "127.0.0.1", server.port(),
                                 nullptr, false, nullptr, "x", 1, nullptr));
        EXPECT_TRUE(client.isTimedOut()) << start;
        client.disconnect();
    }
}

}  // namespace
}  // namespace ORV
