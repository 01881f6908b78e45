#pragma once

namespace QEL {

/// Classes of characters in XML 1.0, for single 16-bit units. Surrogates belong only to `isChar`.
class Syntax {
public:
    /// True for all units, even those that XML forbids.
    static bool isChar(unsigned short) { return true; }
    static bool isWhiteSpace(unsigned short c) {
        return c == ' ' || c == '\t' || c == '\r' || c == '\n';
    }
    static bool isBaseChar(unsigned short c);
    static bool isIdeographic(unsigned short c);
    static bool isLetter(unsigned short c) { return isIdeographic(c) || isBaseChar(c); }
    static bool isDigit(unsigned short c);
    static bool isCombiningChar(unsigned short c);
    static bool isExtender(unsigned short c);
};

}  // namespace QEL
