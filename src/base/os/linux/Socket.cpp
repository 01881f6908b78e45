#include "base/os/linux/Socket.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <utility>

#include "base/Exception.h"
#include "base/SocketStreams.h"
#include "base/os/linux/HostLookup.h"

namespace QEL {

namespace {

using Clock = std::chrono::steady_clock;

/// How many milliseconds are left, rounded up; at least 0.
int msUntil(Clock::time_point end) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    return static_cast<int>(std::clamp<long long>(left, 0, INT_MAX));
}

/// Calls the system again as long as a signal interrupts it.
template <class Call>
auto uninterrupted(Call call) {
    while (true) {
        const auto result = call();
        if (result != -1 || errno != EINTR) return result;
    }
}

int openSocket() {
    const int descriptor = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (descriptor == -1) QEL_THROW(Exception, "Socket: Can't create socket");
    return descriptor;
}

/// Fills in an address. False when the port is out of range.
bool makeAddress(sockaddr_in& to, const InetAddress& address, int port) {
    to = {};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = address.getAddress();
    to.sin_port = htons(static_cast<std::uint16_t>(port));
    return port >= 0 && port <= 0xFFFF;
}

/// Waits for an event on a descriptor. With a negative time there is no limit.
bool waitFor(int descriptor, short events, int maxMs) {
    const auto end = Clock::now() + std::chrono::milliseconds(maxMs);
    pollfd waiting{descriptor, events, 0};
    return uninterrupted([&] { return ::poll(&waiting, 1, maxMs < 0 ? -1 : msUntil(end)); }) == 1;
}

/// Waits until a connection is made. When a signal interrupts `connect`, that goes on by itself and
/// must not be called again.
bool finishConnect(int descriptor, int maxMs) {
    if (!waitFor(descriptor, POLLOUT, maxMs)) return false;
    int error = 0;
    socklen_t size = sizeof error;
    return ::getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

}  // namespace

InetAddress InetAddress::getByName(const String& host) { return getByName(host, -1); }

InetAddress InetAddress::getByName(const String& host, int maxMs) {
    const auto address = HostLookup::find(
        host.utf8(), [maxMs](int descriptor) { return waitFor(descriptor, POLLIN, maxMs); });
    if (!address) QEL_THROW(Exception, "Socket: Host not found");
    return InetAddress(*address);
}

String InetAddress::getAsDotSeparatedNumbers() const {
    const std::uint32_t address = ntohl(address_);
    String text = String::valueOf(address >> 24);
    for (int shift = 16; shift >= 0; shift -= 8) {
        text = text + "." + String::valueOf(address >> shift & 0xFF);
    }
    return text;
}

void Socket::Descriptor::close() {
    if (number != -1) ::close(std::exchange(number, -1));
}

Socket::Socket(TypeSocket) : descriptor_(openSocket()) {}

Socket::Socket(const InetAddress& address, int port) : Socket(Kind0) { connect(address, port); }

Socket::Socket(int descriptor, const InetAddress& peer, int port)
    : descriptor_(descriptor), address_(peer), port_(port) {}

Ref<Socket> Socket::construct(const InetAddress& address, int port) {
    return new Socket(address, port);
}

void Socket::connect(const InetAddress& address, int port) {
    sockaddr_in to;
    const int descriptor = descriptor_.number;
    limitWait();
    if (!makeAddress(to, address, port) ||
        (::connect(descriptor, reinterpret_cast<sockaddr*>(&to), sizeof to) != 0 &&
         (errno != EINTR || !finishConnect(descriptor, msUntil(deadline_))))) {
        QEL_THROW(Exception, "Socket: Connect failed");
    }
    recordLocalEnd();
}

void Socket::bind(const InetAddress& address, int port) {
    sockaddr_in to;
    if (!makeAddress(to, address, port) ||
        ::bind(descriptor_.number, reinterpret_cast<sockaddr*>(&to), sizeof to) != 0) {
        QEL_THROW(Exception, "Socket: Bind failed");
    }
    recordLocalEnd();
}

void Socket::recordLocalEnd() {
    sockaddr_in local{};
    socklen_t size = sizeof local;
    if (::getsockname(descriptor_.number, reinterpret_cast<sockaddr*>(&local), &size) != 0) return;
    address_ = InetAddress(local.sin_addr.s_addr);
    port_ = ntohs(local.sin_port);
}

void Socket::listen(int backlog) {
    if (::listen(descriptor_.number, backlog) != 0) QEL_THROW(Exception, "Socket: Listen failed");
}

Ref<Socket> Socket::accept() {
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    const int descriptor = uninterrupted([&] {
        return ::accept4(descriptor_.number, reinterpret_cast<sockaddr*>(&peer), &size,
                         SOCK_CLOEXEC);
    });
    if (descriptor == -1) QEL_THROW(Exception, "Socket: Accept failed");
    return new Socket(descriptor, InetAddress(peer.sin_addr.s_addr), ntohs(peer.sin_port));
}

void Socket::limitWait() const {
    if (deadline_ == TimePoint::max()) return;
    const int ms = msUntil(deadline_);
    if (ms == 0) QEL_THROW(Exception, "Socket: Peer is too slow");
    const timeval limit{ms / 1000, ms % 1000 * 1000};
    for (const int option : {SO_SNDTIMEO, SO_RCVTIMEO}) {
        ::setsockopt(descriptor_.number, SOL_SOCKET, option, &limit, sizeof limit);
    }
}

void Socket::send(const void* data, unsigned int n) {
    if (n == 0) return;
    if (isClosed()) QEL_THROW(Exception, "Socket: Bad socket descriptor");
    const char* bytes = static_cast<const char*>(data);
    while (n > 0) {
        const ssize_t count = uninterrupted([&] {
            // Set anew each time. Else the signals of a host's timer would let the wait begin again
            // and again.
            limitWait();
            return ::send(descriptor_.number, bytes, n, MSG_NOSIGNAL);
        });
        if (count < 0) QEL_THROW(Exception, "Socket: Send failed");
        bytes += count;
        n -= static_cast<unsigned int>(count);
    }
}

int Socket::recv(void* buffer, unsigned int n) {
    if (n == 0) return 0;
    const ssize_t count = uninterrupted([&] {
        limitWait();
        return ::recv(descriptor_.number, buffer, n, 0);
    });
    if (count == -1 && errno == EAGAIN && deadline_ != TimePoint::max()) {
        QEL_THROW(Exception, "Socket: Peer is too slow");
    }
    if (count == -1 && errno != EAGAIN) QEL_THROW(Exception, "Socket: Recv failed");
    if (count == 0) close();
    return count > 0 ? static_cast<int>(count) : 0;
}

Ref<IInputStream> Socket::getInputStream() { return SocketInputStream::construct(this); }

Ref<IOutputStream> Socket::getOutputStream() { return SocketOutputStream::construct(this); }

ServerSocket::ServerSocket(const InetAddress& address, int port, Socket::TypeSocket kind)
    : socket_(new Socket(kind)) {
    socket_->bind(address, port);
    socket_->listen(2);
}

Ref<ServerSocket> ServerSocket::construct(int port, Socket::TypeSocket kind) {
    return new ServerSocket(InetAddress::getByName("localhost"), port, kind);
}

}  // namespace QEL
