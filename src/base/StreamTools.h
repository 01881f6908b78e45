#pragma once

#include "base/IInputStream.h"
#include "base/IOutputStream.h"

namespace QEL {

class StreamTools {
public:
    /// Copies a stream until a read gives fewer bytes than were asked for. Neither stream is
    /// flushed or closed.
    static void feed(IInputStream* in, IOutputStream* out);
    /// Reads all that a stream has.
    static Array<char> readData(IInputStream* in, int sizeHint);
};

}  // namespace QEL
