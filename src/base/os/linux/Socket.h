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
    /// Looks up a host. Waits for at most so many milliseconds.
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
    /// The two kinds do the same.
    enum TypeSocket { Kind0 = 0, Kind1 = 1 };

    explicit Socket(TypeSocket kind);
    Socket(const InetAddress& address, int port);
    static Ref<Socket> construct(const InetAddress& address, int port);

    void connect(const InetAddress& address, int port);
    void bind(const InetAddress& address, int port);
    void listen() { listen(128); }
    void listen(int backlog);
    virtual Ref<Socket> accept();

    using TimePoint = std::chrono::steady_clock::time_point;
    /// Sets until when connecting, sending and receiving may wait. After that they fail.
    void setDeadline(TimePoint deadline) { deadline_ = deadline; }
    /// Sends all bytes.
    void send(const void* data, unsigned int n);
    /// Receives what comes, but at least one byte. 0 when the peer has closed the connection; then
    /// this end is closed, too.
    int recv(void* buffer, unsigned int n);
    void close() { descriptor_.close(); }
    bool isClosed() const { return descriptor_.number == -1; }

    /// The local address. For an accepted socket, that of the peer.
    const InetAddress& getInetAddress() const { return address_; }
    int getLocalPort() const { return port_; }
    int getPort() const { return port_; }

    // Makes a new stream at each call. The stream keeps the socket alive.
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
    /// Limits how long the next call of the system may wait.
    void limitWait() const;

    Descriptor descriptor_;
    InetAddress address_;
    int port_ = 0;
    TimePoint deadline_ = TimePoint::max();  ///< This value stands for no limit.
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
