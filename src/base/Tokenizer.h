#pragma once

#include "base/Array.h"
#include "base/IReader.h"
#include "base/StringBuffer.h"
#include "base/StringCharacterIterator.h"
#include "base/SyntaxTable.h"

namespace QEL {

/// Cuts text into tokens by the classes of its characters.
class Tokenizer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/Tokenizer", RefObject)

public:
    static constexpr int kEndOfInput = -1;
    static constexpr int kWord = -3;
    static constexpr int kEndOfLine = 10;

    Tokenizer() : Tokenizer(Ref<SyntaxTable>(new SyntaxTable).get()) {}
    explicit Tokenizer(SyntaxTable* table) : syntax_(table) {}

    /// The next character, or 0 at the end.
    virtual unsigned short getChar() = 0;

    /// Reads a token without its quotes and outer braces. Returns its type.
    int nextToken();
    /// Reads a token but leaves its quotes in. A quote behind a backslash doesn't count.
    int nextLexeme();
    bool isWhitespace();
    void constructLexemeArray(Array<String>& out);

    int getTokenType() const { return tokenType_; }
    String getLexeme() const { return lexeme_; }
    void setEolIsSignificant(bool value) { eolIsSignificant_ = value; }

    static Array<String> constructStringArray(const String& text);
    static Array<String> constructStringArray(const String& text, unsigned short separator);

protected:
    int tokenType_ = kEndOfLine;
    StringBuffer lexeme_{16};
    Ref<SyntaxTable> syntax_;
    bool eolIsSignificant_ = true;
    unsigned short peekedChar_ = 0;
    bool hasPeekedChar_ = false;
    unsigned short previousChar_ = 0;

private:
    unsigned short readChar();
    void putBack(unsigned short c);
    void append(unsigned short c) { lexeme_->utfAppend_(c); }
};

class StringTokenizer : public Tokenizer {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StringTokenizer", Tokenizer)

public:
    explicit StringTokenizer(const String& text) : characters_(new StringCharacterIterator(text)) {}
    StringTokenizer(const String& text, SyntaxTable* table)
        : Tokenizer(table), characters_(new StringCharacterIterator(text)) {}

    unsigned short getChar() override;
    /// Begins anew with another text.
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
