/*
 * Formats values as text for any writer. The overloads for numbers convert to a String and pass it
 * to the String overload, and each returns the writer so that calls can be chained. Two writers
 * follow, one that collects and one that discards.
 */
#include "base/IWriter.h"

#include "base/Exception.h"

namespace QEL {

IWriter& operator<<(IWriter& w, const String& text) {
    w.write(text.isNull() ? "(nul)" : text.utf8());
    return w;
}

IWriter& operator<<(IWriter& w, const StringBuffer& text) {
    w.write(text ? text->utf8() : "(nul)");
    return w;
}

IWriter& operator<<(IWriter& w, const char* text) {
    w.write(text);
    return w;
}

IWriter& operator<<(IWriter& w, int n) { return w << String::valueOf(n); }

IWriter& operator<<(IWriter& w, float x) { return w << String::valueOf(x); }

IWriter& operator<<(IWriter& w, const Exception& e) {
    if (e.getFile()) w << e.getFile() << "(" << e.getLine() << ") ";
    if (e.message()) w << e.message();
    return w;
}

Ref<StringWriter> StringWriter::construct() { return new StringWriter; }

void StringWriter::write(const char* text) { text_->append(text); }

void StringWriter::write(wchar_t c) { text_->utfAppend_(static_cast<unsigned short>(c)); }

String StringWriter::toString() const { return text_; }

Ref<NullWriter> NullWriter::getSingleton() {
    // The Ref is itself made with `new` and never deleted, so no static destructor releases the
    // writer at exit.
    static const Ref<NullWriter>& writer = *new Ref<NullWriter>(new NullWriter);
    return writer;
}

}  // namespace QEL
