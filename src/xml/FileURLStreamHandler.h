#pragma once

#include "xml/URLStreamHandler.h"

namespace QEL {

class FileURLStreamHandler : public URLStreamHandler {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/FileURLStreamHandler", URLStreamHandler)

public:
    /// Throws for a URL with another host: only files of this machine can be opened.
    Ref<URLConnection> openConnection(URL* url) override;
};

}  // namespace QEL
