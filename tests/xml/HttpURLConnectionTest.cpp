#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <string>

#include "base/Exception.h"
#include "base/MemoryInputStream.h"
#include "base/os/linux/Socket.h"
#include "base/os/linux/Thread.h"
#include "xml/DownloadTime.h"
#include "xml/HttpURLConnection.h"

namespace QEL {
namespace {

/// A server that answers a single request and keeps it.
class Server : public Thread {
public:
    enum End { HangsUp, KeepsConnection };

    explicit Server(std::string response, End end = HangsUp)
        : response_(std::move(response)), end_(end), socket_(ServerSocket::construct(0)) {
        start();
    }
    ~Server() override { waitUntilFinished(); }

    int port() const { return socket_->getLocalPort(); }
    /// Waits until the connection has ended. Returns the request.
    std::string request() {
        waitUntilFinished();
        return request_;
    }

protected:
    void run() override {
        const Ref<Socket> peer = socket_->accept();
        char bytes[1000];
        while (!request_.ends_with("\r\n\r\n")) {
            const int n = peer->recv(bytes, sizeof bytes);
            if (n == 0) return;
            request_.append(bytes, static_cast<std::size_t>(n));
        }
        peer->send(response_.data(), static_cast<unsigned>(response_.size()));
        if (end_ == KeepsConnection) peer->recv(bytes, 1);  // Waits until the client hangs up.
    }

private:
    std::string response_;
    End end_;
    std::string request_;
    Ref<ServerSocket> socket_;
};

std::string readAll(const Ref<IInputStream>& in) {
    std::string all;
    char bytes[100];
    while (const int n = in->read(bytes, sizeof bytes)) {
        all.append(bytes, static_cast<std::size_t>(n));
    }
    return all;
}

TEST(HttpURLConnection, givesTheBodyOfTheResponse) {
    const std::string large(70000, 'x');
    const struct {
        std::string response;
        std::string body;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\n\r\nabc", "abc"},
        {"HTTP/1.0 404 Not Found\r\n\r\n" + large, large},
        {"<?xml version='1.0'?>", "<?xml version='1.0'?>"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc and more", "abc"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3 or so\r\n\r\nab", "ab"},
        {"HTTP/1.1 200 OK\r\nCut", ""},
    };
    for (const auto& c : cases) {
        Server server(c.response);
        const std::string host = "127.0.0.1:" + std::to_string(server.port());
        const Ref<URL> url(new URL(("http://" + host + "/dir/g.gram?a#b").c_str()));
        const Ref<URLConnection> connection = url->openConnection();
        EXPECT_EQ(readAll(connection->getInputStream()), c.body);
        EXPECT_TRUE(connection->getContentType().isNull());
        EXPECT_EQ(server.request(),
                  "GET /dir/g.gram?a HTTP/1.0\r\nHost: " + host +
                      "\r\nAccept: text/html, image/gif, image/jpeg, *; q=.2, */*; q=.2\r\n\r\n");
    }
    Server server("short");
    const std::string text = "http://127.0.0.1:" + std::to_string(server.port()) + "/";
    EXPECT_THROW(Ref<URL>(new URL(text.c_str()))->openStream(), EOFException);
}

TEST(HttpURLConnection, waitsForNoMoreThanTheServerAnnounced) {
    Server server("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc", Server::KeepsConnection);
    const std::string text = "http://127.0.0.1:" + std::to_string(server.port()) + "/";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(readAll(Ref<URL>(new URL(text.c_str()))->openStream()), "abc");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(DownloadTime, givesSlowLinesTheirTimeButNoHostileServer) {
    const struct {
        const char* what;
        int bytes;  ///< What comes at once.
        int everySeconds;
        int inAll;
        int receivedAtLeast;
        int minutesAtMost;
    } cases[] = {
        {"slow line", 600, 1, 500000, 500000, 14},
        {"server that thinks", 100000, 59, 100000, 100000, 2},
        {"dripping", 1, 50, 500000, 1, 2},
        {"steady dripping", 300, 1, 64 << 20, 300000, 20},
        {"silent", 1, 61, 100, 0, 1},
    };
    for (const auto& c : cases) {
        const DownloadTime::TimePoint start{};
        DownloadTime time(start);
        int received = 0;
        auto now = start + std::chrono::seconds(c.everySeconds);
        for (; received < c.inAll && now < time.getEnd();
             now += std::chrono::seconds(c.everySeconds)) {
            received += c.bytes;
            time.add(c.bytes, now);
        }
        EXPECT_GE(received, c.receivedAtLeast) << c.what;
        EXPECT_LE(std::min(now, time.getEnd()) - start, std::chrono::minutes(c.minutesAtMost))
            << c.what;
    }
}

TEST(HttpURLConnection, refusesABodyThatIsCutOff) {
    Server server("HTTP/1.1 200 OK\r\ncontent-length: 4\r\n\r\nabc");
    const std::string text = "http://127.0.0.1:" + std::to_string(server.port()) + "/";
    const Ref<IInputStream> body = Ref<URL>(new URL(text.c_str()))->openStream();
    EXPECT_THROW(readAll(body), EOFException);
}

TEST(HttpURLConnection, refusesTextThatWouldAddToTheRequest) {
    for (const char* text : {"http://127.0.0.1/a\r\nX: y", "http://a\x7F/", "http://a\n/b"}) {
        const Ref<URL> url(new URL(text));
        try {
            url->openStream();
            ADD_FAILURE() << text;
        } catch (const Exception& e) {
            EXPECT_EQ(std::string(e.message()).substr(0, 15), "Malformed URL: ");
        }
    }
    const Ref<HttpURLConnection> connection(
        new HttpURLConnection(Ref<URL>(new URL("http://h:80/a")).get()));
    EXPECT_EQ(connection->createRequest()->findValue("Host"), "h");
}

TEST(MessageHeader, countsTheLastFieldOfAName) {
    MessageHeader header;
    header.add("A", "1");
    header.add("A", "2");
    EXPECT_EQ(header.findValue("A"), "2");
    header.set("A", "3");
    header.setIfNotSet("A", "4");
    header.set(2, "B", "5");
    header.set(-1, "C", "6");
    EXPECT_EQ(header.getCount(), 3);
    EXPECT_EQ(header.getValue(0), "1");
    EXPECT_EQ(header.getValue(1), "3");
    EXPECT_EQ(header.getKey(2), "B");
    EXPECT_TRUE(header.getKey(-1).isNull());
    EXPECT_TRUE(header.getKey(3).isNull());
    EXPECT_TRUE(header.findValue("a").isNull());
}

TEST(MessageHeader, endsANameAtAColonOrABlank) {
    const std::string head =
        "Status\r\nX-Name : value\r\nKey:a:b\r\nalone\r\nL: caf\xE9\r\n\r\nbody";
    const Ref<MemoryInputStream> in =
        MemoryInputStream::construct(head.data(), head.data() + head.size());
    MessageHeader header;
    header.parseHeader(in.get());
    EXPECT_EQ(header.getStatus(), "Status");
    EXPECT_EQ(header.findValue("X-Name"), ": value");
    EXPECT_EQ(header.findValue("Key"), "a:b");
    EXPECT_EQ(header.findValue("alone"), "");
    EXPECT_EQ(header.findValue("L"), "caf\u00E9");
    EXPECT_EQ(in->available(), 4);
}

TEST(MessageHeader, refusesAHeadThatNeverEnds) {
    std::string head;
    while (head.size() < 100000) head += "a\r\n";
    for (const std::string& bytes : {head, std::string(100000, 'a')}) {
        const Ref<MemoryInputStream> in =
            MemoryInputStream::construct(bytes.data(), bytes.data() + bytes.size());
        EXPECT_THROW(Ref(new MessageHeader)->parseHeader(in.get()), IOException);
    }
}

}  // namespace
}  // namespace QEL
