#include "xml/FileURLConnection.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "base/FileSystem.h"

namespace QEL {

namespace {

bool isFile(const String& name) {
    return FileSystem::exist(name) && !FileSystem::isDirectory(name);
}

/// Replaces "%23" and similar escapes by their characters.
String unescaped(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        unsigned char byte = 0;
        const char* const end = text.data() + std::min<std::size_t>(text.size(), 3);
        const bool isEscape = text.size() > 2 && text[0] == '%' &&
                              std::from_chars(text.data() + 1, end, byte, 16).ptr == end &&
                              byte != 0;
        plain += isEscape ? static_cast<char>(byte) : text[0];
        text.remove_prefix(isEscape ? 3 : 1);
    }
    return String(plain.data(), plain.size());
}

}  // namespace

void FileURLConnection::connect() {
    String name = url_->getFile();
    // Keeps the name as it is when only that is a file: not each caller escapes its names, and a
    // name may contain what only looks like an escape.
    const String plain = unescaped(name.utf8());
    if (isFile(plain) || !isFile(name)) name = plain;
    // "file:/a/b" stands for /a/b, but some callers mean a/b in the working directory.
    if (!isFile(name) && name.startsWith("/")) name = name.substring(1);
    // A device or pipe might never end.
    if (FileSystem::exist(name) && !FileSystem::isRegularFile(name)) {
        QEL_THROW(IOException, "not a regular file: " + name);
    }
    stream_ = FileInputStream::construct(name);
}

Ref<IInputStream> FileURLConnection::getInputStream() {
    if (!isConnected()) connect();
    return stream_;
}

}  // namespace QEL
