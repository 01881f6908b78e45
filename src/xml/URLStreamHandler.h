#pragma once

#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class URL;
class URLConnection;

/// Knows one protocol. All URLs of the protocol share it.
class URLStreamHandler : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/URLStreamHandler", RefObject)

public:
    virtual Ref<URLConnection> openConnection(URL* url) = 0;

    /// Parses the characters from `start` to `limit`, which follow the protocol and end before the
    /// fragment. What the URL holds already is the base of a relative text.
    void parseURL(URL* url, const String& spec, int start, int limit);
};

}  // namespace QEL
