#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <thread>

#include "client/Messages.h"
#include "client/link/ConnectorTcpHttp2.h"
#include "client/link/OrvDsrcTools.h"
#include "client/link/ScriptedServer.h"
#include "client/runtime/Event.h"
#include "client/runtime/LogLines.h"

namespace ORV {
namespace {

using testing::ElementsAre;
using Connection = ScriptedServer::Connection;

const std::string kConnect = frame(9, "hello");

std::string response(const std::string& body, const std::string& headers = "") {
    return "HTTP/1.1 200 OK\r\n" + headers + "Content-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
}

struct Link {
    Messages messages;
    LogLines log;
    ConnectorTcpHttp2 connector{false, &log};

    explicit Link(unsigned timeoutMs = 5000) {
        connector.setConnectorListener(&messages);
        connector.setTimeout(timeoutMs);
        connector.setTimeoutEnabled(true);
    }
    int connect(const std::string& relay, const std::string& proxy = "") {
        return connector.connect("speech", relay.c_str(), proxy.c_str(), kConnect.data(),
                                 static_cast<int>(kConnect.size()));
    }
    bool send(const std::string& bytes, bool blocking = false) {
        return connector.sendData(bytes.data(), static_cast<int>(bytes.size()), blocking);
    }
};

TEST(ConnectorTcpHttp2, carriesASession) {
    std::vector<std::pair<std::string, std::string>> requests;
    std::promise<void> isStarted, areMoreQueued;
    ScriptedServer relay([&](Connection& c) {
        for (;;) {
            const auto request = c.receiveRequest();
            if (request.first.empty()) break;
            requests.push_back(request);
            if (requests.size() == 1) {
                c.send("HTTP/1.1 100 Continue\r\n\r\n" +
                           response(message('I', "0"), "dsr-session-id:\t S1 \r\n"),
                       1);
            } else if (requests.size() == 2) {
                isStarted.set_value();
                areMoreQueued.get_future().wait();
                c.send(
                    "HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n"
                    "a; x=y\r\nU partial!\r\n" +
                        std::string("0\r\n\r\n"),
                    1);
            } else if (requests.size() == 3) {
                c.send(response(message('A', "text") + "N no NUL"));
            } else {
                c.send(response(message('9', "done")));
            }
        }
    });
    Link link;
    ASSERT_EQ(link.connect("ann@home:secret@" + relay.name()), Connector::SERVER_CONNECT);
    EXPECT_TRUE(link.send(frame(1, "start")));
    isStarted.get_future().wait();
    EXPECT_TRUE(link.send(frame(22, "audio")));
    EXPECT_TRUE(link.send(frame(12, "").substr(0, 1)));
    areMoreQueued.set_value();
    link.messages.waitFor(4);
    EXPECT_TRUE(link.send(frame(2, "command"), true));
    link.connector.disconnect();
    const auto end = std::chrono::steady_clock::now();
    relay.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - end, std::chrono::seconds(5)) << "still connected";

    EXPECT_THAT(link.messages.all(), ElementsAre("I0", "Upartial!", "Atext", "Nno NUL", "9done"));
    ASSERT_EQ(requests.size(), 5u);
    EXPECT_EQ(requests[0].first,
              "POST / HTTP/1.1\r\nUser-Agent: Kestrune DSR Client\r\nHost: " + relay.name() +
                  "\r\nContent-Length: 10\r\nCache-Control: no-cache\r\n"
                  "DSR-Command: open speech:14101\r\n"
                  "Authorization: Basic YW5uQGhvbWU6c2VjcmV0\r\n\r\n");
    EXPECT_EQ(requests[0].second, kConnect);
    EXPECT_NE(requests[1].first.find("\r\nDSR-Session-Id: S1\r\nAuth"), std::string::npos);
    EXPECT_EQ(requests[1].second, frame(1, "start"));
    EXPECT_EQ(requests[2].second, frame(22, "audio") + "\f");
    EXPECT_EQ(requests[3].second, frame(2, "command"));
    EXPECT_NE(requests[4].first.find("\r\nDSR-Command: close\r\n"), std::string::npos);
    EXPECT_EQ(requests[4].second, "dummy");
    for (const std::string& line : link.log.lines()) {
        EXPECT_EQ(line.find("secret"), std::string::npos) << line;
    }
}

// A command during an utterance begins with a login, and the utterance's audio is in the same
// request.
TEST(ConnectorTcpHttp2, hearsOfAnUtteranceBesideALogin) {
    const std::unique_ptr<char[]> disguised(OrvDsrcTools::encodeStringWithMemoryAlloc("N news"));
    ScriptedServer relay([&](Connection& c) {
        c.receiveRequest();
        c.send(response(message('I', "0"), "DSR-Session-Id: 1\r\n"));
        c.receiveRequest();
        c.send(response(message('U', "")));
        c.receiveRequest();
        c.send(response(message('C', "") + message(0x1E, disguised.get()) + message('U', "he") +
                        message('0', "") + message('A', "hello")));
        c.receiveRequest();
    });
    Link link;
    ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT);
    EXPECT_TRUE(link.send(frame(1, "start")));
    link.messages.waitFor(2);
    EXPECT_TRUE(link.send(frame(1, "\xFF\xFF\xFF\xFF\xFF login") + frame(22, "audio") + "\f"));
    EXPECT_THAT(
        link.messages.waitFor(7),
        ElementsAre("I0", "U", "C", "\x1E" + std::string(disguised.get()), "Uhe", "0", "Ahello"));
    EXPECT_TRUE(link.connector.isConnected());
}

TEST(ConnectorTcpHttp2, takesASessionForAnAnswer) {
    ScriptedServer relay([](Connection& c) {
        c.receiveRequest();
        c.send(response("", "DSR-Session-Id: 1\r\n"));
        for (std::string request; !(request = c.receiveRequest().first).empty();) {
            c.send(response(message('9', "done")));
        }
    });
    Link link;
    ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT);
    EXPECT_TRUE(link.send(frame(2, "command"), true));
    EXPECT_THAT(link.messages.all(), ElementsAre("9done"));
}

TEST(ConnectorTcpHttp2, goesThroughAProxy) {
    ScriptedServer proxy([](Connection& c) {
        c.receiveRequest();
        c.send(response(""));
    });
    Link link;
    EXPECT_EQ(link.connect("u:p@relay:81", "a:b@" + proxy.name()), Connector::SERVER_CONNECT_ERROR);
    EXPECT_STREQ(link.connector.getHttpServerName(), "relay");
    EXPECT_EQ(link.connector.getHttpServerPort(), 81);
    EXPECT_STREQ(link.connector.getProxyServerName(), "127.0.0.1");
    EXPECT_EQ(proxy.stop(),
              "POST http://relay:81/ HTTP/1.1\r\nUser-Agent: Kestrune DSR Client\r\n"
              "Host: relay:81\r\nContent-Length: 10\r\nCache-Control: no-cache\r\n"
              "DSR-Command: open speech:14101\r\nProxy-Authorization: Basic YTpi\r\n"
              "Authorization: Basic dTpw\r\n\r\n" +
                  kConnect);
}

TEST(ConnectorTcpHttp2, saysWhyItCantConnect) {
    const struct {
        const char* what;
        std::string response;
        int result;
        int connectionCount;
    } cases[] = {
        {"no session", response("I 0"), Connector::SERVER_CONNECT_ERROR, 1},
        {"proxy login", "HTTP/1.1 407 No\r\n\r\n", Connector::PROXY_SERVER_AUTHENTICATION_REQUIRED,
         1},
        {"server error", "HTTP/1.1 500 No\r\n\r\n", Connector::SERVER_CONNECT_ERROR, 1},
        {"no status", "HTTP/1.1\r\n\r\n", Connector::SERVER_CONNECT_ERROR, 1},
        {"hangs up", "", Connector::RESPONSE_NOT_RECEIVED, 2},
        {"hangs up in the header", "HTTP/1.1 200 OK\r\nConte", Connector::RESPONSE_NOT_RECEIVED, 1},
        {"hangs up in the body", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nI 0",
         Connector::RESPONSE_NOT_RECEIVED, 1},
        {"impossible length", "HTTP/1.1 200 OK\r\nContent-Length: 2147483647\r\n\r\nI 0",
         Connector::RESPONSE_NOT_RECEIVED, 1},
        {"impossible chunk", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nFFFFFFFFF\r\nI",
         Connector::RESPONSE_NOT_RECEIVED, 1},
        {"no chunk size", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n\r\n",
         Connector::RESPONSE_NOT_RECEIVED, 1},
        {"endless header", "HTTP/1.1 200 OK\r\n" + std::string(70000, 'x'),
         Connector::RESPONSE_NOT_RECEIVED, 1},
    };
    for (const auto& c : cases) {
        ScriptedServer relay([&c](Connection& connection) {
            connection.receiveRequest();
            connection.send(c.response);
        });
        Link link;
        EXPECT_EQ(link.connect(relay.name()), c.result) << c.what;
        relay.stop();
        EXPECT_EQ(relay.connectionCount(), c.connectionCount) << c.what;
    }
    Link a, b, c;
    EXPECT_EQ(a.connect("x.invalid"), Connector::HTTP_SERVER_NOT_FOUND);
    EXPECT_EQ(b.connect("relay", "u:p@x.invalid:1"), Connector::PROXY_SERVER_NOT_FOUND);
    EXPECT_EQ(c.connect(""), Connector::SERVER_NOT_FOUND);
}

TEST(ConnectorTcpHttp2, reportsALostSession) {
    const struct {
        const char* what;
        std::string reason;
        std::string frames;
        ScriptedServer::Script answer;
    } cases[] = {
        {"hangs up", "Drecv", frame(1, "start"), [](Connection&) {}},
        {"is silent", "Drecv_timeout", frame(1, "start"), [](Connection& c) { c.receive(1); }},
        {"doesn't know logins", "Drecv_http_server_invalid_response",
         frame(1, "\xFF\xFF\xFF\xFF\xFF login"),
         [](Connection& c) {
             c.send(response(message('I', "0")));
             c.receiveRequest();
         }},
    };
    for (const auto& c : cases) {
        bool isOpen = false;
        ScriptedServer relay([&](Connection& connection) {
            connection.receiveRequest();
            if (isOpen) return;  // This is the second attempt to send the same request.
            isOpen = true;
            connection.send(response(message('I', "0"), "DSR-Session-Id: 1\r\n"));
            if (!connection.receiveRequest().first.empty()) c.answer(connection);
        });
        Link link;
        ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT) << c.what;
        if (c.reason == "Drecv_timeout") link.connector.setTimeout(400);
        EXPECT_FALSE(link.send(c.frames, true)) << c.what;
        EXPECT_THAT(link.messages.waitFor(2), ElementsAre("I0", c.reason)) << c.what;
        EXPECT_FALSE(link.connector.isConnected());
    }
}

TEST(ConnectorTcpHttp2, waitsLongerForTheResultOfALongUtterance) {
    int requestCount = 0;
    ScriptedServer relay([&](Connection& c) {
        while (!c.receiveRequest().first.empty()) {
            if (++requestCount == 1) {
                c.send(response(message('I', "0"), "DSR-Session-Id: 1\r\n"));
            } else {
                std::this_thread::sleep_for(std::chrono::milliseconds(600));
                c.send(response(message('A', "result")));
            }
        }
    });
    Link link;
    ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT);
    link.connector.setTimeout(300);
    // With a second of audio, the server has three seconds to answer. This is noted first, since
    // the request begins at once.
    link.connector.checkSendingData(22, 16000);
    link.connector.checkSendingData(12, 0);
    EXPECT_TRUE(link.send(frame(22, std::string(16000, 'x')) + frame(12, "").substr(0, 1)));
    EXPECT_THAT(link.messages.waitFor(2), ElementsAre("I0", "Aresult"));
}

TEST(ConnectorTcpHttp2, hasAllTheTimeWithoutALimit) {
    bool isOpen = false;
    ScriptedServer relay([&isOpen](Connection& c) {
        c.receiveRequest();
        if (isOpen) {
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            c.send(response(message('9', "done")));
            c.receiveRequest();
        } else {
            isOpen = true;
            c.send(response(message('I', "0"), "DSR-Session-Id: 1\r\n"));
            // The server hangs up, so that the next request needs a second attempt.
        }
    });
    Link link(0);
    ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT);
    EXPECT_TRUE(link.send(frame(2, "command"), true));
    EXPECT_THAT(link.messages.all(), ElementsAre("I0", "9done"));
}

TEST(ConnectorTcpHttp2, endsSoonThoughTheRelayIgnoresItsLastRequest) {
    for (const bool isGone : {false, true}) {
        bool isOpen = false;
        ScriptedServer relay([&isOpen](Connection& c) {
            c.receiveRequest();
            if (!std::exchange(isOpen, true)) {
                c.send(response(message('I', "0"), "DSR-Session-Id: 1\r\n"));
            }
            c.receive(1);
        });
        Link link(20000);
        ASSERT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT);
        if (isGone) {
            relay.hangUp();
            relay.stop();
        }
        const auto start = std::chrono::steady_clock::now();
        link.connector.disconnect();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8)) << isGone;
        EXPECT_TRUE(relay.stop().ends_with("dummy") || isGone);
    }
}

TEST(ConnectorTcpHttp2, canBeCancelledAtAnyPoint) {
    for (const bool isRelayReached : {false, true}) {
        Event reached;
        ScriptedServer relay([&](Connection& c) {
            reached.signal();
            c.receive(100000);
        });
        Link link(60000);
        std::thread canceller([&] {
            while (!link.connector.isConnecting()) std::this_thread::yield();
            if (isRelayReached) reached.wait();
            link.connector.disconnect();
        });
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(link.connect(relay.name()), Connector::SERVER_CONNECT_CANCEL);
        canceller.join();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    }
}

}  // namespace
}  // namespace ORV
