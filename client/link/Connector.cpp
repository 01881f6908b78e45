#include "client/link/Connector.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <climits>
#include <cstring>
#include <string_view>

#include "client/link/FrameTag.h"
#include "client/runtime/OrvTools.h"

namespace ORV {

namespace {

std::uint32_t now() {
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<std::uint32_t>(
        std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
}

bool isPrivate(unsigned first, unsigned second) {
    return (first == 192 && second == 168) || (first == 172 && second >= 16 && second <= 31) ||
           first == 10 || (first == 127 && second == 0);
}

/// Reads the digits up to `end`; false for anything but one to three of them up to 255.
bool readOctet(std::string_view text, unsigned& value) {
    value = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
    return text.size() <= 3 && result.ptr == text.data() + text.size() && value <= 255;
}

}  // namespace

// The server's response times

int Connector::getResponseSpeed() const {
    const std::lock_guard lock(responseMutex_);
    return speed_;
}

int Connector::getResponseTime() const {
    const std::lock_guard lock(responseMutex_);
    return static_cast<int>(waitingEnd_ - waitingStart_);
}

bool Connector::isTimeoutOccurred() {
    if (timeoutMs_ == 0) return false;
    const std::lock_guard lock(responseMutex_);
    if (!isWaiting() || now() - waitingStart_ <= responseTimeoutMs_) return false;
    speed_ = 0;
    waitingCount_ = 0;
    replyIsDue_ = resultIsDue_ = false;
    return true;
}

bool Connector::isAnswerPending() const {
    const std::lock_guard lock(responseMutex_);
    return isWaiting() && now() - waitingStart_ <= responseTimeoutMs_;
}

void Connector::expectReply(bool isExpected) {
    const std::lock_guard lock(responseMutex_);
    replyIsDue_ = isExpected;
}

bool Connector::isReplyExpected() const {
    const std::lock_guard lock(responseMutex_);
    return replyIsDue_;
}

int Connector::responseTimeLeft() const {
    const std::lock_guard lock(responseMutex_);
    if (!isWaiting()) return 1000;
    const std::uint32_t waited = now() - waitingStart_;
    if (waited > responseTimeoutMs_) return 0;
    return static_cast<int>(std::min<std::uint32_t>(responseTimeoutMs_ - waited + 1, 1000));
}

void Connector::startWaiting() {
    ++waitingCount_;
    waitingStart_ = now();
}

void Connector::startResponseWaiting() {
    const std::lock_guard lock(responseMutex_);
    startWaiting();
}

void Connector::endResponseWaiting() {
    const std::lock_guard lock(responseMutex_);
    --waitingCount_;
    waitingEnd_ = now();
}

void Connector::restartResponseWaiting() {
    const std::lock_guard lock(responseMutex_);
    waitingStart_ = now();
}

void Connector::checkSendingData(char tag, int payloadLength) {
    const std::lock_guard lock(responseMutex_);
    switch (static_cast<signed char>(tag)) {
        case FrameTag::UtteranceStart:
        case FrameTag::OldUtteranceStart:
            audioTag_ = audioByteCount_ = 0;
            resultIsDue_ = hasResult_ = false;
            waitingStart_ = now();
            if (!confirmsStarts_) return;
            break;
        case FrameTag::Command:
            if (!isResultMissing()) break;
            startWaiting();  // The utterance keeps the time that it was given.
            return;
        case FrameTag::Connect:
        case FrameTag::ConnectRelay:
            speed_ = 4;
            [[fallthrough]];
        case FrameTag::Disconnect:
            waitingCount_ = 0;
            resultIsDue_ = false;
            break;
        case FrameTag::UtteranceEnd:
        case FrameTag::UtteranceCancel: {
            const std::uint32_t utteranceMs =
                3000u * static_cast<std::uint32_t>(getUtteranceTime(audioTag_, audioByteCount_));
            responseTimeoutMs_ = std::max<std::uint32_t>(timeoutMs_, utteranceMs);
            resultIsDue_ = true;  // One result answers both.
            waitingStart_ = now();
            return;
        }
        default:
            audioTag_ = static_cast<signed char>(tag);
            audioByteCount_ = static_cast<int>(
                std::min<std::int64_t>(std::int64_t{audioByteCount_} + payloadLength, INT_MAX));
            return;
    }
    responseTimeoutMs_ = timeoutMs_;
    startWaiting();
}

void Connector::checkSendingFrame(const char* data, int length) {
    if (!isLogin({data, static_cast<std::size_t>(length)})) {
        return checkSendingData(data[0], length - 5);
    }
    // Nothing changes for an utterance that is on its way. The command that follows is waited for.
    const std::lock_guard lock(responseMutex_);
    isLoggingIn_ = true;
}

void Connector::checkReceivedData(char type) {
    const std::lock_guard lock(responseMutex_);
    const bool isResult = type == 0x1F || type == 'A' || type == 'R';
    const bool isReply = (type >= '0' && type <= '9') || type == 'C' || type == 'I';
    if (type == 'N' || type == 'U') waitingStart_ = now();
    if (!isResult && !isReply && type != 'D') return;

    waitingCount_ = 0;  // Who answers has read all that was sent before.
    waitingEnd_ = now();
    if (type == 'C' && !isLoggingIn_) {
        confirmsStarts_ = true;
        hasResult_ = false;  // A result before this one was for the utterance before.
    }
    if (isResult) {
        resultIsDue_ = false;
        hasResult_ = true;
    }
    if (isReply) {
        isLoggingIn_ = false;
        const std::uint32_t ms = waitingEnd_ - waitingStart_;
        speed_ = ms < 1300 ? 4 : ms < 2600 ? 3 : ms < 5600 ? 2 : ms < 7000 ? 1 : 0;
    }
    if (type == 'D') {
        speed_ = 0;
        resultIsDue_ = false;
    }
}

int Connector::getUtteranceTime(int formatTag, int byteCount) {
    // The bare numbers are formats that servers know and this client never sends.
    switch (formatTag) {
        case 4:
        case FrameTag::MuLaw:
            return byteCount / 8000;
        case FrameTag::CompressedFrames16k:
        case FrameTag::CompressedFrames8k:
        case FrameTag::CompressedFrames11k:
            return byteCount / 800;
        case FrameTag::Msb16k:
            return byteCount / 32000;
        case FrameTag::Frames16k:
        case FrameTag::Frames11k:
        case FrameTag::Frames8k:
            return byteCount / 1900;
        case FrameTag::Msb11k:
            return byteCount / 22050;
        case 18:
            return byteCount / 5512;
        case FrameTag::Msb22k:
            return byteCount / 44100;
        case 20:
            return byteCount / 11025;
        case FrameTag::Msb8k:
            return byteCount / 16000;
        case 23:
            return byteCount / 4000;
        case FrameTag::PitchFrames16k:
        case FrameTag::PitchFrames8k:
        case FrameTag::PitchFrames11k:
            return byteCount / 900;
        case 29:
        case 30:
        case 31:
            return byteCount / 2100;
        default:
            return 0;
    }
}

// Texts and addresses

void Connector::encodeBase64(const char* text, char* out) {
    const int length = static_cast<int>(std::strlen(text));
    int size = INT_MAX;
    OrvTools::encodeBase64(reinterpret_cast<const unsigned char*>(text), length, out, &size);
}

char Connector::encodeBase64c(char sixBits) {
    return "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"[sixBits & 63];
}

bool Connector::checkPrivateAddress(unsigned int address) {
    return isPrivate(address & 0xFF, address >> 8 & 0xFF);
}

bool Connector::checkPrivateHostName(const char* name) {
    std::string_view rest = name;
    if (rest.find('.') == rest.npos) return true;
    unsigned octets[3] = {0, 256, 0};  // A name with one dot has no second octet.
    int count = 0;
    for (std::size_t dot; (dot = rest.find('.')) != rest.npos; rest.remove_prefix(dot + 1)) {
        if (count == 3 || !readOctet(rest.substr(0, dot), octets[count++])) return false;
    }
    if (rest.find_first_not_of("0123456789") != rest.npos) return false;
    return isPrivate(octets[0], octets[1]);
}

std::string Connector::maskCredentials(const char* serverName) {
    const std::string_view name = serverName ? serverName : "(null)";
    const std::size_t at = name.rfind('@');
    return at == name.npos ? std::string(name) : "***" + std::string(name.substr(at));
}

bool Connector::isLogin(std::string_view frames) {
    return frames.size() >= 10 && frames[0] == FrameTag::UtteranceStart &&
           frames.substr(5, 5) == "\xFF\xFF\xFF\xFF\xFF";
}

Connector::ServerAddress Connector::parseServerName(const std::string& name,
                                                    unsigned short defaultPort) {
    const std::size_t colon = name.find(':');
    if (colon == name.npos) return {name, defaultPort};
    unsigned short port = 0;
    std::from_chars(name.data() + colon + 1, name.data() + name.size(), port);
    return {name.substr(0, colon), port};
}

}  // namespace ORV
