#include "xml/FileURLStreamHandler.h"

#include "base/Exception.h"
#include "xml/FileURLConnection.h"

namespace QEL {

Ref<URLConnection> FileURLStreamHandler::openConnection(URL* url) {
    const String& host = url->getHost();
    if (*host.utf8() != 0 && !(host == "~") && !(host == "localhost")) {
        QEL_THROW(Exception, String("Unable to connect to: ") + url->toString());
    }
    return new FileURLConnection(url);
}

}  // namespace QEL
