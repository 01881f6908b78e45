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
        /// False when it came before the server had heard of the utterance, as a second result of
        /// the one before would.
        bool isSure;
    };
    /// How the connection came to nothing while nobody asked for its end.
    using LossHandler = std::function<void(const ServerConnection&)>;

    /// The handler is called from any thread, without locks.
    ServerConnection(std::unique_ptr<Connector> connector, HostEvents& events,
                     UtteranceQueue& queue, LossHandler lossHandler);

    /// Returns a `Connector::Result`, and when the server was reached its first answer. The host
    /// doesn't hear how a connection with an answer ends before `accept`: servers that refuse hang
    /// up.
    int connect(const std::string& server, const std::string& relay, const std::string& proxy,
                const std::string& frame, std::optional<std::string>& answer);
    /// To be called without locks, since it tells of a loss that came before.
    void accept();
    /// Breaks a `connect` as well, also one that is still to come.
    void disconnect();
    bool isOpen() const { return !isLost_ && connector_->isConnected(); }
    /// Whether what ended the connection is known, which may take a moment longer.
    bool isLost() const { return isLost_; }
    void setTimeoutEnabled(bool isEnabled);
    /// Whether the server failed to answer in time.
    bool isTimedOut();

    /// Tells the host when it fails.
    bool send(const std::string& frames);
    /// Sends the login first if there is one, unless the server knows the user already. Doesn't
    /// tell the host when it fails: call `reportLoss` afterwards, without locks.
    Reply execute(const std::string& command, const std::string& login);
    void reportLoss();

    /// Of the latest utterance that was begun: the first one that is sure, or else the first.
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

    mutable std::mutex mutex_;  ///< Guards what follows. Taken inside the other one.
    std::optional<std::string> firstAnswer_;
    bool isOnTrial_ = false;  ///< Until `accept`.
    std::string untoldLoss_;  ///< Why it was lost, until the host hears of it.
    std::optional<Result> result_;
    Reply reply_{9, ""};

    /// Destroyed first, since its thread needs all the rest until it ends. That includes this
    /// pointer, so nobody may clear it.
    const std::unique_ptr<Connector> connector_;
};

}  // namespace ORV
