#include "xml/HttpURLStreamHandler.h"

#include "xml/HttpURLConnection.h"

namespace QEL {

Ref<URLConnection> HttpURLStreamHandler::openConnection(URL* url) {
    return new HttpURLConnection(url);
}

}  // namespace QEL
