/*
 * Declares a lookup table from 16-bit characters to syntax classes, along with fixed character
 * tests. To set up a table, choose a syntax first and then make exceptions with `setClassOf`,
 * because a syntax method resets the whole table. The static tests compare with fixed ranges and
 * don't depend on any table.
 */
#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"

namespace QEL {

/// Tells tokenizers what each character does. Tables that are set up may be shared by threads.
class SyntaxTable : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/SyntaxTable", RefObject)

public:
    enum CharClass : unsigned char {
        WhiteSpace = 1,
        Word = 2,
        RestOfLine = 3,
        Quote = 4,
        EndOfLine = 5,
        OpenGroup = 6,
        CloseGroup = 7,
        // Not assigned by the syntax methods here; it takes a `setClassOf`.
        Single = 8,
    };

    /// Calls this class's `defaultSyntax`. A derived class has to call its own in its constructor.
    SyntaxTable();

    // Makes everything a Word but "\n" and "\r", so even the space is a Word until a syntax
    // changes it.
    void resetSyntax();
    virtual void defaultSyntax();
    void tclListSyntax();
    // Only the double quote quotes here; the apostrophe and braces stay Words.
    void gsgSyntax();
    // Blanks are U+0000 to U+0020 without the line ends. The wide ones, such as U+3000, stay
    // Words.
    void plainSyntax();

    // Needs no range check: the table has 65536 entries, one for each value of c.
    unsigned char getClassOf(unsigned short c) const { return classes_[c]; }
    // Takes no lock, so changes belong before the table is shared.
    void setClassOf(unsigned short c, unsigned char charClass) { classes_[c] = charClass; }

    bool isBlank(const String& text) const;
    // True if each character has the class, hence also for an empty text.
    bool isUserClass(int charClass, const String& text) const;
    String trim(const String& text) const;

    static bool isUnicodeWhitespace(unsigned short c);
    static bool isANSIAscii(unsigned short c) { return c < 128; }
    static bool isANSICntrl(unsigned short c) { return c < 32 || c == 127; }
    static bool isANSIDigit(unsigned short c) { return c >= '0' && c <= '9'; }
    static bool isANSIODigit(unsigned short c) { return c >= '0' && c <= '7'; }
    static bool isANSIXDigit(unsigned short c) {
        return isANSIDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
    }
    static bool isANSILower(unsigned short c) { return c >= 'a' && c <= 'z'; }
    static bool isANSIUpper(unsigned short c) { return c >= 'A' && c <= 'Z'; }
    static bool isANSIAlpha(unsigned short c) { return isANSILower(c) || isANSIUpper(c); }
    static bool isANSIAlNum(unsigned short c) { return isANSIAlpha(c) || isANSIDigit(c); }
    static bool isANSIPrint(unsigned short c) { return c >= 32 && c <= 126; }
    static bool isANSIGraph(unsigned short c) { return c >= 33 && c <= 126; }
    static bool isANSIPunct(unsigned short c) { return isANSIPrint(c) && !isANSIAlNum(c); }
    static bool isANSISpace(unsigned short c) { return (c >= 9 && c <= 13) || c == 32; }
    // Judges a single character, not a number: those of "1e-5" pass, but so do those of "e..". An
    // upper-case 'E' doesn't.
    static bool isANSIDoubleDigit(unsigned short c) {
        return isANSIIntegerDigit(c) || c == 'e' || c == '.';
    }
    static bool isANSIIntegerDigit(unsigned short c) {
        return isANSIDigit(c) || c == '+' || c == '-';
    }

private:
    void setClasses(const char* chars, unsigned char charClass);
    void setBlanks(bool wideOnes);

    Array<unsigned char> classes_;
};

}  // namespace QEL
