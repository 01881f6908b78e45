#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "base/String.h"
#include "base/StringBuffer.h"

namespace QEL {

/// Where text comes from, one 16-bit character after the other.
class IReader : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/IReader", RefObject)

public:
    /// The next character, or -1 at the end.
    virtual int read() = 0;
    /// Returns how many characters were stored.
    virtual int read(unsigned short* buffer, int n);
    virtual void close() = 0;

    /// The next line. Its end is always "\n", whatever it was in the text. After the last line, the
    /// null String.
    String getLine();

private:
    bool afterCarriageReturn_ = false;
    StringBuffer lineBuffer_{16};
};

class StringReader : public IReader {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StringReader", IReader)

public:
    /// Throws when the text is malformed.
    explicit StringReader(const String& text);
    static Ref<StringReader> construct(const String& text);

    using IReader::read;
    int read() override;
    void close() override {}

private:
    String text_;
    const char* next_;
};

/// A reader that can take characters back. They are read again first.
class PushbackReader : public IReader {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/PushbackReader", IReader)

public:
    PushbackReader(IReader* source, int size);
    static Ref<PushbackReader> construct(IReader* source) { return construct(source, 1); }
    static Ref<PushbackReader> construct(IReader* source, int size);

    int read() override;
    int read(unsigned short* buffer, int n) override;
    void close() override { source_->close(); }

    void unread(unsigned short c) { unread(&c, 1); }
    void unread(const unsigned short* chars, int n);
    void unread(const String& text);
    void unread(const Array<unsigned short>& chars) { unread(chars.data(), chars.size()); }

private:
    Ref<IReader> source_;
    Array<unsigned short> pushback_;
    int position_;
};

}  // namespace QEL
