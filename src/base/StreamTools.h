#pragma once

#include "base/IInputStream.h"
#include "base/IOutputStream.h"

namespace QEL {

class StreamTools {
public:
    /// Copies until a read gives less than was asked for. Neither stream is flushed or closed.
    static void feed(IInputStream* in, IOutputStream* out);
    /// All that the stream holds.
    static Array<char> readData(IInputStream* in, int sizeHint);
};

}  // namespace QEL
