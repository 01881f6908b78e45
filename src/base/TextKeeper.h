#pragma once

#include "base/String.h"

namespace QEL {

/// Holds texts for good, by number. A stream can leave the texts that it reads to it.
class TextKeeper {
public:
    /// Adds a text and returns its number. Null stands for the null String.
    virtual unsigned int keepText(const char* text) = 0;
    virtual String getKeptText(unsigned int number) const = 0;

protected:
    ~TextKeeper() = default;
};

}  // namespace QEL
