#include "base/UtfPackage.h"

#include <cstdint>
#include <cstring>

#include "base/Exception.h"

namespace QEL {

void UtfPackage::malformed() {
    throwException(UTFDataFormatException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
}

int UtfPackage::utfCharLengthLeft(const char* p) {
    const auto* b = reinterpret_cast<const unsigned char*>(p);
    if (b[-1] < 0x80) return 1;
    // Looks at the nearer byte first, since the farther one may lie before the text.
    if (b[-2] >= 0xC0 && b[-2] < 0xE0) return 2;
    if (b[-2] >= 0x80 && b[-2] < 0xC0 && b[-3] >= 0xE0 && b[-3] < 0xF0) return 3;
    malformed();
}

int UtfPackage::utfCharOffset(const char* s, int index) {
    int offset = 0;
    int count = 0;
    while (count < index && s[offset]) {
        int length;
        utf2unicode(s + offset, length);
        offset += length;
        ++count;
    }
    if (index < 0 || index > count) {
        throwException(
            StringIndexOutOfBoundsException(__LINE__, detail::SourcePath(__FILE__).text, nullptr));
    }
    return offset;
}

int UtfPackage::utfStringLength(const char* s) {
    if (!s) return 0;
    const char* const begin = s;
    // Takes eight bytes at a time, since most texts are pure ASCII.
    for (std::size_t left = std::strlen(s); left >= sizeof(std::uint64_t);
         left -= sizeof(std::uint64_t), s += sizeof(std::uint64_t)) {
        std::uint64_t word;
        std::memcpy(&word, s, sizeof word);
        if (word & 0x8080808080808080u) break;
    }
    int count = static_cast<int>(s - begin);
    int expected = 0;
    for (; *s; ++s) {
        const auto b = static_cast<unsigned char>(*s);
        if (b < 0x80) {
            if (expected) malformed();
            ++count;
        } else if (b < 0xC0) {
            if (!expected) malformed();
            if (--expected == 0) ++count;
        } else {
            if (expected || b >= 0xF0) malformed();
            expected = b >= 0xE0 ? 2 : 1;
        }
    }
    if (expected) malformed();
    return count;
}

int UtfPackage::unicode2utf(char* out, unsigned short c) {
    char* end = out;
    if (c >= 0x800) {
        *end++ = static_cast<char>(0xE0 | c >> 12);
        *end++ = static_cast<char>(0x80 | (c >> 6 & 0x3F));
        *end++ = static_cast<char>(0x80 | (c & 0x3F));
    } else if (c >= 0x80 || c == 0) {
        *end++ = static_cast<char>(0xC0 | c >> 6);
        *end++ = static_cast<char>(0x80 | (c & 0x3F));
    } else {
        *end++ = static_cast<char>(c);
    }
    *end = 0;
    return static_cast<int>(end - out);
}

}  // namespace QEL
