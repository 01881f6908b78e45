#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "client/runtime/RefObject.h"

namespace ORV {

class Logger;

/// A TCP connection whose waits end when another thread closes it. The descriptor itself lives as
/// long as the object, so that nobody reads or writes a file that got the same number.
class Socket : public RefObject {
public:
    explicit Socket(Logger* logger);
    ~Socket() override;

    /// Looks up a host's first IPv4 address, in network byte order; 0 when there is none. A null
    /// name is the local host. With a negative time there is no limit.
    std::uint32_t getAddressByHostName(const char* name, int timeoutMs) const;

    /// Connects. Tries again for `timeoutMs`, or 10 seconds when it is 0, unless the network says
    /// that it is no use.
    bool connect(std::uint32_t address, std::uint16_t port, unsigned timeoutMs);
    /// Sends everything, or fails. Waits at most this time for the peer to take it; 0 = no limit.
    bool send(const char* data, int length, unsigned timeoutMs);
    /// Takes what has arrived, up to a length. Returns 0 when nothing comes within the time and -1
    /// when the connection is lost. A negative time is no limit.
    int recv(char* buffer, int length, int timeoutMs);
    struct Endpoint {
        std::uint32_t address = 0;  ///< In network byte order.
        std::uint16_t port = 0;
    };
    // The peer's address, which a successful `connect` has set.
    const Endpoint& getRemote() const { return remote_; }
    const Endpoint& getLocal() const { return local_; }

    /// Closes the connection, on any thread. Whoever uses the socket fails at once, now and later.
    void close();

private:
    enum class Wait { Ready, TimedOut, Closed, Failed };

    bool open();
    int connectOnce(std::uint32_t address, std::uint16_t port, int timeoutMs);
    Wait wait(int descriptor, short events, int timeoutMs) const;

    Logger* logger_;
    std::mutex mutex_;  ///< Guards changes of the descriptor, which only `connect` makes.
    int descriptor_ = -1;
    int wakeUp_;  ///< A descriptor that can be read from once the socket is closed.
    std::atomic<bool> closed_{false};
    Endpoint remote_, local_;
};

}  // namespace ORV
