#pragma once

#include <chrono>

#include "client/link/ConnectorThread.h"
#include "client/runtime/Socket.h"

namespace ORV {

/// Talks to the recognition server over one TCP connection. The server's messages are a type, a
/// separator and a text that ends in NUL.
class ConnectorTcp : public ConnectorThread {
public:
    ConnectorTcp(bool, Logger* logger);
    ~ConnectorTcp() override;

    const char* getProxyServerName() const override { return nullptr; }
    unsigned short getProxyServerPort() const override { return 0; }
    const char* getHttpServerName() const override { return nullptr; }
    unsigned short getHttpServerPort() const override { return 0; }

private:
    void work() override;
    bool transmit(const char* data, int length) override {
        return socket_->send(data, length, timeoutMs_);
    }
    void interrupt() override { socket_->close(); }
    bool open();
    char skipHttpHeaders();
    void receiveMessages();
    char nextByte();
    bool fill();
    bool isFlooded();

    Ref<Socket> socket_;

    // Used by the receiving thread only.
    char received_[4096];
    int receivedCount_ = 0;
    int readCount_ = 0;
    /// Since when an answer is overdue while data keeps coming. The epoch while none is.
    std::chrono::steady_clock::time_point floodStart_;
};

}  // namespace ORV
