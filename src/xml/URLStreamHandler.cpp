#include "xml/URLStreamHandler.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "base/Exception.h"
#include "xml/URL.h"

namespace QEL {

namespace {

/// Removes "." segments, and ".." segments together with the segment before them. Keeps a last
/// segment without a '/' behind it, whatever it is. For files, also keeps a ".." that leaves the
/// working directory: "menus/main.gram" may refer to "../../common/rooms.gram". Servers have no
/// such directories.
std::string withoutDotSegments(std::string_view path, bool isFile) {
    const bool isRelative = isFile && !path.starts_with('/');
    std::string plain;
    for (std::size_t i = 0; i < path.size(); ++i) {
        if (plain.ends_with('/') && path.substr(i, 2) == "./") {
            ++i;
        } else {
            plain += path[i];
        }
    }
    std::string clean;
    for (std::size_t i = 0; i < plain.size();) {
        if (plain.compare(i, 4, "/../") == 0) {
            i += 3;
            if (isRelative && (clean.empty() || clean == ".")) {
                clean = "..";
            } else if (isRelative && (clean == ".." || clean.ends_with("/.."))) {
                clean += "/..";
            } else {
                const std::size_t segment = clean.rfind('/');
                clean.resize(segment == std::string::npos ? 0 : segment);
            }
        } else {
            clean += plain[i++];
        }
    }
    return clean;
}

/// Puts a reference in the place of all that follows the last separator of the base. A base without
/// one is the name of a file beside it.
String merge(const String& base, const String& reference) {
    const int separator = std::max(base.lastIndexOf('/'), base.lastIndexOf('\\'));
    return separator < 0 ? reference : base.substring(0, separator) + "/" + reference;
}

}  // namespace

void URLStreamHandler::parseURL(URL* url, const String& spec, int start, int limit) {
    String host = url->getHost();
    int port = url->getPort();
    String file = url->getFile();

    if (start <= limit - 2 && spec.substring(start, start + 2) == "//") {
        start += 2;
        int end = spec.indexOf('/', start);
        if (end < 0) end = limit;
        const int colon = spec.indexOf(':', start);
        port = -1;
        if (colon >= 0 && colon < end) {
            if (!spec.substring(colon + 1, end).getInteger(port)) {
                QEL_THROW(Exception, String("Malformed URL: ") + spec);
            }
            if (start < colon) host = spec.substring(start, colon);
        } else {
            host = spec.substring(start, end);
        }
        file = String();
        start = end;
    }
    if (start < limit) {
        const String reference = spec.substring(start, limit);
        const int query = file.indexOf('?');
        if (query >= 0) file = file.substring(0, query + 1);
        const bool replaces = reference.startsWith("/") || *file.utf8() == 0;
        file = replaces ? reference : merge(file, reference);
    }
    if (*file.utf8() == 0) file = "/";

    const std::string clean = withoutDotSegments(file.utf8(), url->getProtocol() == "file");
    url->set(url->getProtocol(), host, port, String(clean.data(), clean.size()),
             url->getFragment());
}

}  // namespace QEL
