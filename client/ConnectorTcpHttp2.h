#pragma once

#include <string>

#include "client/Connector.h"
#include "client/Event.h"
#include "client/HttpClient.h"
#include "client/Thread.h"

namespace ORV {

/// Talks to the recognition server through an HTTP relay. Frames travel as the bodies of requests:
/// all that were queued during one request go with the next.
class ConnectorTcpHttp2 : public Connector, public Thread {
public:
    ConnectorTcpHttp2(bool flag, Logger* logger);
    ~ConnectorTcpHttp2() override;

    ConnectorListener* setConnectorListener(ConnectorListener* listener) override;
    void setTimeout(unsigned int ms) override;
    void setTimeoutEnabled(bool enabled) override;
    int connect(const char* dsrServerName, const char* httpServerName, const char* proxyServerName,
                const char* data, int length) override;
    void disconnect() override;
    bool sendData(const char* data, int length, bool blocking) override;
    bool isConnecting() const override { return connecting_; }
    bool isConnected() const override { return connected_; }
    bool isErrorOccurred() const override { return errorOccurred_; }
    const char* getServerName() const override { return server_.host.c_str(); }
    unsigned short getServerPort() const override { return server_.port; }
    const char* getProxyServerName() const override { return route_.proxyHost.c_str(); }
    unsigned short getProxyServerPort() const override { return route_.proxyPort; }
    const char* getHttpServerName() const override { return route_.relayHost.c_str(); }
    unsigned short getHttpServerPort() const override { return route_.relayPort; }

private:
    void run() override;
    bool openSession();
    void exchange();
    bool post(const std::string& body, bool close);
    void processResponseBody(bool loginCheck);
    void lose(const char* reason);
    void report(char type, const char* body);
    std::string takeFrames();
    void clearFrames();
    void stopThread();

    Ref<HttpClient> http_;
    Ref<Event> send_ = new Event;   ///< Frames are waiting, or the thread is to stop.
    Ref<Event> reply_ = new Event;  ///< An answer is there, or none will come.
    Ref<Event> progress_ =
        new Event;  ///< For `connect`: the thread got somewhere, or is cancelled.
    ServerAddress server_{"", 0};
    std::string dsrAddress_;
    HttpClient::Route route_;
    std::string sessionId_;

    Mutex queueMutex_;
    std::string frames_;  ///< Those that wait, one behind the other.

    std::atomic<bool> stopRequested_{false};
    std::atomic<bool> connecting_{false};
    std::atomic<bool> connected_{false};
    std::atomic<bool> cancelled_{false};
    std::atomic<bool> errorOccurred_{false};
    std::atomic<bool> finished_{false};  ///< The thread has nothing more to do.
    std::atomic<bool> answered_{false};
    std::atomic<int> result_{0};
    /// After a loss only frames that start something new are taken.
    std::atomic<bool> sendingCancelled_{false};
    std::atomic<bool> reportsLoss_{false};
    std::atomic<ConnectorListener*> listener_{nullptr};
    bool started_ = false;
};

}  // namespace ORV
