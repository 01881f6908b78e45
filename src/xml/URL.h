#pragma once

#include "base/IInputStream.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class URLConnection;
class URLStreamHandler;

/// The address of a resource that is reached by "file" or "http". Parts that a URL lacks are null.
class URL : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/URL", RefObject)

public:
    explicit URL(const String& spec) : URL(nullptr, spec, nullptr) {}
    /// Reads a text, which may be relative to `context`. `context` may be null. Without a handler,
    /// uses that of the protocol.
    URL(URL* context, const String& spec, URLStreamHandler* handler);
    URL(const String& protocol, const String& host, int port, const String& file,
        URLStreamHandler* handler);
    URL(const String& protocol, const String& host, const String& file)
        : URL(protocol, host, -1, file, nullptr) {}
    URL(const URL& other);
    /// Copies all but the handler.
    URL& operator=(const URL& other);
    ~URL() override;

    void init(URL* context, const String& spec, URLStreamHandler* handler);
    void init(const String& protocol, const String& host, int port, const String& file,
              URLStreamHandler* handler);
    void set(const String& protocol, const String& host, int port, const String& file,
             const String& fragment);

    const String& getProtocol() const { return protocol_; }
    const String& getHost() const { return host_; }
    /// -1 when the URL names none.
    int getPort() const { return port_; }
    /// The path with its query.
    const String& getFile() const { return file_; }
    const String& getPath() const { return path_; }
    const String& getQuery() const { return query_; }
    const String& getFragment() const { return fragment_; }
    /// The host and the port. Only known when the URL was made from its parts.
    const String& getAuthority() const { return authority_; }

    bool isValidProtocol(const String&) const { return true; }
    bool operator==(const URL& other) const;
    String toString() const override;

    /// Makes a connection, but doesn't open it yet.
    Ref<URLConnection> openConnection();
    Ref<IInputStream> openStream();

    /// The handler of a protocol, which all its URLs share. Null when there is none.
    static Ref<URLStreamHandler> getURLStreamHandler(const String& protocol);

private:
    String protocol_;
    String host_;
    int port_ = -1;
    String file_;
    String query_;
    String authority_;
    String path_;
    String fragment_;
    Ref<URLStreamHandler> handler_;
};

}  // namespace QEL
