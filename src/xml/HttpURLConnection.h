#pragma once

#include "base/IOutputStream.h"
#include "base/PushbackInputStream.h"
#include "xml/MessageHeader.h"
#include "xml/URLConnection.h"

namespace QEL {

/// Fetches a resource with a single HTTP/1.0 request. `getInputStream` works only once, since the
/// server ends the connection then. All that the server answers is taken for the content, error
/// pages too.
class HttpURLConnection : public URLConnection {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/HttpURLConnection", URLConnection)

public:
    using URLConnection::URLConnection;

    void connect() override;
    bool isConnected() const override { return connected_; }
    /// Always null: the fields of the response are not kept.
    String getHeaderField(const String&) override { return {}; }
    /// Sends the request and returns the content of the answer. Reading throws when the content is
    /// shorter than the server has said.
    Ref<IInputStream> getInputStream() override;
    /// Always throws.
    Ref<IOutputStream> getOutputStream();

    int getDefaultPort() const { return 80; }
    Ref<MessageHeader> createRequest() const;

private:
    class Answer;

    Ref<MessageHeader> readResponse();

    bool connected_ = false;
    Ref<PushbackInputStream> input_;
    Answer* answer_ = nullptr;  ///< Owned by the input stream.
    Ref<IOutputStream> output_;
};

}  // namespace QEL
