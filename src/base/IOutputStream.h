/*
 * An interface for byte output: subclasses supply the three pure virtual operations, while the
 * overload for whole arrays isn't virtual.
 */
#pragma once

#include "base/Array.h"
#include "base/Ref.h"

namespace QEL {

/// Where bytes go.
class IOutputStream : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/IOutputStream", RefObject)

public:
    virtual void write(const char* bytes, unsigned int n) = 0;
    virtual void flush() = 0;
    virtual void close() = 0;

    void write(const Array<unsigned char>& bytes);
};

}  // namespace QEL
