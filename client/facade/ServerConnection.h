#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "client/facade/HostEvents.h"
#include "client/facade/UtteranceQueue.h"
#include "client/link/Connector.h"

namespace ORV {

/// One connection to a recognition server, and what has come in on it. Lives as long as anybody
/// uses it, also when the host has connected anew. Texts are in UTF-8. For any thread; its last
/// user waits for the receiving thread, and so must hold no lock.
class ServerConnection : private ConnectorListener {
public:
    struct Reply {
        int status;  ///< 0 for success, 9 when nothing was sent.
        std::string text;
    };
    struct Result {
        bool isAccepted;
        std::string text;
        /// False for a result that came before the server had heard of the utterance. It may be a
        /// second result of the utterance before.
        bool isSure;
    };
    /// Called when the connection ends though nobody asked for that.
    using LossHandler = std::function<void(const ServerConnection&)>;

    /// The handler is called from any thread, without locks.
    ServerConnection(std::unique_ptr<Connector> connector, HostEvents& events,
                     UtteranceQueue& queue, LossHandler lossHandler);

    /// Returns a `Connector::Result`. `answer` gets the server's first answer, if it was reached.
    /// Until `accept`, the host isn't told when a connection with an answer ends: servers that
    /// refuse hang up.
    int connect(const std::string& server, const std::string& relay, const std::string& proxy,
                const std::string& frame, std::optional<std::string>& answer);
    /// Lets the host hear from now on when the connection ends, and also if that has happened
    /// already. Call it without locks.
    void accept();
    /// Ends the connection. Also ends a `connect`, even one that is still to come.
    void disconnect();
    bool isOpen() const { return !isLost_ && connector_->isConnected(); }
    /// Whether the connection has ended and the reason is known, which may take a moment longer.
    bool isLost() const { return isLost_; }
    void setTimeoutEnabled(bool isEnabled);
    /// Whether the server failed to answer in time.
    bool isTimedOut();

    /// Tells the host when sending fails.
    bool send(const std::string& frames);
    /// Sends the login first if there is one, unless the server knows the user already. Doesn't
    /// tell the host when it fails: call `reportLoss` afterwards, without locks.
    Reply execute(const std::string& command, const std::string& login);
    void reportLoss();

    /// The result of the latest utterance that was begun: the first one that is sure, or else the
    /// first.
    std::optional<Result> getResult() const;

private:
    void dataReceived(char type, const char* body) override;
    void take(char type, const std::string& text);
    void noteLoss(const std::string& reason);
    bool sendQuietly(const std::string& frames, bool isAnswerAwaited);

    HostEvents& events_;
    UtteranceQueue& queue_;
    const LossHandler lossHandler_;
    std::atomic<bool> isLost_{false};
    std::atomic<bool> isTimedOut_{false};
    std::atomic<bool> timeoutEnabled_{true};

    std::mutex commandMutex_;  ///< Held until a command is answered, and guards what follows.
    bool isLoggedIn_ = false;

    /// Guards what follows. Taken while `commandMutex_` is held, never the other way round.
    mutable std::mutex mutex_;
    std::optional<std::string> firstAnswer_;
    bool isOnTrial_ = false;  ///< Until `accept`.
    std::string untoldLoss_;  ///< Why the connection was lost, until the host hears of it.
    std::optional<Result> result_;
    Reply reply_{9, ""};

    /// Destroyed first, since its thread needs all the rest until it ends. That includes this
    /// pointer, so nobody may clear it.
    const std::unique_ptr<Connector> connector_;
};

}  // namespace ORV
