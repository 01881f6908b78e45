#pragma once

#include "base/IInputStream.h"
#include "base/IOutputStream.h"
#include "base/os/linux/Mutex.h"
#include "base/os/linux/Signal.h"

namespace QEL {

/// A growing ring of bytes between a thread that writes and never waits and one that reads.
class MemoryOutputStream : public IOutputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryOutputStream", IOutputStream)

public:
    explicit MemoryOutputStream(unsigned int initialCapacity);

    using IOutputStream::write;
    void write(const char* bytes, unsigned int n) override;
    void flush() override {}
    void close() override;

    int available() const;
    bool isActive() const;
    /// Throws when fewer bytes are stored while more may come.
    int read(char* buffer, int n);
    /// Waits until the bytes are there or the stream is closed.
    int readBlocking(char* buffer, int n);
    /// Makes room for more bytes than are stored.
    void resize(unsigned int extra);

private:
    bool closed = false;
    Array<char> storage;
    Signal signal;
    mutable Mutex mutex;
    int readIndex = 0;
    int writeIndex = 0;
};

/// The reading end of a memory output stream.
class MemoryOutputStreamReader : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryOutputStreamReader", IInputStream)

public:
    explicit MemoryOutputStreamReader(MemoryOutputStream* source) : source(source) {}

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int available() const override { return source->available(); }
    bool isActive() const override { return !closed && source->isActive(); }
    void close() override { closed = true; }

private:
    bool closed = false;
    Ref<MemoryOutputStream> source;
};

}  // namespace QEL
