/*
 * Turns texts or separate parts into URLs and back, and finds the handler that opens them. Reading
 * a text goes through init, which settles blanks, protocol, base and fragment, and then through
 * parseURL of the handler, which works out host, port and file and stores them with set. Both
 * forms of init throw when they find no handler, so openConnection uses handler_ without a check.
 */
#include "xml/URL.h"

#include <cstring>

#include "base/Exception.h"
#include "xml/FileURLStreamHandler.h"
#include "xml/HttpURLStreamHandler.h"
#include "xml/URLConnection.h"

namespace QEL {

namespace {

bool isBlank(char c) { return static_cast<unsigned char>(c) <= ' '; }

}  // namespace

URL::URL(URL* context, const String& spec, URLStreamHandler* handler) {
    init(context, spec, handler);
}

URL::URL(const String& protocol, const String& host, int port, const String& file,
         URLStreamHandler* handler) {
    init(protocol, host, port, file, handler);
}

// Unlike assignment, this also copies handler_, so the copy can open connections at once.
URL::URL(const URL& other) = default;

URL::~URL() = default;

URL& URL::operator=(const URL& other) {
    protocol_ = other.protocol_;
    host_ = other.host_;
    port_ = other.port_;
    file_ = other.file_;
    query_ = other.query_;
    authority_ = other.authority_;
    path_ = other.path_;
    fragment_ = other.fragment_;
    return *this;
}

void URL::init(URL* context, const String& spec, URLStreamHandler* handler) {
    // Blanks take one byte and one character each, so counts made on the UTF-8 bytes also fit the
    // positions in spec, even when other characters take several bytes.
    const char* const bytes = spec.utf8();
    const auto byteCount = static_cast<int>(std::strlen(bytes));
    int blanksAfter = 0;
    while (blanksAfter < byteCount && isBlank(bytes[byteCount - 1 - blanksAfter])) ++blanksAfter;
    int start = 0;
    while (start < byteCount - blanksAfter && isBlank(bytes[start])) ++start;
    int limit = spec.length() - blanksAfter;

    Ref<URLStreamHandler> chosen(handler);
    if (bytes[start] != '#') {
        String protocol;
        const int colon = spec.indexOf(':');
        if (colon >= 0) {
            protocol = spec.substring(0, colon).toLowerCase();
            start = colon + 1;
        }
        // With a base of the same protocol but a relative path, such as "file:menus/main.gram",
        // the text "file:x" keeps its protocol and borrows only the handler. A plain "x" also
        // takes host, port and file, which parseURL then reads as the base.
        if (context && (protocol.isNull() || protocol == context->protocol_)) {
            if (!chosen) chosen = context->handler_;
            // When the base has an absolute path, "file:x" means the same as "x".
            if (context->path_.startsWith("/")) protocol = String();
            if (protocol.isNull()) {
                protocol = context->protocol_;
                host_ = context->host_;
                port_ = context->port_;
                file_ = context->file_;
            }
        }
        protocol_ = protocol;
    }
    if (protocol_.isNull()) QEL_THROW(Exception, String("Malformed URL: ") + spec);

    const int hash = spec.indexOf('#', start);
    if (hash >= 0) {
        fragment_ = spec.substring(hash + 1, limit);
        limit = hash;
    }
    handler_ = chosen ? chosen : getURLStreamHandler(protocol_);
    if (!handler_) QEL_THROW(Exception, String("Unknown protocol: ") + protocol_);
    handler_->parseURL(this, spec, start, limit);
}

void URL::init(const String& protocol, const String& host, int port, const String& file,
               URLStreamHandler* handler) {
    const int hash = file.indexOf('#');
    set(protocol, host, port, file, hash < 0 ? String() : file.substring(hash + 1));
    if (hash >= 0) file_ = file.substring(0, hash);
    if (!host.isNull()) {
        authority_ = port == -1 ? host : host + ":" + String::valueOf(port);
    }
    handler_ = handler ? Ref<URLStreamHandler>(handler) : getURLStreamHandler(protocol);
    if (!handler_) QEL_THROW(Exception, String("Unknown protocol: ") + protocol);
}

void URL::set(const String& protocol, const String& host, int port, const String& file,
              const String& fragment) {
    protocol_ = protocol;
    host_ = host;
    port_ = port;
    file_ = file;
    fragment_ = fragment;
    // From "/a?b" path_ gets "/a" and query_ gets "b", while file_ keeps both.
    const int mark = file.lastIndexOf('?');
    path_ = mark < 0 ? file : file.substring(0, mark);
    if (mark >= 0) query_ = file.substring(mark + 1);
}

// The query needs no comparison of its own, being part of file_. Authority and handler don't
// count, so a URL read from a text can equal one made from parts.
bool URL::operator==(const URL& other) const {
    return protocol_ == other.protocol_ && host_ == other.host_ && port_ == other.port_ &&
           file_ == other.file_ && fragment_ == other.fragment_;
}

String URL::toString() const {
    String text = "";
    if (!protocol_.isNull()) text = protocol_ + ":";
    if (*host_.utf8()) {
        text = text + "//" + host_;
        if (port_ != -1) text = text + ":" + String::valueOf(port_);
    }
    text = text + file_;
    return fragment_.isNull() ? text : text + "#" + fragment_;
}

Ref<URLConnection> URL::openConnection() { return handler_->openConnection(this); }

Ref<IInputStream> URL::openStream() { return openConnection()->getInputStream(); }

Ref<URLStreamHandler> URL::getURLStreamHandler(const String& protocol) {
    // Never destroyed: other threads may still read grammars while the process ends.
    static auto& file = *new Ref<URLStreamHandler>(new FileURLStreamHandler);
    static auto& http = *new Ref<URLStreamHandler>(new HttpURLStreamHandler);
    if (protocol == "file") return file;
    if (protocol == "http") return http;
    return nullptr;
}

}  // namespace QEL
