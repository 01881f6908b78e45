#pragma once

#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

class URL;
class URLConnection;

/// Handles URLs of one protocol, which all share it.
class URLStreamHandler : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/URLStreamHandler", RefObject)

public:
    virtual Ref<URLConnection> openConnection(URL* url) = 0;

    /// Reads the part of a text from `start` to `limit`: what follows the protocol, up to the
    /// fragment. Relative texts refer to what the URL contains already.
    void parseURL(URL* url, const String& spec, int start, int limit);
};

}  // namespace QEL
