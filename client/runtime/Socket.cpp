#include "client/runtime/Socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>

#include "base/os/linux/HostLookup.h"
#include "client/runtime/Logger.h"

namespace ORV {

namespace {

using Clock = std::chrono::steady_clock;

/// How many milliseconds are left until `end`, rounded up; at least 0.
int msUntil(Clock::time_point end) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    return static_cast<int>(std::clamp<long long>(left, 0, INT_MAX));
}

}  // namespace

Socket::Socket(Logger* logger)
    : logger_(logger), wakeUp_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    open();
}

Socket::~Socket() {
    if (descriptor_ >= 0) ::close(descriptor_);
    if (wakeUp_ >= 0) ::close(wakeUp_);
}

/// Makes a new descriptor, since the old one is of no use after a failed attempt to connect.
bool Socket::open() {
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0) ::close(descriptor_);
    descriptor_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (descriptor_ < 0) {
        if (logger_) logger_->logging("Socket::Socket() ::socket() -> can't create socket handle");
        return false;
    }
    // Sends at once: frames are small, and answers are waited for.
    const int on = 1;
    ::setsockopt(descriptor_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // Between utterances, routers forget a quiet link, and a server may have gone without a word.
    // The host hears of that after some five minutes, not when the next command is lost.
    ::setsockopt(descriptor_, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    const int seconds = 60;
    ::setsockopt(descriptor_, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds);
    ::setsockopt(descriptor_, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds);
    const int probeN = 4;
    ::setsockopt(descriptor_, IPPROTO_TCP, TCP_KEEPCNT, &probeN, sizeof probeN);
    return true;
}

void Socket::close() {
    closed_ = true;
    const std::uint64_t one = 1;
    if (wakeUp_ >= 0) (void)!::write(wakeUp_, &one, sizeof one);
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0) ::shutdown(descriptor_, SHUT_RDWR);
}

std::uint32_t Socket::getAddressByHostName(const char* name, int timeoutMs) const {
    char localHost[256] = "";
    if (!name) {
        ::gethostname(localHost, sizeof localHost - 1);
        name = localHost;
    }
    const auto isDone = [this, timeoutMs](int descriptor) {
        return wait(descriptor, POLLIN, timeoutMs) == Wait::Ready;
    };
    return QEL::HostLookup::find(name, isDone).value_or(0);
}

Socket::Wait Socket::wait(int descriptor, short events, int timeoutMs) const {
    const auto end = Clock::now() + std::chrono::milliseconds(timeoutMs);
    for (;;) {
        if (closed_ || descriptor < 0) return Wait::Closed;
        pollfd waited[] = {{descriptor, events, 0}, {wakeUp_, POLLIN, 0}};
        const int count = ::poll(waited, 2, timeoutMs < 0 ? -1 : msUntil(end));
        if (count < 0 && errno != EINTR) return Wait::Failed;
        if (closed_) return Wait::Closed;
        if (count > 0 && waited[0].revents != 0) return Wait::Ready;
        if (timeoutMs >= 0 && Clock::now() >= end) return Wait::TimedOut;
    }
}

/// Tries once to connect. Returns 0 or an error number.
int Socket::connectOnce(std::uint32_t address, std::uint16_t port, int timeoutMs) {
    sockaddr_in peer{};
    peer.sin_family = AF_INET;
    peer.sin_port = htons(port);
    peer.sin_addr.s_addr = address;
    if (descriptor_ < 0) return EBADF;
    if (::connect(descriptor_, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) == 0) {
        return 0;
    }
    if (errno != EINPROGRESS) return errno;
    switch (wait(descriptor_, POLLOUT, timeoutMs)) {
        case Wait::Ready:
            break;
        case Wait::TimedOut:
            return ETIMEDOUT;
        case Wait::Closed:
            return EBADF;
        case Wait::Failed:
            return errno;
    }
    int error = 0;
    socklen_t size = sizeof error;
    if (::getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error, &size) < 0) return errno;
    return error;
}

bool Socket::connect(std::uint32_t address, std::uint16_t port, unsigned timeoutMs) {
    constexpr int kRetryMs = 500;
    constexpr unsigned kUsualMs = 10000;
    const auto log = [this](const char* format, auto... values) {
        if (logger_) logger_->logging(format, values...);
    };
    const auto end = Clock::now() + std::chrono::milliseconds(timeoutMs ? timeoutMs : kUsualMs);
    for (;;) {
        log("Socket::connect() -> ::connect() [START]");
        const int error = connectOnce(address, port, msUntil(end));
        if (error == 0 && !closed_) break;
        if (closed_ || error == EBADF || error == ENOTSOCK) {
            log("Socket::connect() -> ::connect() [END] -> socket was closed externally (error: "
                "%d)",
                error);
            return false;
        }
        if (error == ENETUNREACH || error == EHOSTUNREACH) {
            log("Socket::connect() -> ::connect() [END] -> network is unreachable (error: %d)",
                error);
            return false;
        }
        if (error == ETIMEDOUT) {
            log("Socket::connect() -> ::connect() [END] -> connection timeout occurred (error: %d)",
                error);
            return false;
        }
        if (Clock::now() >= end) {
            log("Socket::connect() -> ::connect() [END] -> timeout occurred (error: %d)", error);
            return false;
        }
        log("Socket::connect() -> ::connect() [END] -> socket error occurred (error: %d)", error);
        // Nothing can happen to the descriptor meanwhile; only `close` ends this wait early.
        if (wait(wakeUp_, POLLIN, std::min(kRetryMs, msUntil(end))) != Wait::TimedOut || !open()) {
            return false;
        }
    }
    log("Socket::connect() -> ::connect() [END]");
    log("Socket::connect() -> ::getsockname() [START]");
    sockaddr_in local{};
    socklen_t size = sizeof local;
    if (::getsockname(descriptor_, reinterpret_cast<sockaddr*>(&local), &size) == 0 &&
        local.sin_family == AF_INET) {
        local_ = {local.sin_addr.s_addr, ntohs(local.sin_port)};
    }
    log("Socket::connect() -> ::getsockname() [END]");
    remote_ = {address, port};
    return true;
}

bool Socket::send(const char* data, int length, unsigned timeoutMs) {
    const auto fail = [this](const char* format, int error) {
        if (logger_) logger_->logging(format, error);
        return false;
    };
    const char* const errorLine =
        timeoutMs ? "Socket::send() -> ::send() -> socket error occurred (error: %d)"
                  : "Socket::send() -> ::send() [BLOCK] -> socket error occurred (error: %d)";
    auto patience =
        std::chrono::duration_cast<Clock::duration>(std::chrono::milliseconds(timeoutMs));
    while (length > 0) {
        if (closed_) return fail(errorLine, EBADF);
        const auto sent = ::send(descriptor_, data, static_cast<std::size_t>(length), MSG_NOSIGNAL);
        if (sent > 0) {
            data += sent;
            length -= static_cast<int>(sent);
            continue;
        }
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0 && errno != EAGAIN) return fail(errorLine, errno);
        // Only the time in which the peer takes nothing counts.
        const auto start = Clock::now();
        const Wait result = wait(descriptor_, POLLOUT, timeoutMs ? msUntil(start + patience) : -1);
        patience -= Clock::now() - start;
        if (result == Wait::TimedOut) {
            return fail("Socket::send() -> ::send() -> timeout occurred (error: %d)", EAGAIN);
        }
        if (result != Wait::Ready) return fail(errorLine, EBADF);
    }
    return true;
}

int Socket::recv(char* buffer, int length, int timeoutMs) {
    if (closed_) {
        if (logger_) logger_->logging("Socket::recv() -> socket was already closed");
        return -1;
    }
    int result = 1;
    switch (wait(descriptor_, POLLIN, timeoutMs)) {
        case Wait::Ready:
            break;
        case Wait::TimedOut:
            return 0;
        case Wait::Closed:
            if (logger_) {
                logger_->logging("Socket::recv() -> ::select() -> socket was already closed");
            }
            return -1;
        case Wait::Failed:
            if (logger_) {
                logger_->logging(
                    "Socket::recv() -> ::select() -> socket error occurred (error: %d, result: %d, "
                    "handle: %08X, handle_: %08X)",
                    errno, -1, static_cast<unsigned>(descriptor_),
                    static_cast<unsigned>(descriptor_));
            }
            return -1;
    }
    for (;;) {
        const auto received = ::recv(descriptor_, buffer, static_cast<std::size_t>(length), 0);
        if (received > 0) return static_cast<int>(received);
        if (received < 0 && errno == EINTR) continue;
        if (received < 0 && errno == EAGAIN) return 0;
        const int error = received < 0 ? errno : 0;
        if (!logger_) return -1;
        if (timeoutMs < 0) {
            logger_->logging(
                "Socket::recv() -> ::recv() [BLOCK] -> can't receive data (error: %d, "
                "receivedLength: %d)",
                error, static_cast<int>(received));
        } else {
            logger_->logging(
                "Socket::recv() -> ::recv() -> can't receive data (error: %d, receivedLength: %d, "
                "result: %d, handle: %08X, handle_: %08X)",
                error, static_cast<int>(received), result, static_cast<unsigned>(descriptor_),
                static_cast<unsigned>(descriptor_));
        }
        return -1;
    }
}

}  // namespace ORV
