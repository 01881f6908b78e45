#include "base/Tokenizer.h"

#include "base/Exception.h"
#include "base/UtfPackage.h"

namespace QEL {

unsigned short Tokenizer::readChar() {
    if (!hasPeekedChar_) return getChar();
    hasPeekedChar_ = false;
    return peekedChar_;
}

void Tokenizer::putBack(unsigned short c) {
    peekedChar_ = c;
    hasPeekedChar_ = true;
}

int Tokenizer::nextToken() {
    enum { Plain, RestOfLine, Quoted, Group } state = Plain;
    lexeme_->setLength(0);
    tokenType_ = 0;
    bool begun = false;
    int depth = 0;
    unsigned short quote = 0;
    for (;;) {
        const unsigned short c = readChar();
        const unsigned short before = previousChar_;
        previousChar_ = c;
        if (c == 0) {
            // At the end of the text, a token ends even if a quote or brace is still open.
            if (begun) return tokenType_ = kWord;
            return tokenType_ = kEndOfInput;
        }
        const unsigned char charClass = syntax_->getClassOf(c);
        if (state == Quoted) {
            if (charClass != SyntaxTable::Quote) {
                append(c);
                continue;
            }
            if (depth > 0) append(c);
            if (c == quote) state = depth > 0 ? Group : Plain;
            continue;
        }
        if ((state == Group && charClass != SyntaxTable::Quote &&
             charClass != SyntaxTable::OpenGroup && charClass != SyntaxTable::CloseGroup) ||
            (state == RestOfLine && charClass != SyntaxTable::EndOfLine)) {
            append(c);
            begun = true;
            continue;
        }
        switch (charClass) {
            case SyntaxTable::WhiteSpace:
                if (begun) return tokenType_ = kWord;
                break;
            case SyntaxTable::Word:
                append(c);
                begun = true;
                break;
            case SyntaxTable::RestOfLine:
                if (begun) return tokenType_ = kWord;
                state = RestOfLine;
                break;
            case SyntaxTable::Quote:
                if (depth > 0) append(c);
                quote = c;
                state = Quoted;
                begun = true;
                break;
            case SyntaxTable::EndOfLine:
                if (c == '\n' && before == '\r') break;
                state = Plain;
                if (begun) {
                    putBack(c);
                    return tokenType_ = kWord;
                }
                if (eolIsSignificant_) return tokenType_ = kEndOfLine;
                break;
            case SyntaxTable::OpenGroup:
                if (depth > 0) append(c);
                ++depth;
                state = Group;
                begun = true;
                break;
            case SyntaxTable::CloseGroup:
                if (depth == 0) QEL_THROW(ParseException, "Unmatched close brace.");
                if (--depth == 0) return tokenType_ = kWord;
                append(c);
                break;
            case SyntaxTable::Single:
                if (begun) {
                    putBack(c);
                } else {
                    append(c);
                }
                return tokenType_ = kWord;
            default:
                throwException(NotImplementedException(nullptr));
        }
    }
}

int Tokenizer::nextLexeme() {
    lexeme_->setLength(0);
    tokenType_ = 0;
    unsigned short quote = 0;
    for (;;) {
        const unsigned short c = readChar();
        const unsigned short before = previousChar_;
        previousChar_ = c;
        const bool begun = lexeme_->getByteLength() > 0;
        if (c == 0) return tokenType_ = begun ? kWord : kEndOfInput;
        const int charClass = before == '\\' ? int{SyntaxTable::Word} : syntax_->getClassOf(c);
        if (quote) {
            if (charClass != SyntaxTable::Quote) {
                append(c);
            } else if (c == quote) {
                append(c);
                return tokenType_ = kWord;
            }
            continue;
        }
        switch (charClass) {
            case SyntaxTable::WhiteSpace:
                if (!begun) break;
                putBack(c);
                return tokenType_ = kWord;
            case SyntaxTable::Word:
                append(c);
                break;
            case SyntaxTable::Quote:
                if (begun) {
                    putBack(c);
                    return tokenType_ = kWord;
                }
                append(c);
                quote = c;
                break;
            case SyntaxTable::EndOfLine:
                if (c == '\n' && before == '\r') break;
                if (begun) {
                    putBack(c);
                    return tokenType_ = kWord;
                }
                if (eolIsSignificant_) return tokenType_ = kEndOfLine;
                break;
            case SyntaxTable::Single:
                if (begun) {
                    putBack(c);
                } else {
                    append(c);
                }
                return tokenType_ = kWord;
            default:
                throwException(NotImplementedException(nullptr));
        }
    }
}

bool Tokenizer::isWhitespace() {
    if (!hasPeekedChar_) putBack(getChar());
    return syntax_->getClassOf(peekedChar_) == SyntaxTable::WhiteSpace;
}

void Tokenizer::constructLexemeArray(Array<String>& out) {
    int type;
    do {
        type = nextLexeme();
        out.pushBack(lexeme_);
    } while (type != kEndOfInput);
}

namespace {

template <class IsSeparator>
Array<String> split(const String& text, IsSeparator isSeparator) {
    if (text.isNull()) QEL_THROW(NullPointerException, "String is null");
    Array<String> pieces;
    const char* begin = text.utf8();
    for (const char* p = begin;;) {
        int n;
        const unsigned short c = UtfPackage::utf2unicode(p, n);
        if (c == 0 || isSeparator(c)) {
            if (p > begin) pieces.pushBack(String(begin, static_cast<std::size_t>(p - begin)));
            if (c == 0) return pieces;
            begin = p + n;
        }
        p += n;
    }
}

}  // namespace

Array<String> Tokenizer::constructStringArray(const String& text) {
    return split(text, SyntaxTable::isUnicodeWhitespace);
}

Array<String> Tokenizer::constructStringArray(const String& text, unsigned short separator) {
    return split(text, [separator](unsigned short c) { return c == separator; });
}

unsigned short StringTokenizer::getChar() {
    const unsigned short c = characters_->current();
    characters_->next();
    return c;
}

void StringTokenizer::reset(const String& text) {
    characters_ = new StringCharacterIterator(text);
    previousChar_ = ' ';
    hasPeekedChar_ = false;
}

unsigned short StreamTokenizer::getChar() {
    const int c = reader_->read();
    return c < 0 ? 0 : static_cast<unsigned short>(c);
}

}  // namespace QEL
