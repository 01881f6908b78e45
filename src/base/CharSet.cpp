#include "base/CharSet.h"

namespace QEL {

namespace {

constexpr bool isHighSurrogate(unsigned short c) { return (c & 0xFC00) == 0xD800; }
constexpr bool isLowSurrogate(unsigned short c) { return (c & 0xFC00) == 0xDC00; }

}  // namespace

bool Utf8CharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                              int capacity, int& written) const {
    written = 0;
    if (pendingHighSurrogate) {
        if (capacity < 4) return true;
        const unsigned short high = pendingHighSurrogate;
        pendingHighSurrogate = 0;
        if (!isHighSurrogate(high) || !isLowSurrogate(c)) return false;
        const unsigned u = 0x10000u + ((high & 0x3FFu) << 10) + (c & 0x3FFu);
        out[0] = static_cast<char>(0xF0 | u >> 18);
        out[1] = static_cast<char>(0x80 | (u >> 12 & 0x3F));
        out[2] = static_cast<char>(0x80 | (u >> 6 & 0x3F));
        out[3] = static_cast<char>(0x80 | (u & 0x3F));
        written = 4;
        return true;
    }
    if (c < 0x80) {
        if (capacity < 1) return true;
        out[0] = static_cast<char>(c);
        written = 1;
    } else if (c < 0x800) {
        if (capacity < 2) return true;
        out[0] = static_cast<char>(0xC0 | c >> 6);
        out[1] = static_cast<char>(0x80 | (c & 0x3F));
        written = 2;
    } else {
        if (capacity < 3) return true;
        if (isHighSurrogate(c)) {
            pendingHighSurrogate = c;
            return true;
        }
        if (isLowSurrogate(c)) return false;
        out[0] = static_cast<char>(0xE0 | c >> 12);
        out[1] = static_cast<char>(0x80 | (c >> 6 & 0x3F));
        out[2] = static_cast<char>(0x80 | (c & 0x3F));
        written = 3;
    }
    return true;
}

bool Utf8CharSet::toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                            int& consumed) const {
    consumed = 0;
    c2 = 0;
    if (length < 1) return true;
    const auto* b = reinterpret_cast<const unsigned char*>(in);
    if (b[0] < 0x80) {
        c1 = b[0];
        consumed = 1;
        return true;
    }
    if (b[0] < 0xC0 || b[0] >= 0xF8) return false;
    const int needed = b[0] < 0xE0 ? 2 : b[0] < 0xF0 ? 3 : 4;
    // A 0 inside a sequence is the end of a text that was cut, never a part of it.
    for (int i = 1; i < needed && i < length; ++i) {
        if (b[i] == 0) return false;
    }
    if (length < needed) return true;
    if (needed == 2) {
        c1 = static_cast<unsigned short>((b[0] & 0x1F) << 6 | (b[1] & 0x3F));
    } else if (needed == 3) {
        c1 = static_cast<unsigned short>((b[0] & 0x0F) << 12 | (b[1] & 0x3F) << 6 | (b[2] & 0x3F));
    } else {
        const unsigned u =
            (b[0] & 0x07u) << 18 | (b[1] & 0x3Fu) << 12 | (b[2] & 0x3Fu) << 6 | (b[3] & 0x3Fu);
        c1 = static_cast<unsigned short>(0xD800 | ((u - 0x10000) >> 10 & 0x3FF));
        c2 = static_cast<unsigned short>(0xDC00 | (u & 0x3FF));
    }
    consumed = needed;
    return true;
}

bool Latin1CharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                                int capacity, int& written) const {
    pendingHighSurrogate = 0;
    written = 0;
    if (capacity < 1) return true;
    if (c > 0xFF) return false;
    out[0] = static_cast<char>(c);
    written = 1;
    return true;
}

bool Latin1CharSet::toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                              int& consumed) const {
    c2 = 0;
    consumed = 0;
    if (length < 1) return true;
    c1 = static_cast<unsigned char>(in[0]);
    consumed = 1;
    return true;
}

bool Utf16LeCharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                                 int capacity, int& written) const {
    pendingHighSurrogate = 0;
    written = 0;
    if (capacity < 2) return true;
    out[0] = static_cast<char>(c & 0xFF);
    out[1] = static_cast<char>(c >> 8);
    written = 2;
    return true;
}

bool Utf16LeCharSet::toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                               int& consumed) const {
    c2 = 0;
    consumed = 0;
    if (length < 2) return true;
    const auto* b = reinterpret_cast<const unsigned char*>(in);
    c1 = static_cast<unsigned short>(b[0] | b[1] << 8);
    consumed = 2;
    return true;
}

bool Utf16BeCharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                                 int capacity, int& written) const {
    pendingHighSurrogate = 0;
    written = 0;
    if (capacity < 2) return true;
    out[0] = static_cast<char>(c >> 8);
    out[1] = static_cast<char>(c & 0xFF);
    written = 2;
    return true;
}

bool Utf16BeCharSet::toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                               int& consumed) const {
    c2 = 0;
    consumed = 0;
    if (length < 2) return true;
    const auto* b = reinterpret_cast<const unsigned char*>(in);
    c1 = static_cast<unsigned short>(b[0] << 8 | b[1]);
    consumed = 2;
    return true;
}

bool Utf16AsAsciiCharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate,
                                      char* out, int capacity, int& written) const {
    pendingHighSurrogate = 0;
    written = 0;
    if (capacity < 5) return true;
    if (c >= 0x80) {
        out[written++] = '\\';
        for (int shift = 12; shift >= 0; shift -= 4) {
            out[written++] = "0123456789abcdef"[c >> shift & 15];
        }
        return true;
    }
    if (c == '\\') out[written++] = '\\';
    out[written++] = static_cast<char>(c);
    return true;
}

bool Utf16AsAsciiCharSet::toUnicode(const char* in, int length, unsigned short& c1,
                                    unsigned short& c2, int& consumed) const {
    c2 = 0;
    consumed = 0;
    if (length < 1) return true;
    if (in[0] != '\\') {
        c1 = static_cast<unsigned char>(in[0]);
        consumed = 1;
        return true;
    }
    if (length < 2) return true;
    if (in[1] == '\\') {
        c1 = '\\';
        consumed = 2;
        return true;
    }
    unsigned value = 0;
    bool good = true;
    for (int i = 1; i < 5; ++i) {
        if (i == length) return true;
        const char d = in[i];
        if (d == 0) return false;  // The text was cut.
        const int digit = d >= '0' && d <= '9' ? d - '0' : d >= 'a' && d <= 'f' ? d - 'a' + 10 : -1;
        good = good && digit >= 0;
        value = value << 4 | static_cast<unsigned>(digit & 15);
    }
    c1 = good ? static_cast<unsigned short>(value) : 0xFFFD;
    consumed = 5;
    return true;
}

}  // namespace QEL
