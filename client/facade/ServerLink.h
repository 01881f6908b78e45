#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "client/facade/ApiMutex.h"
#include "client/facade/HostEvents.h"
#include "client/facade/MessageLog.h"
#include "client/facade/ServerConnection.h"
#include "client/facade/ServerSettings.h"
#include "client/facade/UtteranceQueue.h"
#include "client/link/Handshake.h"
#include "client/link/ServerAudio.h"
#include "client/link/ServerLogin.h"

namespace ORV {

/// How one utterance goes to a server, whatever the host changes meanwhile.
struct ServerSession {
    std::shared_ptr<ServerConnection> connection;  ///< Null when there is none.
    ServerAudio audio = ServerAudio::Speex;
    int speexQuality = 8;
    FrontEndSettings frontEnd;
    ServerLogin login;
    std::uint32_t nonce = 0;
};

/// The link to a recognition server: what the host sets for it, connecting and commands. The API
/// mutex guards the settings; nothing here holds it while it waits for a server.
class ServerLink {
public:
    /// What the link has others do.
    struct Hooks {
        /// Called with the API mutex.
        std::function<SessionSettings()> describeSession;
        std::function<void(int maxUtteranceMs)> serverAccepted;
        /// Called on any thread. From now on, nobody would hear what is said.
        std::function<void()> serverLost;
    };

    ServerLink(const MessageLog& log, ApiMutex& apiMutex, HostEvents& events, Logger& trace,
               UtteranceQueue& queue, Hooks hooks)
        : log_(log),
          apiMutex_(apiMutex),
          events_(events),
          trace_(trace),
          queue_(queue),
          hooks_(std::move(hooks)) {}

    // Settings, with the API mutex.

    /// "name=value name=value". False when one is refused; the others count.
    bool setServerProperties(const char* text, int samplesPerSec);
    /// At most 1023 bytes. Valid until the next call.
    const char* getServerProperties();

    int getTimeout() const {
        const std::lock_guard api(apiMutex_);
        return settings_.timeoutMs;
    }

    // The connection.

    /// Returns when a server has accepted or none will, which the host also hears as an event. The
    /// names are those of grammars, or options that begin with '-', separated by '|' or the byte 1.
    bool connect(const char* grammarFileNames);
    /// Ends the link, or a `connect` that is going on. The caller has ended what is being heard.
    void disconnect();
    /// Returns when the last connection has ended its thread. For the end of the facade.
    void release();

    /// Gives up a server that doesn't answer.
    void abandon(ServerConnection& connection);

    /// Has the server do what the host asks for, and waits for its answer: 1 for success, 0 for
    /// failure. No answer when it has to be done here, for which `needed` must be loaded. The
    /// caller holds the API mutex.
    std::optional<int> forward(const char* what, const std::string& command,
                               std::string* answer = nullptr, Loaded needed = Loaded::Recognizer);

    /// Describes how the utterance that begins goes to the server. The caller holds the API mutex.
    ServerSession beginSession();

private:
    struct Route;

    int connect_(const std::string& serverName, const std::string& grammarFileNames,
                 int redirectionN);
    bool open(const std::shared_ptr<ServerConnection>& connection);
    void lost(const ServerConnection& connection);
    ServerConnection::Reply executeCommand_(const std::string& command);
    /// While `connect` asks a server, keeps the command: the server gets it once it has accepted.
    /// False when no server is being asked.
    bool postpone(const std::string& command);
    bool isCancelled() const;

    const MessageLog& log_;
    ApiMutex& apiMutex_;
    HostEvents& events_;
    Logger& trace_;
    UtteranceQueue& queue_;
    const Hooks hooks_;

    // Guarded by the API mutex.
    ServerSettings settings_;
    std::string propertiesAnswer_;
    FrontEndSettings frontEnd_;  ///< What the servers have set so far, one after the other.

    mutable std::mutex mutex_;  ///< Guards what follows.
    std::shared_ptr<ServerConnection> connection_;
    /// The number with which the server has opened this connection; logins contain it.
    std::uint32_t nonce_ = 0;
    /// Whether the current `connect` was cancelled, with all its attempts.
    bool isCancelled_ = false;
    std::vector<std::string> postponed_;
};

}  // namespace ORV
