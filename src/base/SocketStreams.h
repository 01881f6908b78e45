#pragma once

#include <string>

#include "base/IInputStream.h"
#include "base/IOutputStream.h"
#include "base/Ref.h"
#include "base/os/linux/Socket.h"

namespace QEL {

/// Reads all that a peer sends until it closes the connection. The first read waits for all of it.
class SocketInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/SocketInputStream", IInputStream)

public:
    /// The most bytes that are kept of a peer: more than any grammar has, but not so many that they
    /// fill the memory.
    static constexpr std::size_t kMaxBytes = 64 << 20;

    explicit SocketInputStream(Socket* socket) : socket_(socket) {}
    static Ref<SocketInputStream> construct(Socket* socket) {
        return new SocketInputStream(socket);
    }

    using IInputStream::read;
    int read(char* buffer, int n) override;
    /// Always throws.
    int skip(int n) override;
    int available() const override;
    /// False once the peer has closed the connection, whatever is left to read.
    bool isActive() const override { return active_; }
    /// The socket stays open.
    void close() override {}

private:
    int left() const { return static_cast<int>(received_.size() - position_); }

    Ref<Socket> socket_;
    // Changed by `available`, which has to receive data to tell how much there is.
    mutable bool active_ = true;
    mutable std::string received_;
    std::size_t position_ = 0;
};

class SocketOutputStream : public IOutputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/SocketOutputStream", IOutputStream)

public:
    explicit SocketOutputStream(Socket* socket) : socket_(socket) {}
    static Ref<SocketOutputStream> construct(Socket* socket) {
        return new SocketOutputStream(socket);
    }

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override { socket_->send(bytes, n); }
    void flush() override {}
    /// The socket stays open.
    void close() override {}

private:
    Ref<Socket> socket_;
};

}  // namespace QEL
