#include "xml/MessageHeader.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

/// Turns bytes into a text. Each byte is a character.
String textOf(std::string_view bytes) {
    StringBuffer text(static_cast<int>(bytes.size()));
    for (const char c : bytes) text->utfAppend_(static_cast<unsigned char>(c));
    return text;
}

/// More than servers need. In memory, fields take many times their size.
constexpr int kMaxBytes = 64 << 10;

/// Reads a line without its end, and counts its bytes. Returns false when the stream ends, with the
/// rest of it in `line`.
bool readLine(IInputStream* in, std::string& line, int& byteCount) {
    line.clear();
    char c = 0;
    while (in->read(&c, 1) == 1) {
        if (++byteCount > kMaxBytes)
            QEL_THROW(IOException, "The head of the server's answer is too long");
        line += c;
        if (line.ends_with("\r\n")) {
            line.resize(line.size() - 2);
            return true;
        }
    }
    return false;
}

}  // namespace

String MessageHeader::getKey(int i) const { return has(i) ? keys_[i] : String(); }

String MessageHeader::getValue(int i) const { return has(i) ? values_[i] : String(); }

int MessageHeader::find(const String& key) const {
    int i = getCount() - 1;
    while (i >= 0 && !(keys_[i] == key)) --i;
    return i;
}

String MessageHeader::findValue(String key) const { return getValue(find(key)); }

void MessageHeader::add(String key, String value) {
    keys_.pushBack(key);
    values_.pushBack(value);
}

void MessageHeader::set(String key, String value) {
    const int i = find(key);
    set(i < 0 ? getCount() : i, key, value);
}

void MessageHeader::setIfNotSet(String key, String value) {
    if (findValue(key).isNull()) add(key, value);
}

void MessageHeader::set(int i, String key, String value) {
    if (i >= getCount()) {
        add(key, value);
    } else if (i >= 0) {
        keys_[i] = key;
        values_[i] = value;
    }
}

void MessageHeader::parseHeader(IInputStream* in) {
    std::string line;
    int byteCount = 0;
    bool more = readLine(in, line, byteCount);
    setStatus(textOf(line));
    while (more) {
        more = readLine(in, line, byteCount);
        if (line.empty()) return;
        // The name may also end at a blank, but only a colon is left out.
        const std::string_view all = line;
        const std::size_t end = std::min(all.find_first_of(": \t"), all.size());
        const std::size_t value = end < all.size() && all[end] == ':' ? end + 1 : end;
        add(textOf(all.substr(0, end)).trim(), textOf(all.substr(value)).trim());
    }
}

}  // namespace QEL
