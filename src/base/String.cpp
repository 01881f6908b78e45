#include "base/String.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <new>
#include <string>
#include <utility>

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/Exception.h"
#include "base/HeapManager.h"
#include "base/StringBuffer.h"
#include "base/SyntaxTable.h"
#include "base/UtfPackage.h"

namespace QEL {

StringObj* StringObj::create(std::size_t byteCount) {
    static_assert(sizeof(StringObj) < sizeof nullText_, "The null text has no room for its end.");
    auto* obj = new (upo_throwing_malloc(sizeof(StringObj) + byteCount + 1)) StringObj;
    obj->data()[byteCount] = 0;
    return obj;
}

const int StringObj::nullText_[2] = {};

std::uint32_t StringObj::hashCode(const char* text) {
    std::uint32_t h = 0;
    const auto* p = reinterpret_cast<const unsigned char*>(text);
    for (;;) {
        // Most characters take one byte.
        for (; *p - 1u < 0xBF; ++p) h = h * 33 + *p;
        if (!p[0] || !p[1]) return h;
        std::uint32_t c = (p[0] & 0x1Fu) << 6 | (p[1] & 0x3Fu);
        if (p[0] >= 0xE0) {
            if (!p[2]) return h;
            c = (c & 0x3FF) << 6 | (p[2] & 0x3Fu);
            ++p;
        }
        p += 2;
        h = h * 33 + c;
    }
}

void StringObj::release() { getUpoHeapManager().free(this); }

String::String(const char* bytes) : String(bytes, bytes ? std::strlen(bytes) : 0) {}

String::String(const char* bytes, std::size_t byteCount)
    : obj_(bytes ? StringObj::create(byteCount) : StringObj::nullStringObj()) {
    obj_->incrRefCount();
    if (bytes) std::memcpy(obj_->data(), bytes, byteCount);
}

String& String::operator=(const String& other) {
    other.obj_->incrRefCount();
    std::exchange(obj_, other.obj_)->decrRefCount();
    return *this;
}

String& String::operator=(String&& other) noexcept {
    std::swap(obj_, other.obj_);
    return *this;
}

bool String::operator==(const String& other) const {
    if (obj_ == other.obj_) return true;
    return isNull() == other.isNull() && std::strcmp(utf8(), other.utf8()) == 0;
}

bool String::operator==(const char* bytes) const {
    if (!bytes || isNull()) return !bytes && isNull();
    return std::strcmp(utf8(), bytes) == 0;
}

String operator+(const String& a, const String& b) {
    const std::size_t n = std::strlen(a.utf8());
    const std::size_t m = std::strlen(b.utf8());
    StringObj* text = StringObj::create(n + m);
    std::memcpy(text->data(), a.utf8(), n);
    std::memcpy(text->data() + n, b.utf8(), m);
    return String(text);
}

String::String(const wchar_t* text) : String() {
    if (!text) return;
    StringBuffer buffer(16);
    for (; static_cast<unsigned short>(*text); ++text) {
        buffer->utfAppend_(static_cast<unsigned short>(*text));
    }
    *this = buffer;
}

String::String(const char* bytes, const CharSet* charSet) : String() {
    if (!bytes) return;
    StringBuffer buffer(static_cast<int>(std::strlen(bytes)));
    for (;;) {
        unsigned short c1 = 0;
        unsigned short c2 = 0;
        int consumed = 0;
        // Offers one byte more each time. The set may look at all of them, but the text may end
        // right behind.
        for (int n = 1; n <= 8 && consumed == 0; ++n) {
            if (!charSet->toUnicode(bytes, n, c1, c2, consumed)) break;
        }
        if (consumed == 0) {
            throwException(Exception("String::String cannot decode the input string"));
        }
        if (c1 == 0) break;
        bytes += consumed;
        buffer->utfAppend_(c1);
        if (c2) buffer->utfAppend_(c2);
    }
    *this = buffer;
}

String::String(int n) : String(valueOf(n)) {}

namespace {

template <class... Args>
String numberText(Args... args) {
    char text[400];
    const auto result = std::to_chars(text, text + sizeof text, args...);
    return String(text, static_cast<std::size_t>(result.ptr - text));
}

}  // namespace

String String::valueOf(bool value) { return value ? "T" : "F"; }
String String::valueOf(char c) { return String(&c, c ? 1 : 0); }
String String::valueOf(short n) { return numberText(n); }
String String::valueOf(int n) { return numberText(n); }
String String::valueOf(unsigned int n) { return numberText(n); }
String String::valueOf(float x) {
    return numberText(static_cast<double>(x), std::chars_format::fixed, 6);
}
String String::valueOf(double x) { return numberText(x, std::chars_format::scientific, 6); }
String String::valueOf(long long n) { return numberText(n); }
String String::valueOf(unsigned long long n) { return numberText(n); }

String String::utfValueOf_(unsigned short c) {
    char text[4];
    const int n = UtfPackage::unicode2utf(text, c);
    return String(text, static_cast<std::size_t>(n));
}

Array<wchar_t> String::toUtf16() const {
    Array<wchar_t> units;
    units.ensureCapacity(std::strlen(utf8()) + 1);
    for (const char* p = utf8(); *p;) {
        int n;
        units.pushBack(static_cast<wchar_t>(UtfPackage::utf2unicode(p, n)));
        p += n;
    }
    units.pushBack(0);
    return units;
}

Array<char> String::toCharSet(const CharSet* charSet) const {
    Array<char> bytes;
    bytes.ensureCapacity(std::strlen(utf8()) + 1);
    unsigned short pending = 0;
    const auto put = [&](unsigned short c) {
        char scratch[8];
        int written = 0;
        charSet->fromUnicode(c, pending, scratch, sizeof scratch, written);
        if (written == 0 && pending == 0) {
            charSet->fromUnicode('?', pending, scratch, sizeof scratch, written);
        }
        for (int i = 0; i < written; ++i) bytes.pushBack(scratch[i]);
    };
    for (const char* p = utf8(); *p;) {
        int n;
        put(UtfPackage::utf2unicode(p, n));
        p += n;
    }
    // Half a pair that was left alone becomes a question mark.
    if (pending) put(0);
    const int end = bytes.size();
    put(0);
    if (bytes.size() <= end + 1) {
        // A 0 byte ends the text, even if the character set has no U+0000.
        bytes.resize(end);
        bytes.pushBack(0);
    }
    return bytes;
}

int String::length() const { return UtfPackage::utfStringLength(utf8()); }

bool String::startsWith(const String& prefix) const {
    return std::strncmp(utf8(), prefix.utf8(), std::strlen(prefix.utf8())) == 0;
}

bool String::endsWith(const String& suffix) const {
    const std::size_t n = std::strlen(utf8());
    const std::size_t m = std::strlen(suffix.utf8());
    return m <= n && std::memcmp(utf8() + n - m, suffix.utf8(), m) == 0;
}

unsigned short String::charAt(int index) const {
    return UtfPackage::utf2unicode(utf8() + UtfPackage::utfCharOffset(utf8(), index));
}

String String::substring(int from, int to) const {
    const int begin = UtfPackage::utfCharOffset(utf8(), from);
    const int end = UtfPackage::utfCharOffset(utf8(), to);
    return end <= begin ? String("")
                        : String(utf8() + begin, static_cast<std::size_t>(end - begin));
}

String String::substring(int from) const {
    return utf8() + UtfPackage::utfCharOffset(utf8(), from);
}

int String::indexOf(unsigned short c, int from) const {
    const int n = length();
    if (from == n) return -1;
    if (from < 0 || from > n) {
        QEL_THROW(IllegalArgumentException,
                  "Character index out of bounds:" + std::to_string(from));
    }
    const char* p = utf8() + UtfPackage::utfCharOffset(utf8(), from);
    for (int i = from; *p; ++i) {
        int bytes;
        const unsigned short found = UtfPackage::utf2unicode(p, bytes);
        if (found == 0) return -1;
        if (found == c) return i;
        p += bytes;
    }
    return -1;
}

int String::indexOf(const String& text, int from) const {
    if (text.isNull()) QEL_THROW(NullPointerException, "null string");
    const std::size_t n = std::strlen(text.utf8());
    const char* p = utf8();
    int i = 0;
    for (; i < from; ++i) {
        if (!*p) return -1;
        int bytes;
        UtfPackage::utf2unicode(p, bytes);
        p += bytes;
    }
    for (;; ++i) {
        if (std::strncmp(p, text.utf8(), n) == 0) return i;
        if (!*p) return -1;
        int bytes;
        UtfPackage::utf2unicode(p, bytes);
        p += bytes;
    }
}

int String::lastIndexOf(unsigned short c) const {
    const char* p = utf8() + std::strlen(utf8());
    for (int i = length() - 1; i >= 0; --i) {
        p -= UtfPackage::utfCharLengthLeft(p);
        const unsigned short found = UtfPackage::utf2unicode(p);
        if (found == 0) return -1;
        if (found == c) return i;
    }
    return -1;
}

int String::lastIndexOf(const String& text, int from) const {
    if (text.isNull()) QEL_THROW(NullPointerException, "null string");
    if (from < 0) return -1;
    int i = std::min(length() - text.length(), from);
    if (i < 0) return -1;
    const std::size_t n = std::strlen(text.utf8());
    const char* p = utf8() + UtfPackage::utfCharOffset(utf8(), i);
    while (std::strncmp(p, text.utf8(), n) != 0) {
        if (--i < 0) return -1;
        p -= UtfPackage::utfCharLengthLeft(p);
    }
    return i;
}

int String::lastIndexOf(const String& text) const { return lastIndexOf(text, length()); }

String String::trim() const {
    const char* begin = utf8();
    const char* end = begin + std::strlen(begin);
    int n;
    while (*begin && SyntaxTable::isUnicodeWhitespace(UtfPackage::utf2unicode(begin, n)))
        begin += n;
    while (end > begin) {
        const int m = UtfPackage::utfCharLengthLeft(end);
        if (!SyntaxTable::isUnicodeWhitespace(UtfPackage::utf2unicode(end - m))) break;
        end -= m;
    }
    if (begin == utf8() && !*end && !isNull()) return *this;
    return String(begin, static_cast<std::size_t>(end - begin));
}

namespace {

String mapBytes(const String& text, char first, char last, int change) {
    String mapped(text.utf8(), std::strlen(text.utf8()));
    // The text may be changed, since it is new and nobody else has it yet.
    for (char* p = const_cast<char*>(mapped.utf8()); *p; ++p) {
        if (*p >= first && *p <= last) *p = static_cast<char>(*p + change);
    }
    return mapped;
}

}  // namespace

String String::toLowerCase() const { return mapBytes(*this, 'A', 'Z', 'a' - 'A'); }
String String::toUpperCase() const { return mapBytes(*this, 'a', 'z', 'A' - 'a'); }

String String::toXml() const {
    StringBuffer xml(static_cast<int>(3 * std::strlen(utf8())));
    for (const char* p = utf8(); *p; ++p) {
        switch (*p) {
            case '"':
                xml->append("&quot;");
                break;
            case '&':
                xml->append("&amp;");
                break;
            case '<':
                xml->append("&lt;");
                break;
            case '>':
                xml->append("&gt;");
                break;
            default:
                xml->append(p, 1);
        }
    }
    return xml;
}

bool String::isstr(bool (*test)(unsigned short)) const {
    for (const char* p = utf8(); *p;) {
        int n;
        if (!test(UtfPackage::utf2unicode(p, n))) return false;
        p += n;
    }
    return true;
}

namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }

/// Reads a whole number. Values that are too large wrap.
template <class U>
bool parseInteger(const char* p, U& value) {
    const bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    value = 0;
    char examined = 0;
    for (; *p; ++p) {
        if (!isDigit(*p)) {
            // U+0000 ends the text like its real end.
            if (UtfPackage::utf2unicode(p)) examined = *p;
            break;
        }
        examined = *p;
        value = value * 10 + static_cast<U>(examined - '0');
    }
    if (negative) value = 0 - value;
    return isDigit(examined);
}

}  // namespace

bool String::getInteger(int& value) const {
    std::uint32_t wrapped;
    const bool isNumber = parseInteger(utf8(), wrapped);
    value = static_cast<int>(wrapped);
    return isNumber;
}

bool String::getLong(long long& value) const {
    unsigned long long wrapped;
    const bool isNumber = parseInteger(utf8(), wrapped);
    value = static_cast<long long>(wrapped);
    return isNumber;
}

bool String::getDouble(double& value) const {
    const char* p = utf8();
    const bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    value = 0.0;
    for (; isDigit(*p); ++p) value = value * 10 + (*p - '0');
    long long fractionDigits = 0;
    if (*p == '.') {
        for (++p; isDigit(*p); ++p, ++fractionDigits) value = value * 10 + (*p - '0');
    }
    long long exponent = 0;
    if (*p == 'E' || *p == 'e') {
        ++p;
        const bool small = *p == '-';
        if (small || *p == '+') ++p;
        for (; isDigit(*p); ++p) exponent = std::min(exponent * 10 + (*p - '0'), 1000000LL);
        if (small) exponent = -exponent;
    }
    // Without the check, 0 would be multiplied by a power that may be infinite, which gives
    // not-a-number.
    if (value != 0.0) value *= std::pow(10.0, static_cast<double>(exponent - fractionDigits));
    if (negative) value = -value;
    return *p == 0 || UtfPackage::utf2unicode(p) == 0;
}

void throwException(const String& message) { throwException(message.utf8()); }

const char* detail::messageText(const String& text) { return text.utf8(); }

}  // namespace QEL
