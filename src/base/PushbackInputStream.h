#pragma once

#include "base/IInputStream.h"

namespace QEL {

/// A stream that can take bytes back. They are read again first.
class PushbackInputStream : public IInputStream {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/PushbackInputStream", IInputStream)

public:
    PushbackInputStream(IInputStream* source, int capacity);
    static Ref<PushbackInputStream> construct(IInputStream* source);
    static Ref<PushbackInputStream> construct(IInputStream* source, int capacity);

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int skip(int n) override;
    int available() const override;
    bool isActive() const override { return source_->isActive(); }
    void close() override { source_->close(); }

    void unread(const char* bytes, int n);
    void unread(const Array<char>& bytes) { unread(bytes.data(), bytes.size()); }

private:
    Ref<IInputStream> source_;
    Array<char> storage_;
    int position_;  // The index of the next byte that was put back. The size when there is none.
};

}  // namespace QEL
