#pragma once

#include <string>

#include "client/Connector.h"
#include "client/Event.h"
#include "client/Socket.h"
#include "client/Thread.h"

namespace ORV {

/// Talks to the recognition server over one TCP connection. The server's messages are a type, a
/// separator and a text that ends in NUL.
class ConnectorTcp : public Connector, public Thread {
public:
    ConnectorTcp(bool, Logger* logger);
    ~ConnectorTcp() override;

    ConnectorListener* setConnectorListener(ConnectorListener* listener) override;
    void setTimeout(unsigned int ms) override { timeoutMs_ = ms; }
    void setTimeoutEnabled(bool enabled) override { timeoutEnabled_ = enabled; }
    int connect(const char* dsrServerName, const char* httpServerName, const char* proxyServerName,
                const char* data, int length) override;
    void disconnect() override;
    bool sendData(const char* data, int length, bool blocking) override;
    bool isConnecting() const override { return connecting_; }
    bool isConnected() const override { return connected_; }
    bool isErrorOccurred() const override { return errorOccurred_; }
    const char* getServerName() const override { return server_.host.c_str(); }
    unsigned short getServerPort() const override { return server_.port; }
    const char* getProxyServerName() const override { return nullptr; }
    unsigned short getProxyServerPort() const override { return 0; }
    const char* getHttpServerName() const override { return nullptr; }
    unsigned short getHttpServerPort() const override { return 0; }

private:
    void run() override;
    bool open();
    void close();
    char skipHttpHeaders();
    void receiveMessages();
    char nextByte();
    bool fill();
    void lose();
    void loseByTimeout();
    void report(char type, const char* body);
    void joinLogged(const char* operation);

    Ref<Event> reply_ = new Event;  ///< An answer is there, or none will come.
    Ref<Event> progress_ =
        new Event;  ///< For `connect`: the thread got somewhere, or is cancelled.
    Ref<Socket> socket_;
    ServerAddress server_{"", 0};
    std::atomic<bool> connecting_{false};
    std::atomic<bool> connected_{false};
    std::atomic<bool> cancelled_{false};
    std::atomic<bool> errorOccurred_{false};
    std::atomic<bool> finished_{false};  ///< The thread has nothing more to do.
    std::atomic<bool> answered_{false};
    std::atomic<int> result_{0};
    std::atomic<bool> reportsLoss_{false};
    std::atomic<ConnectorListener*> listener_{nullptr};
    bool started_ = false;

    // Of the receiving thread.
    char received_[4096];
    int receivedCount_ = 0;
    int readCount_ = 0;
};

}  // namespace ORV
