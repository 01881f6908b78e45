#include "xml/HttpURLConnection.h"

#include <algorithm>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/Log.h"
#include "base/OutputStreamWriter.h"
#include "base/StringBuffer.h"
#include "base/os/linux/Socket.h"

namespace QEL {

namespace {

/// For the whole answer: whoever reads a grammar keeps the host waiting.
constexpr int kMaxTimeMs = 60000;
constexpr std::string_view kResponseStart = "HTTP/1.";

bool hasControlCharacter(const String& text) {
    const std::string_view bytes = text.utf8();
    return std::any_of(bytes.begin(), bytes.end(),
                       [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7F'; });
}

/// The head as it is sent, in one piece: every `write` may become a packet of its own.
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

/// How long the server says that the body is, -1 if it doesn't.
long long lengthOfBody(const MessageHeader& response) {
    for (int i = response.getCount() - 1; i >= 0; --i) {
        if (!(response.getKey(i).toLowerCase() == "content-length")) continue;
        long long size = 0;
        return response.getValue(i).getLong(size) ? size : -1;
    }
    return -1;
}

/// Ends where the server said, also when it keeps the connection. A body whose end is missing would
/// pass for a whole grammar with fewer rules.
class AnnouncedBody : public IInputStream {
public:
    AnnouncedBody(IInputStream* source, long long size) : source_(source), missing_(size) {}

    using IInputStream::read;
    int read(char* buffer, int n) override {
        n = upToEnd(n);
        return n < 1 ? 0 : count(source_->read(buffer, n));
    }
    int skip(int n) override {
        n = upToEnd(n);
        return n < 1 ? 0 : count(source_->skip(n));
    }
    int available() const override { return upToEnd(source_->available()); }
    bool isActive() const override { return missing_ > 0 && source_->isActive(); }
    void close() override { source_->close(); }

private:
    int upToEnd(int n) const { return static_cast<int>(std::min<long long>(n, missing_)); }

    int count(int n) {
        missing_ -= n;
        if (n == 0) {
            QEL_THROW(EOFException, String("The server's answer ended ") +
                                        String::valueOf(missing_) + " bytes too early");
        }
        return n;
    }

    Ref<IInputStream> source_;
    long long missing_;
};

}  // namespace

void HttpURLConnection::connect() {
    const int port = url_->getPort() < 1 ? getDefaultPort() : url_->getPort();
    const Ref<Socket> socket(new Socket(Socket::Kind0));
    socket->setTimeLimit(kMaxTimeMs);
    socket->connect(InetAddress::getByName(url_->getHost(), kMaxTimeMs), port);
    input_ = PushbackInputStream::construct(socket->getInputStream().get(),
                                            static_cast<int>(kResponseStart.size()));
    output_ = socket->getOutputStream();
    connected_ = true;
}

Ref<MessageHeader> HttpURLConnection::createRequest() const {
    const String& host = url_->getHost();
    // A line end from a grammar's text would add fields of its own, or a second request.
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
    if (size < 0) return input_;
    return new AnnouncedBody(input_.get(), size);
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
