#pragma once

#include "base/IOutputStream.h"
#include "base/PushbackInputStream.h"
#include "xml/MessageHeader.h"
#include "xml/URLConnection.h"

namespace QEL {

/// Fetches a resource with one HTTP/1.0 request. Serves one `getInputStream`, since the server ends
/// the connection. Whatever the server answers is the content, error pages too.
class HttpURLConnection : public URLConnection {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/HttpURLConnection", URLConnection)

public:
    using URLConnection::URLConnection;

    void connect() override;
    bool isConnected() const override { return connected_; }
    /// Always null: the fields of the response are not kept.
    String getHeaderField(const String&) override { return {}; }
    /// Sends the request and gives the body of the response. Reading it throws if it ends before
    /// the length that the server told.
    Ref<IInputStream> getInputStream() override;
    /// Not offered.
    Ref<IOutputStream> getOutputStream();

    int getDefaultPort() const { return 80; }
    Ref<MessageHeader> createRequest() const;

private:
    class Answer;

    Ref<MessageHeader> readResponse();

    bool connected_ = false;
    Ref<PushbackInputStream> input_;
    Answer* answer_ = nullptr;  ///< Belongs to the input.
    Ref<IOutputStream> output_;
};

}  // namespace QEL
