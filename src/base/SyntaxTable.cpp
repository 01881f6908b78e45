/*
 * Fills and queries a table with one class for each 16-bit character. Each syntax method starts
 * over with `resetSyntax` and then overwrites entries, so later calls win and earlier changes are
 * lost. The text queries decode modified UTF-8 and look up each character.
 */
#include "base/SyntaxTable.h"

#include <cstring>

#include "base/UtfPackage.h"

namespace QEL {

SyntaxTable::SyntaxTable() : classes_(65536) { SyntaxTable::defaultSyntax(); }

void SyntaxTable::resetSyntax() {
    // Works since a class takes a single byte.
    std::memset(classes_.data(), Word, static_cast<std::size_t>(classes_.size()));
    setClasses("\n\r", EndOfLine);
}

void SyntaxTable::setClasses(const char* chars, unsigned char charClass) {
    // Goes byte by byte without decoding, so `chars` has to be ASCII.
    for (; *chars; ++chars) classes_[static_cast<unsigned char>(*chars)] = charClass;
}

void SyntaxTable::setBlanks(bool wideOnes) {
    for (int c = 0; c <= 32; ++c) classes_[c] = WhiteSpace;
    if (wideOnes) classes_[0x2028] = classes_[0x2029] = classes_[0x3000] = WhiteSpace;
    // The loop has turned both line ends into WhiteSpace; this restores them.
    setClasses("\n\r", EndOfLine);
}

void SyntaxTable::defaultSyntax() {
    tclListSyntax();
    setClasses("/", RestOfLine);
}

void SyntaxTable::tclListSyntax() {
    resetSyntax();
    setBlanks(true);
    setClasses("'\"", Quote);
    setClasses("{", OpenGroup);
    setClasses("}", CloseGroup);
}

void SyntaxTable::gsgSyntax() {
    resetSyntax();
    setBlanks(true);
    setClasses("\"", Quote);
    setClasses("/", RestOfLine);
}

void SyntaxTable::plainSyntax() {
    resetSyntax();
    setBlanks(false);
}

// An empty text counts as blank.
bool SyntaxTable::isBlank(const String& text) const {
    for (const char* p = text.utf8(); *p;) {
        int n;
        const unsigned char charClass = classes_[UtfPackage::utf2unicode(p, n)];
        if (charClass != WhiteSpace && charClass != EndOfLine) return false;
        p += n;
    }
    return true;
}

bool SyntaxTable::isUserClass(int charClass, const String& text) const {
    for (const char* p = text.utf8(); *p;) {
        int n;
        if (classes_[UtfPackage::utf2unicode(p, n)] != charClass) return false;
        p += n;
    }
    return true;
}

// Strips line ends as well as blanks. In a text of blanks only, `begin` reaches `end`, the second
// loop doesn't start and the result is empty.
String SyntaxTable::trim(const String& text) const {
    const auto isBlankAt = [&](const char* p, int& n) {
        const unsigned char charClass = classes_[UtfPackage::utf2unicode(p, n)];
        return charClass == WhiteSpace || charClass == EndOfLine;
    };
    const char* begin = text.utf8();
    const char* end = begin + std::strlen(begin);
    int n;
    while (*begin && isBlankAt(begin, n)) begin += n;
    while (end > begin && isBlankAt(end - UtfPackage::utfCharLengthLeft(end), n)) end -= n;
    return String(begin, static_cast<std::size_t>(end - begin));
}

// Doesn't consult the table. Unlike `setBlanks`, it leaves out U+0000 to U+0008 and takes in
// U+2000 to U+200B.
bool SyntaxTable::isUnicodeWhitespace(unsigned short c) {
    return (c >= 0x09 && c <= 0x0D) || (c >= 0x1C && c <= 0x20) || (c >= 0x2000 && c <= 0x200B) ||
           c == 0x2028 || c == 0x2029 || c == 0x3000;
}

}  // namespace QEL
