/*
 * Takes text apart into UTF-16 units and encodes them for a byte stream, which may be standard
 * output. Each unit goes through encode together with the pending surrogate half; pairState_ keeps
 * that half between calls, so a pair may be split over two writes. The other writers only pass
 * calls on to their targets, and so can be stacked.
 */
#include "base/OutputStreamWriter.h"

#include <cstdio>

#include "base/UtfPackage.h"

namespace QEL {

OutputStreamWriter::OutputStreamWriter(IOutputStream* stream, const CharSet* charSet)
    : stream_(stream), charSet_(charSet), ascii_(charSet->isAsciiTransparent()) {}

Ref<OutputStreamWriter> OutputStreamWriter::construct(IOutputStream* stream,
                                                      const CharSet* charSet) {
    return new OutputStreamWriter(stream, charSet);
}

int OutputStreamWriter::encode(unsigned short c, unsigned short& pair, char* out,
                               int capacity) const {
    int written = 0;
    charSet_->fromUnicode(c, pair, out, capacity, written);
    // When pair isn't 0, no bytes are due yet, since the unit was the first half of a surrogate
    // pair. Only a unit that yields nothing and leaves nothing pending is replaced.
    if (pair == 0 && written == 0) charSet_->fromUnicode('?', pair, out, capacity, written);
    return written;
}

namespace {

/// How many bytes the character at p has. 0 when the bytes are no valid text.
int soundLength(const char* p) {
    const auto* b = reinterpret_cast<const unsigned char*>(p);
    const auto follows = [b](int i) { return (b[i] & 0xC0) == 0x80; };
    if (b[0] < 0x80) return 1;
    // Lead bytes from 0xF0 are refused, so the four bytes F0 9F 98 80 become four "?". The zero at
    // the end of the text fails follows(), so a character that is cut off there isn't read beyond
    // it.
    if (b[0] < 0xC0 || b[0] >= 0xF0 || !follows(1)) return 0;
    if (b[0] < 0xE0) return 2;
    return follows(2) ? 3 : 0;
}

}  // namespace

void OutputStreamWriter::write(const char* text) {
    if (!text) return;
    // On the stack, so that two threads can't mix their bytes inside a line.
    char buffer[512];
    int fill = 0;
    unsigned short pair = pairState_.load(std::memory_order_relaxed);
    while (*text) {
        // While a half is pending, even ASCII has to go through encode, which settles the pair.
        if (static_cast<unsigned char>(*text) < 0x80 && ascii_ && pair == 0) {
            buffer[fill++] = *text++;
        } else {
            // Invalid text must reach the log, too.
            const int length = soundLength(text);
            fill += encode(length ? UtfPackage::utf2unicode(text) : '?', pair, buffer + fill,
                           static_cast<int>(sizeof buffer) - fill);
            text += length ? length : 1;
        }
        // Keeps at least 12 bytes free for the next character. Longer texts therefore reach the
        // stream in several pieces.
        if (fill > 500) {
            stream_->write(buffer, static_cast<unsigned>(fill));
            fill = 0;
        }
    }
    pairState_.store(pair, std::memory_order_relaxed);
    if (fill) stream_->write(buffer, static_cast<unsigned>(fill));
}

void OutputStreamWriter::write(wchar_t c) {
    char bytes[8];
    unsigned short pair = pairState_.load(std::memory_order_relaxed);
    const int n = encode(static_cast<unsigned short>(c), pair, bytes, sizeof bytes);
    pairState_.store(pair, std::memory_order_relaxed);
    if (n) stream_->write(bytes, static_cast<unsigned>(n));
}

String OutputStreamWriter::toString() const {
    return String("<OutputStreamWriter>\n") + stream_->toString() + "</OutputStreamWriter>";
}

Ref<AutoFlushingWriter> AutoFlushingWriter::construct(IWriter* target) {
    return new AutoFlushingWriter(target);
}

void AutoFlushingWriter::write(const char* text) {
    target_->write(text);
    // Since each write ends with this, the class's own flush() has nothing to do.
    target_->flush();
}

void AutoFlushingWriter::write(wchar_t c) {
    target_->write(c);
    target_->flush();
}

String AutoFlushingWriter::toString() const {
    return String("<AutoFlushingWriter>\n") + target_->toString() + "</AutoFlushingWriter>";
}

Ref<DuplicatingWriter> DuplicatingWriter::construct(IWriter* first, IWriter* second) {
    return new DuplicatingWriter(first, second);
}

void DuplicatingWriter::write(const char* text) {
    // The order matters on failure: an exception from first_ keeps the text from second_.
    first_->write(text);
    second_->write(text);
}

void DuplicatingWriter::write(wchar_t c) {
    first_->write(c);
    second_->write(c);
}

void DuplicatingWriter::flush() {
    first_->flush();
    second_->flush();
}

void DuplicatingWriter::close() {
    first_->close();
    second_->close();
}

String DuplicatingWriter::toString() const {
    return String("<DuplicatingWriter>\n") + first_->toString() + second_->toString() +
           "</DuplicatingWriter>";
}

Ref<StdOutStream> StdOutStream::getSingleton() {
    // The Ref is on the heap and never deleted, so the stream still exists for code that runs
    // while static objects are destroyed.
    static const Ref<StdOutStream>& stream = *new Ref<StdOutStream>(new StdOutStream);
    return stream;
}

void StdOutStream::write(const char* bytes, unsigned int n) { std::fwrite(bytes, 1, n, stdout); }

void StdOutStream::flush() { std::fflush(stdout); }

Ref<IWriter> StdOutWriter::construct(const CharSet* charSet) {
    // Each call makes a new writer with its own pending half, but they share one stream.
    return OutputStreamWriter::construct(StdOutStream::getSingleton().get(), charSet);
}

}  // namespace QEL
