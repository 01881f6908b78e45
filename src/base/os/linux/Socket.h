#pragma once

#include <chrono>
#include <cstdint>

#include "base/IInputStream.h"
#include "base/IOutputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// An IPv4 address.
class InetAddress {
public:
    InetAddress() = default;
    /// In network byte order.
    explicit InetAddress(std::uint32_t address) : address_(address) {}
    static InetAddress getByName(const String& host);
    /// Waits at most this time for an answer.
    static InetAddress getByName(const String& host, int maxMs);

    String getAsDotSeparatedNumbers() const;
    std::uint32_t getAddress() const { return address_; }

private:
    std::uint32_t address_ = 0;
};

/// A blocking TCP socket, at first without time limits. Every failure throws a plain `Exception`.
class Socket : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Socket", RefObject)

public:
    /// Both kinds work alike.
    enum TypeSocket { Kind0 = 0, Kind1 = 1 };

    explicit Socket(TypeSocket kind);
    Socket(const InetAddress& address, int port);
    static Ref<Socket> construct(const InetAddress& address, int port);

    void connect(const InetAddress& address, int port);
    void bind(const InetAddress& address, int port);
    void listen() { listen(128); }
    void listen(int backlog);
    virtual Ref<Socket> accept();

    /// How long all connecting, sending and receiving may take from here on, before it fails.
    void setTimeLimit(int ms) { setTimeLimit(ms, ms); }
    /// A peer that goes on has the whole time; a silent one fails sooner.
    void setTimeLimit(int ms, int silenceMs);
    /// Sends all bytes.
    void send(const void* data, unsigned int n);
    /// Waits for some bytes. 0 when the peer has closed the connection, which closes this end too.
    int recv(void* buffer, unsigned int n);
    void close() { descriptor_.close(); }
    bool isClosed() const { return descriptor_.number == -1; }

    /// The local end, or the peer's for an accepted socket.
    const InetAddress& getInetAddress() const { return address_; }
    int getLocalPort() const { return port_; }
    int getPort() const { return port_; }

    // A new stream at every call. It keeps the socket.
    Ref<IInputStream> getInputStream();
    Ref<IOutputStream> getOutputStream();

private:
    struct Descriptor {
        explicit Descriptor(int number) : number(number) {}
        Descriptor(const Descriptor&) = delete;
        Descriptor& operator=(const Descriptor&) = delete;
        ~Descriptor() { close(); }
        void close();

        int number;
    };

    Socket(int descriptor, const InetAddress& peer, int port);
    void recordLocalEnd();
    using TimePoint = std::chrono::steady_clock::time_point;
    /// Until when the peer may be silent from here on. The last of all times without a limit.
    TimePoint findDeadline() const;
    /// Has the next call of the system end in time.
    static void limitWait(int descriptor, TimePoint deadline);

    Descriptor descriptor_;
    InetAddress address_;
    int port_ = 0;
    TimePoint deadline_ = TimePoint::max();
    std::chrono::milliseconds maxSilence_{0};
};

/// Waits for connections to this machine.
class ServerSocket : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ServerSocket", RefObject)

public:
    ServerSocket(const InetAddress& address, int port, Socket::TypeSocket kind);
    /// Listens on the loop-back address only.
    static Ref<ServerSocket> construct(int port, Socket::TypeSocket kind = Socket::Kind0);

    Ref<Socket> accept() { return socket_->accept(); }
    int getLocalPort() const { return socket_->getLocalPort(); }

private:
    Ref<Socket> socket_;
};

}  // namespace QEL
