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

    void setTimeout(unsigned int ms) override { timeoutMs_ = ms; }
    void setTimeoutEnabled(bool enabled) override { timeoutEnabled_ = enabled; }
    int connect(const char* dsrServerName, const char* httpServerName, const char* proxyServerName,
                const char* data, int length) override;
    void disconnect() override;
    bool sendData(const char* data, int length, bool blocking) override;
    const char* getProxyServerName() const override { return nullptr; }
    unsigned short getProxyServerPort() const override { return 0; }
    const char* getHttpServerName() const override { return nullptr; }
    unsigned short getHttpServerPort() const override { return 0; }

private:
    void work() override;
    bool open();
    void close();
    char skipHttpHeaders();
    void receiveMessages();
    char nextByte();
    bool fill();
    bool isFlooded();
    void lose();
    void loseByTimeout();
    void joinLogged(const char* operation);

    Ref<Socket> socket_;

    // Of the receiving thread.
    char received_[4096];
    int receivedCount_ = 0;
    int readCount_ = 0;
    std::chrono::steady_clock::time_point floodStart_;  ///< The epoch while nothing is overdue.
};

}  // namespace ORV
