/*
 * Builds block reads and lines on the single-character `read` that each reader supplies.
 * `StringReader` decodes its text step by step, and `PushbackReader` puts a buffer in front of
 * another reader. Line reading keeps state between calls.
 */
#include "base/IReader.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/UtfPackage.h"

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
    lineBuffer_->setLength(0);
    int c = read();
    // For "a\r\nb", the first call returns at the carriage return without reading ahead, so the
    // line feed turns up here in the second call.
    if (c == '\n' && afterCarriageReturn_) {
        // Not a new line: this is the second half of the line end before.
        afterCarriageReturn_ = false;
        c = read();
    }
    for (; c >= 0; c = read()) {
        afterCarriageReturn_ = c == '\r';
        if (c == '\r' || c == '\n') {
            lineBuffer_->append("\n");
            return lineBuffer_;
        }
        lineBuffer_->utfAppend_(static_cast<unsigned short>(c));
    }
    // A last line without a line end is returned without "\n".
    return lineBuffer_->getByteLength() ? String(lineBuffer_) : String();
}

Ref<StringReader> StringReader::construct(const String& text) { return new StringReader(text); }

StringReader::StringReader(const String& text) : text_(text), next_(text_.utf8()) {
    UtfPackage::utfStringLength(next_);
}

int StringReader::read() {
    if (!*next_) return -1;
    int length;
    const unsigned short c = UtfPackage::utf2unicode(next_, length);
    next_ += length;
    return c ? c : -1;
}

PushbackReader::PushbackReader(IReader* source, int size)
    : source_(source),
      pushback_(static_cast<unsigned>(std::max(size, 0)), 0),
      position_(pushback_.size()) {}

Ref<PushbackReader> PushbackReader::construct(IReader* source, int size) {
    return new PushbackReader(source, size);
}

int PushbackReader::read() {
    return position_ < pushback_.size() ? pushback_[position_++] : source_->read();
}

int PushbackReader::read(unsigned short* buffer, int n) {
    if (n < 1) return 0;
    const int k = std::min(n, pushback_.size() - position_);
    std::copy_n(pushback_.begin() + position_, k, buffer);
    position_ += k;
    // The source is asked only when the returned characters don't suffice.
    return k == n ? k : k + source_->read(buffer + k, n - k);
}

void PushbackReader::unread(const unsigned short* chars, int n) {
    // `position_` is also the free room, as the buffer fills from its end. With size 3, taking
    // back 2 characters moves it from 3 to 1, and reading goes on from there.
    if (n > position_) QEL_THROW(IOException, "Pushback buffer is full");
    if (n < 1) return;
    position_ -= n;
    std::copy_n(chars, n, pushback_.begin() + position_);
}

void PushbackReader::unread(const String& text) {
    Array<unsigned short> chars;
    for (wchar_t c : text.toUtf16()) chars.pushBack(static_cast<unsigned short>(c));
    unread(chars.data(), chars.size() - 1);
}

}  // namespace QEL
