#pragma once

#include "base/Ref.h"

namespace QEL {

/// Converts 16-bit characters to and from the bytes of an encoding, one at a time. Stateless: half
/// a surrogate pair waits in the caller's variable.
class CharSet : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/CharSet", RefObject)

public:
    /// Writes one character. When `written` is 0 and no half of a pair is waiting, the character
    /// can't be written or there is no room for it.
    virtual bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                             int capacity, int& written) const = 0;
    /// Decodes the first character into c1. c2 is its low surrogate, or 0. Returns false for
    /// malformed bytes. When more bytes are needed, returns true and sets `consumed` to 0.
    virtual bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                           int& consumed) const = 0;
    /// Whether bytes below 0x80 are the ASCII characters themselves.
    bool isAsciiTransparent() const { return asciiTransparent_; }

protected:
    bool asciiTransparent_ = false;
};

class Utf8CharSet : public CharSet {
public:
    Utf8CharSet() { asciiTransparent_ = true; }
    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;
};

/// ISO-8859-1, whose bytes are the first 256 characters.
class Latin1CharSet : public CharSet {
public:
    Latin1CharSet() { asciiTransparent_ = true; }
    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;
};

class Utf16LeCharSet : public CharSet {
public:
    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;
};

class Utf16BeCharSet : public CharSet {
public:
    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;
};

/// Seven-bit text in which characters from U+0080 on are a backslash and four hexadecimal digits.
class Utf16AsAsciiCharSet : public CharSet {
public:
    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;
};

}  // namespace QEL
