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

/// The text with what "%23" and its like stand for.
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
    // Names may hold what looks like an escape, and not every caller escapes that.
    const String plain = unescaped(name.utf8());
    if (isFile(plain) || !isFile(name)) name = plain;
    // "file:/a/b" names /a/b, but some callers mean a/b below the working directory.
    if (!isFile(name) && name.startsWith("/")) name = name.substring(1);
    stream_ = FileInputStream::construct(name);
}

Ref<IInputStream> FileURLConnection::getInputStream() {
    if (!isConnected()) connect();
    return stream_;
}

}  // namespace QEL
