#pragma once

#include "xml/URLStreamHandler.h"

namespace QEL {

class HttpURLStreamHandler : public URLStreamHandler {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/HttpURLStreamHandler", URLStreamHandler)

public:
    Ref<URLConnection> openConnection(URL* url) override;
};

}  // namespace QEL
