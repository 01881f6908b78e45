#include "xml/HttpURLConnection.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/Log.h"
#include "base/OutputStreamWriter.h"
#include "base/SocketStreams.h"
#include "base/StringBuffer.h"
#include "base/os/linux/Socket.h"
#include "xml/DownloadTime.h"

namespace QEL {

namespace {

constexpr int kMaxLookUpMs = 60000;
constexpr std::string_view kResponseStart = "HTTP/1.";

bool hasControlCharacter(const String& text) {
    const std::string_view bytes = text.utf8();
    return std::any_of(bytes.begin(), bytes.end(),
                       [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7F'; });
}

/// The head of the request as a single text, since each `write` may become a packet of its own.
String toText(const MessageHeader& header) {
    StringBuffer text(256);
    const auto append = [&text](const String& part) { text->append(part.utf8()); };
    if (!header.getStatus().isNull()) append(header.getStatus() + "\r\n");
    for (int i = 0; i < header.getCount(); ++i) {
        if (header.getKey(i).isNull()) continue;
        append(header.getKey(i));
        if (!header.getValue(i).isNull()) append(String(": ") + header.getValue(i));
        append("\r\n");
    }
    append("\r\n");
    return text;
}

/// The length of the content as the server tells it. -1 if it doesn't.
long long lengthOfBody(const MessageHeader& response) {
    for (int i = response.getCount() - 1; i >= 0; --i) {
        if (!(response.getKey(i).toLowerCase() == "content-length")) continue;
        long long size = 0;
        return response.getValue(i).getLong(size) ? size : -1;
    }
    return -1;
}

}  // namespace

/// The content of the server's answer. Ends at the length that the server has told, even if the
/// connection stays open. Waits for no more than is read. Throws when the end is missing: such a
/// text would pass for a whole grammar with fewer rules.
class HttpURLConnection::Answer : public IInputStream {
public:
    Answer(Socket* socket, const DownloadTime& time) : socket_(socket), time_(time) {}

    /// Sets how many bytes of the content are to come.
    void announce(long long size) {
        end_ = position_ + std::min(size, end_ - position_);
        isAnnounced_ = true;
    }

    using IInputStream::read;
    int read(char* buffer, int n) override {
        n = receive(n);
        if (n > 0) std::memcpy(buffer, received_.data() + position_, static_cast<std::size_t>(n));
        position_ += n;
        return n;
    }
    int skip(int n) override {
        n = receive(n);
        position_ += n;
        return n;
    }
    int available() const override { return static_cast<int>(received() - position_); }
    bool isActive() const override { return !socket_->isClosed() && received() < end_; }
    void close() override {}

private:
    long long received() const { return std::min(end_, static_cast<long long>(received_.size())); }

    /// Waits until there are n bytes, or the content ends. Returns how many there are.
    int receive(int n) {
        const long long wanted = std::min(end_, position_ + std::max(n, 0));
        char bytes[16384];
        while (received() < wanted && !socket_->isClosed()) {
            if (received_.size() + sizeof bytes > SocketInputStream::kMaxBytes) {
                QEL_THROW(IOException, "The server's answer is too long");
            }
            const int count = socket_->recv(bytes, sizeof bytes);
            received_.append(bytes, static_cast<std::size_t>(count));
            time_.add(count, std::chrono::steady_clock::now());
            socket_->setDeadline(time_.getEnd());
        }
        if (received() < wanted && isAnnounced_) {
            QEL_THROW(EOFException, String("The server's answer ended ") +
                                        String::valueOf(end_ - received()) + " bytes too early");
        }
        return static_cast<int>(std::min(wanted, received()) - position_);
    }

    Ref<Socket> socket_;
    DownloadTime time_;
    std::string received_;
    long long position_ = 0;
    long long end_ = std::numeric_limits<long long>::max();
    bool isAnnounced_ = false;
};

void HttpURLConnection::connect() {
    const int port = url_->getPort() < 1 ? getDefaultPort() : url_->getPort();
    const InetAddress address = InetAddress::getByName(url_->getHost(), kMaxLookUpMs);
    const Ref<Socket> socket(new Socket(Socket::Kind0));
    const DownloadTime time(std::chrono::steady_clock::now());
    socket->setDeadline(time.getEnd());
    socket->connect(address, port);
    const Ref<Answer> answer(new Answer(socket.get(), time));
    input_ = PushbackInputStream::construct(answer.get(), static_cast<int>(kResponseStart.size()));
    answer_ = answer.get();
    output_ = socket->getOutputStream();
    connected_ = true;
}

Ref<MessageHeader> HttpURLConnection::createRequest() const {
    const String& host = url_->getHost();
    // Refused, since a line end from a grammar's text could add fields to the head, or a second
    // request.
    if (hasControlCharacter(host) || hasControlCharacter(url_->getFile())) {
        QEL_THROW(Exception, String("Malformed URL: ") + url_->toString());
    }
    Ref<MessageHeader> request(new MessageHeader);
    request->setStatus("GET " + url_->getFile() + " HTTP/1.0");
    const int port = url_->getPort();
    request->add("Host", port == 80 || port == -1 ? host : host + ":" + String::valueOf(port));
    request->add("Accept", "text/html, image/gif, image/jpeg, *; q=.2, */*; q=.2");
    return request;
}

Ref<IInputStream> HttpURLConnection::getInputStream() {
    const Ref<MessageHeader> request = createRequest();
    if (!isConnected()) connect();
    const Ref<OutputStreamWriter> writer =
        OutputStreamWriter::construct(output_.get(), CharSetProvider::getUtf8CharSet().get());
    writer->write(toText(*request).utf8());
    writer->flush();
    const long long size = lengthOfBody(*readResponse());
    if (size >= 0) answer_->announce(size);
    return input_;
}

Ref<MessageHeader> HttpURLConnection::readResponse() {
    constexpr int size = static_cast<int>(kResponseStart.size());
    char start[size];
    if (input_->read(start, size) < size) {
        QEL_THROW(EOFException, "Unexpected end of file from server");
    }
    input_->unread(start, size);
    Ref<MessageHeader> response(new MessageHeader);
    if (std::string_view(start, size) == kResponseStart) {
        response->parseHeader(input_.get());
    } else {
        getUpoLog(LogCategory::Info)->write("Unkown content type returned by server\n");
        response->add("Content-type", "unknown/unknown");
    }
    return response;
}

Ref<IOutputStream> HttpURLConnection::getOutputStream() {
    getUpoLog(LogCategory::Info)->write("getOutputStream\n");
    QEL_THROW(NotImplementedException, "HttpURLConnection::getOutputStream");
}

}  // namespace QEL
