#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace ORV {

/// How the server wants feature frames to be made. -1 leaves a parameter as it is.
struct FrontEndSettings {
    int noiseLevel = 0;
    int shift = -1;  ///< In samples.
    int maxFrequency = -1;
    int lowerLimit = -1;
    int upperLimit = -1;

    /// Takes over the settings that `other` has.
    void update(const FrontEndSettings& other);
};

/// The server's first answer. Texts are in UTF-8.
struct Handshake {
    /// "0 server" redirects, "-2 (reason)" refuses, "N name=value name='a b'" accepts utterances of
    /// N samples.
    explicit Handshake(const std::string& text);

    enum Status { Refused = -2, Unsuitable = -1, None = 0, Redirection = 1, Accepted = 2 };
    /// One of `Status`, or another negative number, which the server has chosen itself.
    int status = None;
    std::string message;  ///< Why it refuses, or where it redirects to.

    std::string serverId;
    std::uint32_t serverVersion = 0;  ///< From the highest byte on: major, minor and build number.
    std::string serverEncoding;
    std::optional<std::string> terminalId;
    std::uint32_t nonce = 0;  ///< A number from the server, which logins contain; 0 for none.
    FrontEndSettings frontEnd;
    int maxUtteranceMs = 0;

private:
    void readItem(const std::string& name, const std::string& value);
};

}  // namespace ORV
