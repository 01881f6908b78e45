#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "client/link/Connector.h"
#include "client/runtime/Socket.h"

namespace ORV {

/// Posts requests to the HTTP relay, one at a time, over a connection that it keeps.
class HttpClient : public RefObject {
public:
    HttpClient(bool, Logger* logger) : logger_(logger) {}
    ~HttpClient() override { disconnect(); }

    void setTimeout(unsigned int ms) { timeoutMs_ = ms; }
    void setTimeoutEnabled(bool enabled) { timeoutEnabled_ = enabled; }

    /// Where requests go. Credentials are in Base64, or empty when there are none. Without a proxy,
    /// its host is empty.
    struct Route {
        std::string proxyHost;
        unsigned short proxyPort = 0;
        std::string proxyCredentials;
        std::string relayHost;
        unsigned short relayPort = 0;
        std::string relayCredentials;
    };

    /// Sends a request. True when the relay says that all went well. Without a session id, the
    /// request opens a session with the recognition server at `dsrAddress`. Ends early when the
    /// connector says that an answer is overdue.
    bool post(const std::string& dsrAddress, const Route& route, bool close,
              const std::string& sessionId, const std::string& body, Connector* connector);
    /// The same with the route in single values. Null texts count as empty.
    bool post(const char* dsrAddress, const char* proxyHost, unsigned short proxyPort,
              const char* proxyCredentials, const char* relayHost, unsigned short relayPort,
              const char* relayCredentials, bool close, const char* sessionId, const char* body,
              int length, Connector* connector);

    /// A header of the latest response, "StatusCode" for its status; empty when there is none.
    std::string getHeader(const char* name) const;
    const std::string& getBody() const { return body_; }
    /// The latest response's body and its size. Null when there is none, or when `length` is null.
    const char* getBody(int* length) const;
    /// Why the latest request failed: a code of `Connector::Result`, or 0.
    int getErrorReason() const { return errorReason_; }
    /// Whether the latest request failed because an answer was overdue.
    bool isTimedOut() const { return timedOut_; }

    /// Breaks a request in progress. For any thread.
    void disconnect();

private:
    bool post_(const Route& route, const std::string& request, Connector* connector);
    Ref<Socket> connect_(const Route& route);
    bool request_(Socket* socket, const std::string& request, Connector* connector);
    bool receiveHeader();
    bool receiveBody();
    bool receiveBytes(std::size_t count);
    bool receiveRest();
    bool isClosedAfterResponse() const;
    long long recvChunkedContentLength();
    bool nextByte(char& byte);
    bool fill();
    bool fail(int reason, const char* line);
    bool isTimeLeft();
    void releaseSocket();

    Logger* logger_;
    std::atomic<unsigned> timeoutMs_{0};
    std::atomic<bool> timeoutEnabled_{false};

    std::mutex socketMutex_;
    Ref<Socket> socket_;  ///< The connection, which is kept from one request to the next, or null.
    std::atomic<bool> disconnectRequested_{false};

    std::string header_;  ///< The latest response's header. Its lines end in a line feed only.
    std::string body_;
    int errorReason_ = 0;
    bool timedOut_ = false;

    // About the request in progress:
    Socket* current_ = nullptr;
    Connector* connector_ = nullptr;
    std::uint32_t start_ = 0;
    unsigned connectMs_ = 0;
    int timeLeftMs_ = 0;
    bool isAnswered_ = false;  ///< Whether the response has begun to arrive.
    char received_[4096];
    int receivedCount_ = 0;
    int readCount_ = 0;
};

}  // namespace ORV
