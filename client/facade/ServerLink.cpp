#include "client/facade/ServerLink.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "client/facade/HostText.h"
#include "client/facade/PropertyText.h"
#include "client/link/ConnectorTcp.h"
#include "client/link/ConnectorTcpHttp2.h"
#include "client/link/FrameTag.h"

namespace ORV {

namespace {

constexpr int kMaxRedirectionN = 5;

// Further results of `connect_`, beside those of `Connector`.
constexpr int kUnsuitable = 48;
constexpr int kRefused = 49;

/// Whether this can be the name of a server. Names are written into headers, so they mustn't
/// contain blanks and control characters.
bool isServerName(const std::string& name) {
    return std::none_of(name.begin(), name.end(),
                        [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 127; });
}

}  // namespace

/// How an attempt to connect is described to the host.
struct ServerLink::Route {
    std::string server, relay, proxy;

    Route(const std::string& serverName, const ServerSettings& s)
        : server(Connector::maskCredentials(serverName.c_str())),
          relay(Connector::maskCredentials(s.httpServerName.c_str())),
          proxy(Connector::maskCredentials(s.proxyServerName.c_str())) {}

    std::string describe(const std::string& action) const {
        if (relay.empty()) return action + " server [" + server + "]";
        return action + " server via http server [" + (proxy.empty() ? "" : proxy + " -> ") +
               relay + " -> " + server + "]";
    }
};

// Settings

bool ServerLink::setServerProperties(const char* text, int samplesPerSec) {
    if (!text || !*text) return false;
    const auto items = splitProperties(fromHost(text));
    bool areTaken = true;
    for (int i = 0; i + 1 < items.size(); i += 2) {
        if (settings_.set(toHost(items[i]), items[i + 1], samplesPerSec)) continue;
        log_.report("ERROR: can't set server property: ",
                    describeRefused(items, i, settings_.toText()));
        areTaken = false;
    }
    return areTaken;
}

const char* ServerLink::getServerProperties() {
    propertiesAnswer_ = settings_.toText();
    return propertiesAnswer_.c_str();
}

// Connecting

bool ServerLink::connect(const char* grammarFileNames) {
    {
        const std::lock_guard lock(mutex_);
        if (!queue_.advance(LinkEvent::ConnectAsked)) return false;
        isCancelled_ = false;
        postponed_.clear();
    }
    int result = 0;
    try {
        std::string servers[2];
        {
            const std::lock_guard api(apiMutex_);
            servers[0] = settings_.serverName;
            servers[1] = settings_.serverName2;
        }
        const std::string names = toHost(fromHost(grammarFileNames ? grammarFileNames : ""));
        result = connect_(servers[0], names, 0);
        if (result != Connector::SERVER_CONNECT && !servers[1].empty() && !isCancelled()) {
            result = connect_(servers[1], names, 0);
        }
    } catch (...) {
        queue_.advance(LinkEvent::ServerRefused);
        throw;
    }
    // Don't change anything after success, since the host may be connecting again already.
    if (result == Connector::SERVER_CONNECT) return true;
    queue_.advance(LinkEvent::ServerRefused);
    return false;
}

int ServerLink::connect_(const std::string& serverName, const std::string& grammarFileNames,
                         int redirectionN) {
    std::shared_ptr<ServerConnection> connection;
    // Destroyed after the locks are released, since its thread needs them.
    std::shared_ptr<ServerConnection> previous;
    std::string frame;
    ServerSettings settings;
    {
        const std::lock_guard api(apiMutex_);
        settings = settings_;
        frame = settings.makeConnectFrame(hooks_.describeSession(), grammarFileNames);
        std::unique_ptr<Connector> connector;
        if (settings.httpServerName.empty()) {
            connector = std::make_unique<ConnectorTcp>(false, &trace_);
        } else {
            connector = std::make_unique<ConnectorTcpHttp2>(false, &trace_);
        }
        connector->setTimeout(static_cast<unsigned>(settings.timeoutMs));
        connection = std::make_shared<ServerConnection>(
            std::move(connector), events_, queue_, [this](const ServerConnection& c) { lost(c); });
        connection->setTimeoutEnabled(true);
        const std::lock_guard lock(mutex_);
        previous = std::exchange(connection_, connection);
        nonce_ = 0;
    }
    previous = nullptr;
    if (isCancelled()) connection->disconnect();  // `connect` tells the host that it was cancelled.

    const Route route(serverName, settings);
    std::optional<std::string> answer;
    int result = connection->connect(serverName, settings.httpServerName, settings.proxyServerName,
                                     frame, answer);
    if (result == Connector::SERVER_CONNECT && isCancelled()) {
        connection->disconnect();
        result = Connector::SERVER_CONNECT_CANCEL;
    }
    const auto tell = [&](int state, const std::string& text) {
        const bool isFailure = state != ORV_CONNECTED && state != ORV_CONNECTING_CANCELLED;
        if (isFailure) log_.report("ERROR: ", text);
        events_.raise({state, text});
        return result;
    };
    switch (result) {
        case Connector::SERVER_CONNECT_CANCEL:
            return tell(ORV_CONNECTING_CANCELLED, route.describe("Cancelled connecting to"));
        case Connector::SERVER_CONNECT:
            tell(ORV_CONNECTED, route.describe("Connected to"));
            break;
        case Connector::SERVER_NOT_FOUND:
        case Connector::HTTP_SERVER_NOT_FOUND:
            return tell(ORV_SERVER_NOT_FOUND, route.describe("Can't find"));
        case Connector::SERVER_CONNECT_ERROR:
        case Connector::REQUEST_NOT_SENT:
        case Connector::RESPONSE_NOT_RECEIVED:
        case Connector::HTTP_SERVER_CONNECT_ERROR:
            return tell(ORV_CANNOT_CONNECT, route.describe("Can't connect to"));
        case Connector::PROXY_SERVER_AUTHENTICATION_REQUIRED:
            return tell(ORV_CANNOT_CONNECT,
                        "Can't be authenticated by proxy server [" + route.proxy + "]");
        case Connector::PROXY_SERVER_NOT_FOUND:
            return tell(ORV_SERVER_NOT_FOUND, "Can't find proxy server [" + route.proxy + "]");
        case Connector::PROXY_SERVER_CONNECT_ERROR:
            return tell(ORV_CANNOT_CONNECT, "Can't connect to proxy server [" + route.proxy + "]");
        default:
            break;
    }

    const Handshake handshake(answer.value_or(""));
    const int status = answer ? handshake.status : static_cast<int>(Handshake::None);
    if (status == Handshake::Redirection) {
        connection->disconnect();
        if (redirectionN < kMaxRedirectionN && isServerName(handshake.message)) {
            return connect_(handshake.message, grammarFileNames, redirectionN + 1);
        }
        const Route target(handshake.message, settings);
        tell(ORV_CANNOT_CONNECT, target.describe("Can't connect to"));
        return Connector::SERVER_CONNECT_ERROR;
    }
    {
        const std::lock_guard api(apiMutex_);
        if (status == Handshake::Accepted || status == Handshake::Unsuitable) {
            if (handshake.terminalId) settings_.login.terminalId = *handshake.terminalId;
        }
        if (status == Handshake::Accepted) {
            frontEnd_.update(handshake.frontEnd);
            hooks_.serverAccepted(handshake.maxUtteranceMs);
            const std::lock_guard lock(mutex_);
            nonce_ = handshake.nonce;
        }
    }
    if (status < 0) {
        connection->disconnect();
        const bool isRefused = status == Handshake::Refused;
        const std::string reason = handshake.message + " [" + route.server + "]";
        if (!isRefused && status != Handshake::Unsuitable) {
            log_.report("ERROR: ", reason);  // There is no event for it.
            return status;
        }
        tell(isRefused ? ORV_CONNECTION_REFUSED : ORV_VERSION_REFUSED, reason);
        return isRefused ? kRefused : kUnsuitable;
    }
    connection->setTimeoutEnabled(settings.timeoutEnabled);
    const bool isOpen = open(connection);
    connection->accept();
    if (isOpen) return Connector::SERVER_CONNECT;
    connection->disconnect();  // The host may have given up before there was a link to close.
    return Connector::SERVER_CONNECT_CANCEL;
}

bool ServerLink::open(const std::shared_ptr<ServerConnection>& connection) {
    for (std::size_t i = 0;; ++i) {
        std::string command;
        {
            const std::lock_guard lock(mutex_);
            // The connection may have ended since the server's answer. Then the next server gets
            // all these commands.
            if (isCancelled_ || !connection->isOpen()) return false;
            if (i == postponed_.size()) return queue_.advance(LinkEvent::ServerAccepted);
            command = postponed_[i];
        }
        const int status = executeCommand_(command).status;
        if (status == 0) continue;
        log_.report("ERROR: can't execute postponed command: ", command,
                    " [execute command error: ", status, "]");
    }
}

void ServerLink::disconnect() {
    std::shared_ptr<ServerConnection> connection;
    {
        const std::lock_guard lock(mutex_);
        isCancelled_ = true;
        connection = connection_;
        queue_.advance(LinkEvent::LinkClosed);
    }
    const ApiMutex::GivenBack givenBack(apiMutex_);
    if (connection) connection->disconnect();
    connection = nullptr;
}

void ServerLink::release() {
    std::shared_ptr<ServerConnection> connection;  // Destroyed after the lock is released.
    const std::lock_guard lock(mutex_);
    connection.swap(connection_);
}

void ServerLink::lost(const ServerConnection& connection) {
    {
        const std::lock_guard lock(mutex_);
        if (connection_.get() != &connection || !queue_.advance(LinkEvent::LinkLost)) return;
    }
    // Comes before the connection is dropped, since the host may then see that the server has gone.
    hooks_.serverLost();
    log_.report("ERROR: lost the server [recording and feeding have ended]");
}

void ServerLink::abandon(ServerConnection& connection) {
    lost(connection);
    connection.disconnect();
}

bool ServerLink::isCancelled() const {
    const std::lock_guard lock(mutex_);
    return isCancelled_;
}

// Utterances and commands

std::optional<int> ServerLink::forward(const char* what, const std::string& command,
                                       std::string* answer, Loaded needed) {
    // While a server is being asked, the recognizer may still be the one that hears the next
    // utterance, so it gets the command as well.
    if (!answer && postpone(command)) {
        return queue_.getLoaded() >= needed ? std::nullopt : std::optional(1);
    }
    if (queue_.getLinkState() != LinkState::Connected) return std::nullopt;
    const ServerConnection::Reply reply = executeCommand_(command);
    if (reply.status != 0) {
        log_.report("ERROR: can't ", what, " [execute command error: ", reply.status, "]");
        return 0;
    }
    if (answer) *answer = reply.text;
    return 1;
}

ServerConnection::Reply ServerLink::executeCommand_(const std::string& command) {
    ServerLogin login;
    {
        const std::lock_guard api(apiMutex_);
        login = settings_.login;
    }
    // Declared before the other locks, so that the API mutex is locked again after these are
    // released.
    const ApiMutex::GivenBack givenBack(apiMutex_);
    std::shared_ptr<ServerConnection> connection;
    std::uint32_t nonce = 0;  // Stays 0 without a login.
    {
        const std::lock_guard lock(mutex_);
        connection = connection_;
        nonce = nonce_;
    }
    if (!connection) return {9, ""};
    const std::string loginFrame =
        nonce == 0
            ? ""
            : makeFrame(FrameTag::UtteranceStart, std::string(5, '\xFF') + login.makeDigest(nonce));
    const ServerConnection::Reply reply = connection->execute(command, loginFrame);
    connection->reportLoss();
    // The thread that has found out may not have said so yet.
    if (!connection->isOpen()) lost(*connection);
    connection = nullptr;
    return reply;
}

bool ServerLink::postpone(const std::string& command) {
    const std::lock_guard lock(mutex_);
    if (queue_.getLinkState() != LinkState::Connecting) return false;
    // Some hosts set the same thing again and again, faster than the server takes it.
    if (postponed_.empty() || postponed_.back() != command) postponed_.push_back(command);
    return true;
}

ServerSession ServerLink::beginSession() {
    const std::lock_guard lock(mutex_);
    const bool isConnected = queue_.getLinkState() == LinkState::Connected;
    return {isConnected ? connection_ : nullptr,
            settings_.audio,
            settings_.speexQuality,
            frontEnd_,
            settings_.login,
            nonce_};
}

}  // namespace ORV
