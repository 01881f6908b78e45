#pragma once

#include "base/IInputStream.h"

namespace QEL {

/// Reads a range of memory in place, or its own copy of an array.
class MemoryInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryInputStream", IInputStream)

public:
    /// The caller keeps the bytes alive.
    MemoryInputStream(const char* begin, const char* end) : position(begin), end(end) {}
    explicit MemoryInputStream(const Array<char>& bytes)
        : position(nullptr), end(nullptr), copy_(bytes) {
        position = copy_.begin();
        end = copy_.end();
    }
    static Ref<MemoryInputStream> construct(const char* begin, const char* end);

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int skip(int n) override;
    int available() const override { return static_cast<int>(end - position); }
    bool isActive() const override { return false; }
    void close() override { closed = true; }

private:
    const char* position;
    const char* end;
    bool closed = false;
    const Array<char> copy_;
};

}  // namespace QEL
