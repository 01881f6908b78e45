#pragma once

#include "base/Array.h"
#include "base/Ref.h"

namespace QEL {

/// Where bytes come from.
class IInputStream : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/IInputStream", RefObject)

public:
    /// Returns how many bytes were stored. 0 means that there is nothing now; for memory and files
    /// that is the end.
    virtual int read(char* buffer, int n) = 0;
    /// Returns how many bytes were skipped.
    virtual int skip(int n);
    /// How many bytes can be read without waiting.
    virtual int available() const = 0;
    /// Whether more bytes than `available` may still come.
    virtual bool isActive() const = 0;
    virtual void close() = 0;

    Array<char> read(int n);
};

}  // namespace QEL
