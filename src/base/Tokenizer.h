#pragma once

#include "base/Array.h"
#include "base/IReader.h"
#include "base/StringBuffer.h"
#include "base/SyntaxTable.h"

namespace QEL {

/// Cuts text into tokens by the classes of its characters.
class Tokenizer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Tokenizer", RefObject)

public:
    static constexpr int kEndOfInput = -1;
    static constexpr int kWord = -3;
    static constexpr int kEndOfLine = 10;

    Tokenizer() : Tokenizer(new SyntaxTable) {}
    explicit Tokenizer(SyntaxTable* table) : syntax(table) {}

    /// The next character, or 0 at the end.
    virtual unsigned short getChar() = 0;

    /// Reads a token without its quotes and outer braces. Returns its type.
    int nextToken();
    /// Reads a token that keeps its quotes; a backslash before a quote hides it.
    int nextLexeme();
    bool isWhitespace();
    void constructLexemeArray(Array<String>& out);

    int getTokenType() const { return tokenType; }
    String getLexeme() const { return lexeme; }
    void setEolIsSignificant(bool value) { eolIsSignificant = value; }

    static Array<String> constructStringArray(const String& text);
    static Array<String> constructStringArray(const String& text, unsigned short separator);

protected:
    int tokenType = kEndOfLine;
    StringBuffer lexeme{16};
    Ref<SyntaxTable> syntax;
    bool eolIsSignificant = true;
    unsigned short peekedChar = 0;
    bool hasPeekedChar = false;
    unsigned short previousChar = 0;

private:
    unsigned short readChar();
    void putBack(unsigned short c);
    void append(unsigned short c) { lexeme->utfAppend_(c); }
};

class StringTokenizer : public Tokenizer {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StringTokenizer", Tokenizer)

public:
    explicit StringTokenizer(const String& text) : characters_(new StringCharacterIterator(text)) {}
    StringTokenizer(const String& text, SyntaxTable* table)
        : Tokenizer(table), characters_(new StringCharacterIterator(text)) {}

    unsigned short getChar() override;
    /// Goes on with another text.
    void reset(const String& text);

private:
    Ref<StringCharacterIterator> characters_;
};

class StreamTokenizer : public Tokenizer {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StreamTokenizer", Tokenizer)

public:
    StreamTokenizer(IReader* reader, SyntaxTable* table) : Tokenizer(table), reader_(reader) {}

    unsigned short getChar() override;

private:
    Ref<IReader> reader_;
};

}  // namespace QEL
