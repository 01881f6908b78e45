#include "base/IReader.h"

#include <algorithm>

#include "base/Exception.h"

namespace QEL {

int IReader::read(unsigned short* buffer, int n) {
    int count = 0;
    for (; count < n; ++count) {
        const int c = read();
        if (c < 0) break;
        buffer[count] = static_cast<unsigned short>(c);
    }
    return count;
}

String IReader::getLine() {
    lineBuffer->setLength(0);
    int c = read();
    if (c == '\n' && afterCarriageReturn) {
        // The second half of the line end before.
        afterCarriageReturn = false;
        c = read();
    }
    for (; c >= 0; c = read()) {
        afterCarriageReturn = c == '\r';
        if (c == '\r' || c == '\n') {
            lineBuffer->append("\n");
            return lineBuffer;
        }
        lineBuffer->utfAppend_(static_cast<unsigned short>(c));
    }
    return lineBuffer->getByteLength() ? String(lineBuffer) : String();
}

Ref<StringReader> StringReader::construct(const String& text) { return new StringReader(text); }

int StringReader::read() {
    if (characters_->getPosition() > characters_->getEnd()) return -1;
    const unsigned short c = characters_->current();
    characters_->next();
    return c ? c : -1;
}

PushbackReader::PushbackReader(IReader* source, int size)
    : source(source),
      pushback(static_cast<unsigned>(std::max(size, 0)), 0),
      position(pushback.size()) {}

Ref<PushbackReader> PushbackReader::construct(IReader* source, int size) {
    return new PushbackReader(source, size);
}

int PushbackReader::read() {
    return position < pushback.size() ? pushback[position++] : source->read();
}

int PushbackReader::read(unsigned short* buffer, int n) {
    if (n < 1) return 0;
    const int k = std::min(n, pushback.size() - position);
    std::copy_n(pushback.begin() + position, k, buffer);
    position += k;
    return k == n ? k : k + source->read(buffer + k, n - k);
}

void PushbackReader::unread(const unsigned short* chars, int n) {
    if (n > position) QEL_THROW(IOException, "Pushback buffer is full");
    position -= n;
    std::copy_n(chars, n, pushback.begin() + position);
}

void PushbackReader::unread(const String& text) {
    Array<unsigned short> chars;
    for (wchar_t c : text.toUtf16()) chars.pushBack(static_cast<unsigned short>(c));
    unread(chars.data(), chars.size() - 1);
}

}  // namespace QEL
