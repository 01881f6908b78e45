#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/time.h>

#include <chrono>
#include <csignal>
#include <string>
#include <thread>

#include "base/Exception.h"
#include "base/MessageOf.h"
#include "base/SlowNameServer.h"
#include "base/os/linux/HostLookup.h"
#include "base/os/linux/Socket.h"

namespace QEL {
namespace {

struct Connection {
    Ref<ServerSocket> server = ServerSocket::construct(0);
    Ref<Socket> client =
        Socket::construct(InetAddress::getByName("127.0.0.1"), server->getLocalPort());
    Ref<Socket> peer = server->accept();
};

TEST(Socket, streamsGiveWhatThePeerSentBeforeItClosed) {
    Connection c;
    EXPECT_EQ(c.peer->getPort(), c.client->getLocalPort());
    EXPECT_EQ(c.peer->getInetAddress().getAsDotSeparatedNumbers(), "127.0.0.1");

    std::string sent;
    for (int i = 0; i < 3000; ++i) sent += static_cast<char>(i);
    c.peer->getOutputStream()->write(sent.data(), 3000);
    c.peer->close();
    c.peer->close();

    const Ref<IInputStream> in = c.client->getInputStream();
    std::string received(4000, 0);
    EXPECT_EQ(in->read(received.data(), 10), 10);
    EXPECT_FALSE(in->isActive());
    EXPECT_EQ(in->available(), 2990);
    EXPECT_EQ(in->read(received.data() + 10, 3990), 2990);
    EXPECT_EQ(in->read(received.data(), 1), 0);
    received.resize(3000);
    EXPECT_EQ(received, sent);
    EXPECT_EQ(messageOf([&] { in->skip(1); }), "SocketStream::skip");
}

TEST(Socket, survivesAPeerThatHasGone) {
    Connection c;
    c.peer->close();
    char byte = 0;
    EXPECT_EQ(c.client->recv(&byte, 1), 0);
    c.client->send(&byte, 0);
    EXPECT_EQ(messageOf([&] { c.client->send(&byte, 1); }), "Socket: Bad socket descriptor");

    Connection other;
    other.peer->close();
    const std::string much(1 << 20, 'x');
    // Sending may succeed at first, until the other end's answer arrives that it is closed.
    EXPECT_EQ(messageOf([&] {
                  while (true) other.client->send(much.data(), 1 << 20);
              }),
              "Socket: Send failed");
}

Socket::TimePoint afterMs(int ms) {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
}

TEST(Socket, hearsNoPeerForEver) {
    Connection c;
    char byte = 0;
    c.client->setDeadline(afterMs(10));
    EXPECT_EQ(messageOf([&] { c.client->recv(&byte, 1); }), "Socket: Peer is too slow");

    Connection trickle;
    std::thread dripping([&] {
        messageOf([&] {
            while (true) {
                trickle.peer->send("x", 1);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
    });
    trickle.client->setDeadline(afterMs(50));
    EXPECT_EQ(messageOf([&] { trickle.client->getInputStream()->read(&byte, 1); }),
              "Socket: Peer is too slow");
    trickle.client->close();
    dripping.join();

    Connection endless;
    std::thread sender([&] {
        const std::string much(1 << 20, 'x');
        messageOf([&] {
            while (true) endless.peer->send(much.data(), 1 << 20);
        });
    });
    EXPECT_EQ(messageOf([&] { endless.client->getInputStream()->read(&byte, 1); }),
              "SocketStream: too much data");
    endless.client->close();
    sender.join();
}

/// Some hosts on small devices have such a timer, whose signals interrupt waiting calls.
TEST(Socket, isNotKeptWaitingByAHostsTimer) {
    Connection c;
    struct sigaction previous, ignoring{};
    ignoring.sa_handler = [](int) {};
    ::sigaction(SIGALRM, &ignoring, &previous);
    const itimerval often{{0, 20000}, {0, 20000}};
    ::setitimer(ITIMER_REAL, &often, nullptr);
    c.client->setDeadline(afterMs(100));
    std::thread late([&] {  // Ends the test if the time limit doesn't work.
        std::this_thread::sleep_for(std::chrono::seconds(1));
        c.peer->close();
    });
    char byte = 0;
    EXPECT_EQ(messageOf([&] { c.client->recv(&byte, 1); }), "Socket: Peer is too slow");
    const itimerval never{};
    ::setitimer(ITIMER_REAL, &never, nullptr);
    ::sigaction(SIGALRM, &previous, nullptr);
    late.join();
}

TEST(HostLookup, goesOnWhereTheLastOneGaveUp) {
    const SlowNameServer server;
    const std::uint32_t local = InetAddress::getByName("127.0.0.1").getAddress();
    EXPECT_EQ(messageOf([] { InetAddress::getByName("slow.test", 1); }), "Socket: Host not found");
    EXPECT_EQ(HostLookup::find("slow.test",
                               [](int descriptor) {
                                   SlowNameServer::answer();
                                   pollfd waiting{descriptor, POLLIN, 0};
                                   return ::poll(&waiting, 1, 10000) == 1;
                               }),
              local);
    EXPECT_EQ(SlowNameServer::lookUpN, 1);
    EXPECT_EQ(InetAddress::getByName("slow.test").getAddress(), local);
    EXPECT_EQ(SlowNameServer::lookUpN, 2);
}

TEST(HostLookup, knowsAnAnswerThatCameTooLate) {
    const SlowNameServer server;
    EXPECT_EQ(messageOf([] { InetAddress::getByName("slow.test", 1); }), "Socket: Host not found");
    SlowNameServer::answer();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(InetAddress::getByName("slow.test").getAsDotSeparatedNumbers(), "127.0.0.1");
    EXPECT_EQ(SlowNameServer::lookUpN, 1);
}

TEST(HostLookup, needsNoNameServerForAddresses) {
    EXPECT_EQ(InetAddress::getByName("0.0.0.0").getAddress(), 0u);
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    const rlimit none{0, files.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    const std::string failure = messageOf([] { InetAddress::getByName("localhost"); });
    ::setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_EQ(failure, "Socket: Host not found");
}

TEST(Socket, namesWhatFailed) {
    const InetAddress local = InetAddress::getByName("localhost");
    EXPECT_EQ(messageOf([] { InetAddress::getByName("no host"); }), "Socket: Host not found");
    EXPECT_EQ(messageOf([&] { Socket::construct(local, 65536 + 80); }), "Socket: Connect failed");
    const Ref<ServerSocket> server = ServerSocket::construct(0);
    EXPECT_EQ(messageOf([&] { ServerSocket::construct(server->getLocalPort()); }),
              "Socket: Bind failed");
    const Ref<Socket> plain(new Socket(Socket::Kind1));
    EXPECT_EQ(messageOf([&] { plain->accept(); }), "Socket: Accept failed");
}

}  // namespace
}  // namespace QEL
