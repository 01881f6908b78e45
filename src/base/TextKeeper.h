#pragma once

#include "base/String.h"

namespace QEL {

/// Holds texts by number, for good. A stream leaves to it those that it has read.
class TextKeeper {
public:
    /// The text's number. Null stands for the null String.
    virtual unsigned int keepText(const char* text) = 0;
    virtual String getKeptText(unsigned int number) const = 0;

protected:
    ~TextKeeper() = default;
};

}  // namespace QEL
