#include "client/link/ServerLogin.h"

#include <memory>

#include "client/link/OrvDsrcTools.h"

namespace ORV {

namespace {

std::string md5(const std::string& data) {
    char digest[16];
    OrvDsrcTools::md5_data(data.data(), static_cast<int>(data.size()), digest);
    return {digest, sizeof digest};
}

std::uint32_t random16() { return static_cast<std::uint16_t>(OrvDsrcTools::random()); }

}  // namespace

std::string littleEndian(std::uint32_t value) {
    std::string bytes;
    for (int i = 0; i < 4; ++i) bytes += static_cast<char>(value >> 8 * i & 0xFF);
    return bytes;
}

std::string makeFrame(int tag, const std::string& payload) {
    return static_cast<char>(tag) + littleEndian(static_cast<std::uint32_t>(payload.size())) +
           payload;
}

std::string ServerLogin::makeDigest(std::uint32_t nonce) const {
    const std::uint32_t low = random16();
    const std::string numbers = littleEndian(nonce) + littleEndian(low | random16() << 16);
    const std::size_t colon = terminalId.find(':');
    std::string secret = colon == terminalId.npos ? "" : terminalId.substr(0, colon);
    secret += ':';
    if (!password.empty()) {
        const std::unique_ptr<char[]> clear(
            OrvDsrcTools::decodeStringWithMemoryAlloc(password.c_str()));
        secret += clear.get();
    }
    return numbers + md5(md5(secret) + numbers);
}

}  // namespace ORV
