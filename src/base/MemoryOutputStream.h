#pragma once

#include "base/IInputStream.h"
#include "base/IOutputStream.h"
#include "base/os/linux/Mutex.h"
#include "base/os/linux/Signal.h"

namespace QEL {

/// A buffer between two threads: one writes and never has to wait, the other one reads. Grows when
/// it is full.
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
    /// Reads bytes. Throws when there are fewer, but more may still come.
    int read(char* buffer, int n);
    /// Waits until the bytes are there or the stream is closed.
    int readBlocking(char* buffer, int n);
    /// Makes room for so many further bytes.
    void resize(unsigned int extra);

private:
    bool closed_ = false;
    Array<char> storage_;
    Signal signal_;
    mutable Mutex mutex_;
    int readIndex_ = 0;
    int writeIndex_ = 0;
};

/// Reads from a memory output stream.
class MemoryOutputStreamReader : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryOutputStreamReader", IInputStream)

public:
    explicit MemoryOutputStreamReader(MemoryOutputStream* source) : source_(source) {}

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int available() const override { return source_->available(); }
    bool isActive() const override { return !closed_ && source_->isActive(); }
    void close() override { closed_ = true; }

private:
    bool closed_ = false;
    Ref<MemoryOutputStream> source_;
};

}  // namespace QEL
