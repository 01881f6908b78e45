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
    const char* getProxyServerName() const override { return route_.proxyHost.c_str(); }
    unsigned short getProxyServerPort() const override { return route_.proxyPort; }
    const char* getHttpServerName() const override { return route_.relayHost.c_str(); }
    unsigned short getHttpServerPort() const override { return route_.relayPort; }

private:
    bool readRoute(const char* httpServerName, const char* proxyServerName) override;
    void work() override;
    bool transmit(const char* data, int length) override;
    void interrupt() override;
    void checkTimeout() override;
    bool openSession();
    bool exchange();
    void closeSession();
    bool post(const std::string& body);
    void processResponseBody(bool loginCheck);
    std::string takeFrames();

    Ref<HttpClient> http_;
    Ref<HttpClient> closing_;      ///< Sends the last request, which `interrupt` doesn't break.
    Ref<Event> send_ = new Event;  ///< Signals that frames wait, or that the thread is to stop.
    std::string dsrAddress_;
    HttpClient::Route route_;
    std::string sessionId_;

    Mutex queueMutex_;
    std::string frames_;  ///< The frames that wait, one behind the other.
};

}  // namespace ORV
