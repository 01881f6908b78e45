#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

namespace ORV {

/// A server on this machine. It accepts one connection after the other and calls the test's
/// function for each.
class ScriptedServer {
public:
    class Connection {
    public:
        Connection(int descriptor, std::string& received)
            : descriptor_(descriptor), received_(received) {}

        /// Returns false when the client has hung up.
        bool send(const std::string& bytes, std::size_t pieceBytes = std::string::npos) {
            for (std::size_t i = 0; i < bytes.size(); i += std::min(pieceBytes, bytes.size())) {
                const std::string piece = bytes.substr(i, pieceBytes);
                if (::send(descriptor_, piece.data(), piece.size(), MSG_NOSIGNAL) < 0) return false;
            }
            return true;
        }
        /// Receives `count` bytes. Returns fewer if the connection ends, or after ten seconds
        /// without data.
        std::string receive(std::size_t count) {
            std::string bytes;
            while (bytes.size() < count) {
                pollfd waited{descriptor_, POLLIN, 0};
                char buffer[4096];
                if (::poll(&waited, 1, 10000) <= 0) break;
                const auto n =
                    ::recv(descriptor_, buffer, std::min(count - bytes.size(), sizeof buffer), 0);
                if (n <= 0) break;
                bytes.append(buffer, static_cast<std::size_t>(n));
            }
            received_ += bytes;
            return bytes;
        }
        /// Receives a frame. It consists of a tag and, unless the tag is 12 or 15, a little-endian
        /// length and the payload.
        std::string receiveFrame() {
            std::string frame = receive(1);
            if (frame.empty() || frame[0] == 12 || frame[0] == 15) return frame;
            frame += receive(4);
            if (frame.size() < 5) return frame;
            const auto byte = [&frame](int i) {
                return std::size_t{static_cast<unsigned char>(frame[static_cast<std::size_t>(i)])};
            };
            return frame += receive(byte(1) | byte(2) << 8 | byte(3) << 16 | byte(4) << 24);
        }
        /// Receives an HTTP request. Returns its header and body.
        std::pair<std::string, std::string> receiveRequest() {
            std::string header;
            while (!header.ends_with("\r\n\r\n")) {
                const std::string byte = receive(1);
                if (byte.empty()) return {};
                header += byte;
            }
            const std::size_t length = header.find("Content-Length: ");
            return {header, receive(std::stoul(header.substr(length + 16)))};
        }

    private:
        int descriptor_;
        std::string& received_;
    };

    using Script = std::function<void(Connection&)>;

    explicit ScriptedServer(Script script) : script_(std::move(script)) {
        descriptor_ = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const a = reinterpret_cast<sockaddr*>(&address);
        if (::bind(descriptor_, a, size) != 0 || ::listen(descriptor_, 5) != 0 ||
            ::getsockname(descriptor_, a, &size) != 0) {
            throw std::runtime_error("ScriptedServer: no port");
        }
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this] { serve(); });
    }
    ~ScriptedServer() { stop(); }

    unsigned short port() const { return static_cast<unsigned short>(port_); }
    /// The address in the form "127.0.0.1:port".
    std::string name() const { return "127.0.0.1:" + std::to_string(port_); }
    int connectionCount() const { return connectionCount_; }
    /// Closes the connection that is open at present.
    void hangUp() {
        const std::lock_guard lock(mutex_);
        if (current_ >= 0) ::shutdown(current_, SHUT_RDWR);
    }
    /// Ends the server. Returns all that was received.
    const std::string& stop() {
        ::shutdown(descriptor_, SHUT_RDWR);
        if (thread_.joinable()) {
            thread_.join();
            ::close(descriptor_);
        }
        return received_;
    }

private:
    void serve() {
        const auto setCurrent = [this](int d) {
            const std::lock_guard lock(mutex_);
            return std::exchange(current_, d);
        };
        for (int d; (d = ::accept(descriptor_, nullptr, nullptr)) >= 0; ::close(setCurrent(-1))) {
            setCurrent(d);
            ++connectionCount_;
            Connection connection(d, received_);
            script_(connection);
        }
    }

    Script script_;
    int descriptor_ = -1;
    int port_ = 0;
    std::atomic<int> connectionCount_{0};
    std::string received_;
    std::mutex mutex_;
    int current_ = -1;
    std::thread thread_;
};

/// Makes a frame as the client sends it.
inline std::string frame(int tag, const std::string& payload) {
    const auto n = static_cast<unsigned>(payload.size());
    std::string bytes(1, static_cast<char>(tag));
    for (int i = 0; i < 4; ++i) bytes += static_cast<char>(n >> 8 * i);
    return bytes + payload;
}

/// Makes a message as the server sends it.
inline std::string message(char type, const std::string& body) {
    return std::string(1, type) + " " + body + '\0';
}

}  // namespace ORV
