#include "base/OutputStreamWriter.h"

#include <cstdio>
#include <cstring>

#include "base/UtfPackage.h"

namespace QEL {

OutputStreamWriter::OutputStreamWriter(IOutputStream* stream, const CharSet* charSet)
    : stream(stream), charSet(charSet), ascii_(charSet->isAsciiTransparent()) {}

Ref<OutputStreamWriter> OutputStreamWriter::construct(IOutputStream* stream,
                                                      const CharSet* charSet) {
    return new OutputStreamWriter(stream, charSet);
}

int OutputStreamWriter::encode(unsigned short c, char* out, int capacity) {
    int written = 0;
    charSet->fromUnicode(c, pairState, out, capacity, written);
    if (pairState == 0 && written == 0) {
        charSet->fromUnicode('?', pairState, out, capacity, written);
    }
    return written;
}

void OutputStreamWriter::write(const char* text) {
    if (!text) return;
    // On the stack, so that two threads can't mix their bytes inside a line.
    char buffer[512];
    int fill = 0;
    while (*text) {
        const auto b = static_cast<unsigned char>(*text);
        if (b < 0x80 && ascii_ && pairState == 0) {
            buffer[fill++] = *text++;
        } else {
            int length = b < 0x80 ? 1 : b < 0xC0 || b >= 0xF0 ? 0 : b < 0xE0 ? 2 : 3;
            // Also text that is no text must reach the log.
            if (length > 1 && (!text[1] || (length == 3 && !text[2]))) length = 0;
            fill += encode(length ? UtfPackage::utf2unicode(text) : '?', buffer + fill,
                           static_cast<int>(sizeof buffer) - fill);
            text += length ? length : 1;
        }
        if (fill > 500) {
            stream->write(buffer, static_cast<unsigned>(fill));
            fill = 0;
        }
    }
    if (fill) stream->write(buffer, static_cast<unsigned>(fill));
}

void OutputStreamWriter::write(wchar_t c) {
    char bytes[8];
    const int n = encode(static_cast<unsigned short>(c), bytes, sizeof bytes);
    if (n) stream->write(bytes, static_cast<unsigned>(n));
}

String OutputStreamWriter::toString() const {
    return String("<OutputStreamWriter>\n") + stream->toString() + "</OutputStreamWriter>";
}

Ref<AutoFlushingWriter> AutoFlushingWriter::construct(IWriter* target) {
    return new AutoFlushingWriter(target);
}

void AutoFlushingWriter::write(const char* text) {
    target->write(text);
    target->flush();
}

void AutoFlushingWriter::write(wchar_t c) {
    target->write(c);
    target->flush();
}

String AutoFlushingWriter::toString() const {
    return String("<AutoFlushingWriter>\n") + target->toString() + "</AutoFlushingWriter>";
}

Ref<DuplicatingWriter> DuplicatingWriter::construct(IWriter* first, IWriter* second) {
    return new DuplicatingWriter(first, second);
}

void DuplicatingWriter::write(const char* text) {
    first->write(text);
    second->write(text);
}

void DuplicatingWriter::write(wchar_t c) {
    first->write(c);
    second->write(c);
}

void DuplicatingWriter::flush() {
    first->flush();
    second->flush();
}

void DuplicatingWriter::close() {
    first->close();
    second->close();
}

String DuplicatingWriter::toString() const {
    return String("<DuplicatingWriter>\n") + first->toString() + second->toString() +
           "</DuplicatingWriter>";
}

Ref<StdOutStream> StdOutStream::getSingleton() {
    static const Ref<StdOutStream>& stream = *new Ref<StdOutStream>(new StdOutStream);
    return stream;
}

void StdOutStream::write(const char* bytes, unsigned int n) { std::fwrite(bytes, 1, n, stdout); }

void StdOutStream::flush() { std::fflush(stdout); }

Ref<IWriter> StdOutWriter::construct(const CharSet* charSet) {
    return OutputStreamWriter::construct(StdOutStream::getSingleton().get(), charSet);
}

}  // namespace QEL
