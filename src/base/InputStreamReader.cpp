/*
 * Decodes a byte stream into 16-bit units, one per call, by offering the character set a growing
 * run of bytes until it yields a character.
 */
#include "base/InputStreamReader.h"

#include <utility>

#include "base/Exception.h"

namespace QEL {

InputStreamReader::InputStreamReader(IInputStream* stream, const CharSet* charSet)
    : stream_(stream), charSet_(charSet), ascii_(charSet->isAsciiTransparent()) {}

Ref<InputStreamReader> InputStreamReader::construct(IInputStream* stream, const CharSet* charSet) {
    return new InputStreamReader(stream, charSet);
}

int InputStreamReader::read() {
    // The second unit of a character that took two; 0 means that none is waiting.
    if (pendingSecond_) return std::exchange(pendingSecond_, 0);
    char bytes[8];
    for (int k = 1; k <= 8; ++k) {
        if (stream_->read(bytes + k - 1, 1) < 1) {
            if (k == 1) return -1;
            // The stream ended inside a character, which leads to the exception after the loop.
            break;
        }
        if (k == 1 && ascii_ && static_cast<unsigned char>(bytes[0]) < 0x80) return bytes[0];
        unsigned short first = 0;
        int consumed = 0;
        // While `consumed` stays 0, one more byte is fetched: a character complete after three
        // bytes returns at k = 3.
        if (!charSet_->toUnicode(bytes, k, first, pendingSecond_, consumed)) {
            QEL_THROW(IOException,
                      "InputStreamReader::read fails: the stream is not in the given encoding");
        }
        if (consumed > 0) return first;
    }
    QEL_THROW(IOException,
              "InputStreamReader::read fails (implementation restruction: a char encoding seems to"
              " be longer than 8 bytes, or CharSet bug)");
}

}  // namespace QEL
