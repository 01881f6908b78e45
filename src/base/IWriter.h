#pragma once

#include "base/Ref.h"
#include "base/String.h"
#include "base/StringBuffer.h"

namespace QEL {

/// Where text goes.
class IWriter : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/IWriter", RefObject)

public:
    /// Writes modified UTF-8.
    virtual void write(const char* text) = 0;
    /// Writes a single character, of which only the low 16 bits count.
    virtual void write(wchar_t c) = 0;
    /// Has all text written to its final place.
    virtual void flush() = 0;
    virtual void close() = 0;
};

/// Writes "(nul)" for the null String.
IWriter& operator<<(IWriter& w, const String& text);
IWriter& operator<<(IWriter& w, const StringBuffer& text);
IWriter& operator<<(IWriter& w, const char* text);
IWriter& operator<<(IWriter& w, int n);
IWriter& operator<<(IWriter& w, float x);

/// Collects text.
class StringWriter : public IWriter {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StringWriter", IWriter)

public:
    static Ref<StringWriter> construct();

    void write(const char* text) override;
    void write(wchar_t c) override;
    void flush() override {}
    void close() override {}
    String toString() const override;

private:
    StringBuffer text_{16};
};

/// Discards all text.
class NullWriter : public IWriter {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/NullWriter", IWriter)

public:
    /// Lives as long as the process.
    static Ref<NullWriter> getSingleton();

    void write(const char*) override {}
    void write(wchar_t) override {}
    void flush() override {}
    void close() override {}
};

}  // namespace QEL
