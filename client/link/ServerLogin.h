#pragma once

#include <cstdint>
#include <string>

namespace ORV {

/// Who logs in at a recognition server.
struct ServerLogin {
    std::string terminalId;  ///< Begins with the service, which ends at ':'.
    std::string password;    ///< Scrambled by `OrvDsrcTools::encodeStringWithMemoryAlloc`.

    /// Whether utterances can name a user.
    bool isComplete() const { return terminalId.find(':') != terminalId.npos && !password.empty(); }
    /// What begins a frame's login: the server's nonce, a random number and the digest of both with
    /// the password.
    std::string makeDigest(std::uint32_t nonce) const;
};

/// A frame: the tag, the length of the payload and the payload.
std::string makeFrame(int tag, const std::string& payload);
/// A number's 32 bits as four bytes, the low byte first.
std::string littleEndian(std::uint32_t value);

}  // namespace ORV
