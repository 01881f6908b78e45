#pragma once

#include <string>

#include "client/link/ConnectorThread.h"
#include "client/link/HttpClient.h"

namespace ORV {

/// Talks to the recognition server through an HTTP relay. Frames travel as the bodies of requests:
/// all that were queued during one request go with the next.
class ConnectorTcpHttp2 : public ConnectorThread {
public:
    ConnectorTcpHttp2(bool flag, Logger* logger);
    ~ConnectorTcpHttp2() override;

    void setTimeout(unsigned int ms) override;
    void setTimeoutEnabled(bool enabled) override;
    int connect(const char* dsrServerName, const char* httpServerName, const char* proxyServerName,
                const char* data, int length) override;
    void disconnect() override;
    bool sendData(const char* data, int length, bool blocking) override;
    const char* getProxyServerName() const override { return route_.proxyHost.c_str(); }
    unsigned short getProxyServerPort() const override { return route_.proxyPort; }
    const char* getHttpServerName() const override { return route_.relayHost.c_str(); }
    unsigned short getHttpServerPort() const override { return route_.relayPort; }

private:
    void work() override;
    bool openSession();
    void exchange();
    bool post(const std::string& body, bool close);
    void processResponseBody(bool loginCheck);
    void lose(const char* reason);
    std::string takeFrames();
    void clearFrames();
    void stopThread();
    void waitForAttempt();

    Ref<HttpClient> http_;
    Ref<Event> send_ = new Event;  ///< Frames are waiting, or the thread is to stop.
    std::string dsrAddress_;
    HttpClient::Route route_;
    std::string sessionId_;

    Mutex queueMutex_;
    std::string frames_;  ///< Those that wait, one behind the other.

    std::atomic<bool> stopRequested_{false};
    /// After a loss only frames that start something new are taken.
    std::atomic<bool> sendingCancelled_{false};
};

}  // namespace ORV
