#pragma once

#include <string>

#include "base/String.h"
#include "client/link/ServerAudio.h"
#include "client/link/ServerLogin.h"

namespace ORV {

/// What a server is told when the host connects. Texts are in UTF-8.
struct SessionSettings {
    int samplesPerSec = 16000;
    int mode = 0;
    float confidenceLevel = 0;
    float speedVsAccuracy = 0;
    int completeTimeout = 0;
    bool keepsAttribute = false;
    std::string profileId;
    std::string profileWords;
};

/// What the host sets for the link to a recognition server.
struct ServerSettings {
    std::string serverName, serverName2, httpServerName, proxyServerName;
    int timeoutMs = 10000;
    bool timeoutEnabled = true;
    ServerAudio audio = ServerAudio::Speex;
    int speexQuality = 8;
    std::string uniqueId, terminalInfo, extension;
    ServerLogin login;

    /// Sets one property. False for an unknown name or a value that isn't allowed.
    bool set(const std::string& name, const QEL::String& value, int samplesPerSec);
    /// All properties but the secret ones, in at most 1023 bytes.
    std::string toText() const;
    /// The frame with which a session begins.
    std::string makeConnectFrame(const SessionSettings& session,
                                 const std::string& grammarFileNames) const;
};

}  // namespace ORV
