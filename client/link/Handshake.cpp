#include "client/link/Handshake.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string_view>

namespace ORV {

namespace {

constexpr std::uint32_t version(unsigned major, unsigned minor, unsigned build) {
    return major << 24 | (minor & 0xFF) << 16 | (build & 0xFF) << 8;
}
constexpr std::uint32_t kOldestVersion = version(2, 1, 39);

/// The number at the beginning of a text. One that T can't hold becomes the nearest that it can.
template <class T>
T readNumber(std::string_view text, T otherwise, int base = 10) {
    T value = otherwise;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value, base);
    if (result.ec != std::errc::result_out_of_range) return value;
    return text.starts_with('-') ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

std::uint32_t readVersion(std::string_view text) {
    unsigned parts[3] = {0, 0, 0};
    for (unsigned& part : parts) {
        part = readNumber(text, 0u);
        const std::size_t dot = text.find('.');
        if (dot == text.npos) break;
        text.remove_prefix(dot + 1);
    }
    return version(std::min(parts[0], 255u), parts[1], parts[2]);
}

std::uint32_t readNonce(std::string_view text) {
    if (text.starts_with("0x") || text.starts_with("0X")) {
        return readNumber<std::uint32_t>(text.substr(2), 0, 16);
    }
    return readNumber<std::uint32_t>(text, 0, text.starts_with('0') ? 8 : 10);
}

int positiveOr(int value, int otherwise) { return value < 1 ? otherwise : value; }

/// Cuts a value off the text, with the blank after it. Apostrophes may enclose one with blanks.
std::string takeValue(std::string_view& text) {
    std::size_t begin = 0;
    std::size_t end = 0;
    std::size_t next = 0;
    if (text.starts_with('\'')) {
        begin = end = 1;
        while (end < text.size() &&
               !(text[end] == '\'' && (end + 1 == text.size() || text[end + 1] == ' '))) {
            ++end;
        }
        next = end + 1;
    } else {
        end = next = std::min(text.find(' '), text.size());
    }
    const std::string value(text.substr(begin, end - begin));
    text.remove_prefix(std::min(next + 1, text.size()));
    return value;
}

}  // namespace

void FrontEndSettings::update(const FrontEndSettings& other) {
    noiseLevel = other.noiseLevel;
    if (other.shift != -1) shift = other.shift;
    if (other.maxFrequency != -1) maxFrequency = other.maxFrequency;
    if (other.lowerLimit != -1) lowerLimit = other.lowerLimit;
    if (other.upperLimit != -1) upperLimit = other.upperLimit;
}

Handshake::Handshake(const std::string& text) {
    const std::size_t blank = std::min(text.find(' '), text.size());
    const int number = readNumber(std::string_view(text).substr(0, blank), 0);
    std::string_view rest = std::string_view(text).substr(std::min(blank + 1, text.size()));
    if (number <= 0) {
        status = number < 0 ? number : static_cast<int>(Redirection);
        message = rest;
        if (number == 0 || !rest.starts_with('(')) return;
        message = rest.size() > 2 ? rest.substr(1, rest.size() - 2) : "";
        if (!message.empty() && message[0] >= 'a' && message[0] <= 'z') message[0] -= 'a' - 'A';
        return;
    }

    status = Accepted;
    maxUtteranceMs = number / 32;
    while (!rest.empty() && rest[0] >= 'a' && rest[0] <= 'z') {
        const std::size_t equals = rest.find('=');
        if (equals == rest.npos || rest.find(' ') < equals) break;
        const std::string name(rest.substr(0, equals));
        rest.remove_prefix(equals + 1);
        readItem(name, takeValue(rest));
    }
    FrontEndSettings& f = frontEnd;
    const bool hasMaximum = f.maxFrequency != -1;
    if (hasMaximum && f.lowerLimit >= f.maxFrequency) f.lowerLimit = -1;
    if (hasMaximum && f.upperLimit > f.maxFrequency) f.upperLimit = -1;
}

void Handshake::readItem(const std::string& name, const std::string& value) {
    const auto number = [&](int otherwise) { return readNumber(value, otherwise); };
    if (name == "serverId") {
        serverId = value;
    } else if (name == "serverVersion") {
        serverVersion = readVersion(value);
        if (serverVersion >= kOldestVersion) return;
        status = Unsuitable;
        message = "Can't find server with requied version (>= 2.1.39)";
    } else if (name == "serverEncoding") {
        serverEncoding = value;
        if (value == "UTF8" || value == "UTF-8") return;
        status = Unsuitable;
        message = "Can't find server with requied encoding (UTF-8)";
    } else if (name == "noiseLevel") {
        frontEnd.noiseLevel = number(0);
    } else if (name == "shiftN") {
        frontEnd.shift = positiveOr(number(-1), -1);
    } else if (name == "fmax") {
        frontEnd.maxFrequency = positiveOr(number(-1), -1);
    } else if (name == "winFmin") {
        frontEnd.lowerLimit = std::max(number(-1), -1);
    } else if (name == "winFmax") {
        frontEnd.upperLimit = positiveOr(number(-1), -1);
    } else if (name == "terminalId") {
        terminalId = value;
    } else if (name == "nonce") {
        nonce = readNonce(value);
    }
}

}  // namespace ORV
