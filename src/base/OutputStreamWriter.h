#pragma once

#include <atomic>

#include "base/CharSet.h"
#include "base/IOutputStream.h"
#include "base/IWriter.h"

namespace QEL {

/// Encodes text onto a byte stream. What the set lacks, and bytes that are no text, become "?".
class OutputStreamWriter : public IWriter {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/OutputStreamWriter", IWriter)

public:
    OutputStreamWriter(IOutputStream* stream, const CharSet* charSet);
    static Ref<OutputStreamWriter> construct(IOutputStream* stream, const CharSet* charSet);

    void write(const char* text) override;
    void write(wchar_t c) override;
    void flush() override { stream_->flush(); }
    void close() override { stream_->close(); }
    String toString() const override;

private:
    /// Writes a character into `out`. Returns the number of bytes.
    int encode(unsigned short c, unsigned short& pair, char* out, int capacity) const;

    Ref<IOutputStream> stream_;
    Ref<const CharSet> charSet_;
    bool ascii_;
    /// The first half of a surrogate pair, while the second one is still to come. Atomic, since
    /// threads share the writers of the log.
    std::atomic<unsigned short> pairState_{0};
};

/// A writer that flushes after every write.
class AutoFlushingWriter : public IWriter {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/AutoFlushingWriter", IWriter)

public:
    explicit AutoFlushingWriter(IWriter* target) : target_(target) {}
    static Ref<AutoFlushingWriter> construct(IWriter* target);

    void write(const char* text) override;
    void write(wchar_t c) override;
    void flush() override {}
    void close() override { target_->close(); }
    String toString() const override;

private:
    Ref<IWriter> target_;
};

/// A writer that passes everything on to two others.
class DuplicatingWriter : public IWriter {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/DuplicatingWriter", IWriter)

public:
    DuplicatingWriter(IWriter* first, IWriter* second) : first_(first), second_(second) {}
    static Ref<DuplicatingWriter> construct(IWriter* first, IWriter* second);

    void write(const char* text) override;
    void write(wchar_t c) override;
    void flush() override;
    void close() override;
    String toString() const override;

private:
    Ref<IWriter> first_;
    Ref<IWriter> second_;
};

/// Writes to standard output, which is never closed.
class StdOutStream : public IOutputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/StdOutStream", IOutputStream)

public:
    static Ref<StdOutStream> getSingleton();

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override;
    void flush() override;
    void close() override { flush(); }
};

class StdOutWriter {
public:
    static Ref<IWriter> construct(const CharSet* charSet);
};

}  // namespace QEL
