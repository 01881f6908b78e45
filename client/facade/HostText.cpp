#include "client/facade/HostText.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "base/CharSetProvider.h"
#include "base/UtfPackage.h"

using QEL::UtfPackage;

namespace {

unsigned int byteAt(const char* p, int i) { return static_cast<unsigned char>(p[i]); }
bool isContinuation(const char* p) { return (byteAt(p, 0) & 0xC0) == 0x80; }
bool isHighSurrogate(unsigned int c) { return c >= 0xD800 && c < 0xDC00; }
bool isLowSurrogate(unsigned int c) { return c >= 0xDC00 && c < 0xE000; }

/// The character of one to four bytes at p, which moves behind it.
unsigned int nextCharacter(const char*& p) {
    const unsigned int first = byteAt(p++, 0);
    if (first < 0x80) return first;
    const int restN = first < 0xC0 ? 0 : first < 0xE0 ? 1 : first < 0xF0 ? 2 : first < 0xF8 ? 3 : 0;
    unsigned int c = first & (0x3Fu >> restN);
    int n = 0;
    for (; n < restN && isContinuation(p); ++n) c = c << 6 | (byteAt(p++, 0) & 0x3F);
    static constexpr unsigned int kMin[] = {0, 0x80, 0x800, 0x10000};
    const bool isZero = c == 0 && restN == 1;  // Which modified UTF-8 writes with two bytes.
    if (restN > 0 && n == restN && (c >= kMin[restN] || isZero) && c < 0x110000) return c;
    while (isContinuation(p)) ++p;
    return '?';
}

/// The same in modified UTF-8, which has no more than 16 bits in one character.
unsigned int nextUnit(const char*& p) {
    const unsigned int c = nextCharacter(p);
    return c < 0x10000 ? c : '?';
}

/// Two surrogates in modified UTF-8 are one character.
unsigned int nextPair(const char*& p) {
    const unsigned int c = nextUnit(p);
    if (isHighSurrogate(c)) {
        const char* next = p;
        const unsigned int low = *next ? nextUnit(next) : 0;
        if (isLowSurrogate(low)) {
            p = next;
            return 0x10000 + ((c - 0xD800) << 10 | (low - 0xDC00));
        }
    }
    return isHighSurrogate(c) || isLowSurrogate(c) ? '?' : c;
}

void appendUnit(std::string& out, unsigned int unit) {
    char bytes[4];
    const int n = UtfPackage::unicode2utf(bytes, static_cast<unsigned short>(unit));
    out.append(bytes, static_cast<std::size_t>(n));
}

template <class Text>
auto* copyOf(const Text& text) {
    auto* const copy = new typename Text::value_type[text.size() + 1]{};
    std::copy(text.begin(), text.end(), copy);
    return copy;
}

}  // namespace

char* UTF16_to_ModifiedUTF8(const wchar_t* text) {
    std::string out;
    for (; *text; ++text) appendUnit(out, static_cast<unsigned int>(*text));
    return copyOf(out);
}

char* UTF8_to_ModifiedUTF8(const char* text) {
    std::string out;
    while (*text) {
        const unsigned int c = nextCharacter(text);
        if (c < 0x10000) {
            appendUnit(out, c);
        } else {
            appendUnit(out, 0xD800 + ((c - 0x10000) >> 10));
            appendUnit(out, 0xDC00 + (c & 0x3FF));
        }
    }
    return copyOf(out);
}

wchar_t* ModifiedUTF8_to_UTF16(const char* text) {
    std::wstring out;
    while (*text) out += static_cast<wchar_t>(nextUnit(text));
    return copyOf(out);
}

char* ModifiedUTF8_to_UTF8(const char* text) {
    std::string out;
    while (*text) {
        const unsigned int c = nextPair(text);
        if (c < 0x10000) {
            appendUnit(out, c);
            continue;
        }
        out += static_cast<char>(0xF0 | c >> 18);
        for (int shift = 12; shift >= 0; shift -= 6) {
            out += static_cast<char>(0x80 | (c >> shift & 0x3F));
        }
    }
    return copyOf(out);
}

char* ModifiedUTF8_to_MBCS(const char* text, const QEL::CharSet* charSet) {
    const auto size = static_cast<int>(std::strlen(text));
    auto out = std::make_unique<char[]>(static_cast<std::size_t>(size) + 1);
    for (int n = 0; *text && n < size;) {
        const unsigned int c = nextPair(text);
        if (c > 0xFFFF) {
            out[static_cast<std::size_t>(n++)] = '?';
            continue;
        }
        unsigned short state = 0;
        int written = 0;
        if (!charSet->fromUnicode(static_cast<unsigned short>(c), state, out.get() + n, size - n,
                                  written) ||
            written <= 0) {
            break;
        }
        n += written;
    }
    return out.release();
}

QEL::String toString(const char* text, const QEL::CharSet* charSet) {
    if (!charSet) return QEL::String(text);
    const std::unique_ptr<char[]> inside(UTF8_to_ModifiedUTF8(text));
    return QEL::String(inside.get());
}

std::string ORV::toHost(const QEL::String& text) {
    const std::unique_ptr<char[]> host(ModifiedUTF8_to_UTF8(text.utf8()));
    return host.get();
}

QEL::String ORV::fromHost(const char* text) {
    return ::toString(text, QEL::CharSetProvider::getUtf8CharSet().get());
}

std::string ORV::cutUtf8(std::string text, std::size_t maxBytes) {
    if (text.size() <= maxBytes) return text;
    while (maxBytes > 0 && isContinuation(&text[maxBytes])) --maxBytes;
    text.resize(maxBytes);
    return text;
}
