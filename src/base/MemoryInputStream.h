#pragma once

#include "base/IInputStream.h"

namespace QEL {

/// Reads a range of memory in place, or its own copy of an array.
class MemoryInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/MemoryInputStream", IInputStream)

public:
    /// Reads from here to there. The caller keeps the bytes alive.
    MemoryInputStream(const char* begin, const char* end) : position_(begin), end_(end) {}
    explicit MemoryInputStream(const Array<char>& bytes)
        : position_(nullptr), end_(nullptr), copy_(bytes) {
        position_ = copy_.begin();
        end_ = copy_.end();
    }
    static Ref<MemoryInputStream> construct(const char* begin, const char* end);

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int skip(int n) override;
    int available() const override { return static_cast<int>(end_ - position_); }
    bool isActive() const override { return false; }
    void close() override { closed_ = true; }

private:
    const char* position_;
    const char* end_;
    bool closed_ = false;
    const Array<char> copy_;
};

}  // namespace QEL
