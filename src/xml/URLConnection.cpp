/*
 * Answers questions about header fields through getHeaderField, which each protocol's class must
 * supply, and gives input a default that throws until a class overrides it.
 */
#include "xml/URLConnection.h"

#include "base/Exception.h"

namespace QEL {

long long URLConnection::getHeaderFieldDate(const String&, long long) {
    QEL_THROW(Exception, "Not yet implemented");
}

int URLConnection::getHeaderFieldInt(String name, int defaultValue) {
    int value = 0;
    // The value counts only when getInteger succeeds. Without a content-length field it fails, and
    // getContentLength gives -1.
    return getHeaderField(name).getInteger(value) ? value : defaultValue;
}

int URLConnection::getContentLength() { return getHeaderFieldInt("content-length", -1); }

String URLConnection::getContentEncoding() { return getHeaderField("content-encoding"); }

String URLConnection::getContentType() { return getHeaderField("content-type"); }

long long URLConnection::getExpiration() { return getHeaderFieldDate("expires", 0); }

long long URLConnection::getDate() { return getHeaderFieldDate("date", 0); }

long long URLConnection::getLastModified() { return getHeaderFieldDate("last-modified", 0); }

Ref<IInputStream> URLConnection::getInputStream() {
    QEL_THROW(Exception, "Protocol doesn't support input");
}

}  // namespace QEL
