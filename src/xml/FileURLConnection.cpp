#include "xml/FileURLConnection.h"

#include "base/FileSystem.h"

namespace QEL {

void FileURLConnection::connect() {
    String name = url_->getFile();
    // "file:/a/b" names /a/b, but some callers mean a/b below the working directory.
    const bool isFile = FileSystem::exist(name) && !FileSystem::isDirectory(name);
    if (!isFile && name.startsWith("/")) name = name.substring(1);
    stream_ = FileInputStream::construct(name);
}

Ref<IInputStream> FileURLConnection::getInputStream() {
    if (!isConnected()) connect();
    return stream_;
}

}  // namespace QEL
