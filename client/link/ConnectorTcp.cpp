#include "client/link/ConnectorTcp.h"

#include "client/link/FrameTag.h"

namespace ORV {

namespace {

constexpr std::size_t kMaxMessageBytes = 64 << 20;

}  // namespace

ConnectorTcp::ConnectorTcp(bool, Logger* logger)
    : ConnectorThread("ConnectorTcp", logger), socket_(new Socket(logger)) {}

ConnectorTcp::~ConnectorTcp() {
    disconnect();
    join();
}

void ConnectorTcp::work() {
    if (!open() || connectFrame_.empty()) return;
    const int length = static_cast<int>(connectFrame_.size());
    checkSendingFrame(connectFrame_.data(), length, false);
    if (!advance(LifeEvent::ServerReached)) return;
    news_->signal();
    // A server that is full may have answered already, and hung up.
    transmit(connectFrame_.data(), length);
    receiveMessages();
}

bool ConnectorTcp::open() {
    log("run() -> Socket::getAddressByHostName() [START]");
    // `connect` closes the socket when the time is up.
    const std::uint32_t address = socket_->getAddressByHostName(server_.host.c_str(), -1);
    if (address == 0) {
        result_ = SERVER_NOT_FOUND;
        log("run() -> Socket::getAddressByHostName() [END] => [SERVER_NOT_FOUND]");
        return false;
    }
    log("run() -> Socket::getAddressByHostName() [END]");
    log("run() -> Socket::connect() [START]");
    const bool isOpen = socket_->connect(address, server_.port, timeoutMs_);
    log(std::string("run() -> Socket::connect() [END]") +
        (isOpen ? "" : " => [SERVER_CONNECT_ERROR]"));
    return isOpen;
}

/// Passes over the headers with which an HTTP server between us and the recognition server begins.
/// Returns the first byte of the first message.
char ConnectorTcp::skipHttpHeaders() {
    char byte = nextByte();
    while (isConnected() && (byte == 'H' || byte == '\r')) {
        std::string header;
        std::string end(4, '\0');
        do {
            if (header.size() < 252) {
                header += byte;
            } else if (header.size() == 252) {
                header += "...";
            }
            end.erase(0, 1) += byte;
            byte = nextByte();
        } while (isConnected() && end != "\r\n\r\n");
        log("run() -> received HTTP response header: header[" + header + "]");
    }
    return byte;
}

void ConnectorTcp::receiveMessages() {
    char type = skipHttpHeaders();
    std::string body;
    for (; isConnected(); type = nextByte()) {
        body.clear();
        char last = type == 0 ? type : nextByte();  // The separator.
        while (last != 0 && (last = nextByte()) != 0) {
            if (body.size() == kMaxMessageBytes) return lose("recv");
            body += last;
        }
        if (!isConnected()) return;
        if (logger_) {
            logger_->logging("ConnectorTcp::run() -> received data: dataType[%c] dataBody[%s]",
                             type, body.c_str());
        }
        receive(type, body.c_str());
        if (type == 'T') return;
    }
}

/// 0 once the link is lost.
char ConnectorTcp::nextByte() {
    if (readCount_ == receivedCount_ && !fill()) return 0;
    return received_[readCount_++];
}

bool ConnectorTcp::fill() {
    readCount_ = receivedCount_ = 0;
    while (isConnected()) {
        const int waitMs = timeoutMs_ == 0 ? -1 : isTimeLimited() ? responseTimeLeft() : 1000;
        if (waitMs != 0) floodStart_ = {};
        const int n = socket_->recv(received_, sizeof received_, waitMs);
        if (n < 0) {
            log("recv() -> socket error occurred");
            lose("recv");
        } else if (n > 0 ? isFlooded() : isTimeLimited() && isTimeoutOccurred()) {
            log("recv() -> timeout occurred (receivedDataByteCount: 0)");
            lose("recv_timeout");
        } else if (n > 0) {
            receivedCount_ = n;
            return true;
        }
    }
    return false;
}

/// What arrived in time may be read late, when the host was slow. But data that never ends must not
/// keep an answer from being overdue, so it gets the same time once more.
bool ConnectorTcp::isFlooded() {
    using Clock = std::chrono::steady_clock;
    if (!isTimeLimited() || responseTimeLeft() > 0) return false;
    const auto now = Clock::now();
    if (floodStart_ == Clock::time_point{}) floodStart_ = now;
    return now - floodStart_ > std::chrono::milliseconds(timeoutMs_) && isTimeoutOccurred();
}

}  // namespace ORV
