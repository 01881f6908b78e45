#pragma once

#include <cstdint>

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/IReader.h"

namespace QEL {

/// An encoding from a ".ucm" table. Never changes, so threads may share one.
class TableBasedCharSet : public CharSet {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/TableBasedCharSet", CharSet)

public:
    /// Reads the table. Characters above U+FFFF are left out.
    explicit TableBasedCharSet(IReader* reader);

    bool fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate, char* out,
                     int capacity, int& written) const override;
    bool toUnicode(const char* in, int length, unsigned short& c1, unsigned short& c2,
                   int& consumed) const override;

    /// Whether these bytes are the beginning of a character, but not all of it.
    virtual bool isTruePrefixOfCharacterByteString(const char* bytes, int length) const;

private:
    /// For each byte, what it leads to. 0: nothing. n > 0: level n. n < 0: the character -n - 1,
    /// which ends here.
    struct ByteStringTreeLevel {
        std::int32_t next[256] = {};
    };

    void map(unsigned unit, const char* bytes, int count, char mark);
    bool mapsAsciiToItself() const;

    int maxByteStringLength_ = 1;
    int rowLength_ = 2;
    int highestUnit_ = 0;
    Array<char> rows_;  // For each 16-bit character, the number of its bytes and the bytes.
    Array<ByteStringTreeLevel> levels_;
};

}  // namespace QEL
