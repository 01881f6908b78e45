#pragma once

namespace QEL {

/// The rules of modified UTF-8: 16-bit characters in one to three bytes, U+0000 as C0 80, so that
/// a text holds no 0 before its end.
class UtfPackage {
public:
    /// How many bytes the character at p has.
    static int utfCharLength(const char* p) {
        const auto b = static_cast<unsigned char>(*p);
        if (b < 0x80) return 1;
        if (b < 0xC0 || b >= 0xF0) malformed();
        return b >= 0xE0 ? 3 : 2;
    }
    /// How many bytes the character has that ends right before p.
    static int utfCharLengthLeft(const char* p);
    /// The byte at which a character begins. The index may equal the length of the text.
    static int utfCharOffset(const char* s, int index);
    static int utfStringLength(const char* s);
    static unsigned short utf2unicode(const char* p) {
        int length;
        return utf2unicode(p, length);
    }
    /// The character at p, 0 at the end. A text that is cut inside a character is malformed: its
    /// final 0 is never stepped over.
    static unsigned short utf2unicode(const char* p, int& length) {
        const auto* b = reinterpret_cast<const unsigned char*>(p);
        if (b[0] < 0x80) {
            length = 1;
            return b[0];
        }
        length = utfCharLength(p);
        if (!b[1] || (length == 3 && !b[2])) malformed();
        if (length == 2) return static_cast<unsigned short>((b[0] & 0x1F) << 6 | (b[1] & 0x3F));
        return static_cast<unsigned short>((b[0] & 0x0F) << 12 | (b[1] & 0x3F) << 6 |
                                           (b[2] & 0x3F));
    }
    /// Writes the character and a final 0, up to 4 bytes. Returns the length without the 0.
    static int unicode2utf(char* out, unsigned short c);

    [[noreturn]] static void malformed();
};

}  // namespace QEL
