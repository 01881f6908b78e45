#include "client/facade/GrammarText.h"

#include <algorithm>
#include <cstring>

#include "base/CharSetProvider.h"
#include "base/FileInputStream.h"
#include "base/MemoryInputStream.h"
#include "base/StreamTools.h"
#include "client/facade/DRKQ1InputStream.h"
#include "grammar/GrammarEncoding.h"

namespace ORV {

using namespace QEL;

GrammarText GrammarText::of(const String& text) { return GrammarText(text); }

GrammarText GrammarText::read(const String& path) {
    return read(Ref(new FileInputStream(path)).get());
}

GrammarText GrammarText::read(IInputStream* source) {
    const Ref<IInputStream> file = DRKQ1InputStream::construct(source);
    const Array<char> bytes = StreamTools::readData(file.get(), 0);
    file->close();
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    const GrammarEncoding encoding = GrammarEncoding::of(bytes, utf8);
    const char* const begin = bytes.begin() + encoding.markSize;
    const auto isPlain = [](char c) { return c != 0 && static_cast<unsigned char>(c) < 0x80; };
    if (encoding.charSet->isAsciiTransparent() && std::all_of(begin, bytes.end(), isPlain)) {
        return GrammarText(String(begin, static_cast<std::size_t>(bytes.end() - begin)));
    }
    const Ref<IReader> reader = encoding.open(bytes);
    StringBuffer text;
    for (int c; (c = reader->read()) >= 0;) text->utfAppend_(static_cast<unsigned short>(c));
    GrammarText grammar(text);
    if (encoding.charSet == utf8) {
        const Array<char> again = grammar.text_.toCharSet(utf8.get());
        grammar.isMisread_ =
            !std::equal(begin, bytes.end(), again.data(), again.data() + std::strlen(again.data()));
    }
    return grammar;
}

Ref<IReader> GrammarText::reader() const { return StringReader::construct(text_); }

Ref<IInputStream> GrammarText::bytes() const {
    const String text = format() == Abnf ? "\uFEFF" + text_ : text_;
    Array<char> utf8 = text.toCharSet(CharSetProvider::getUtf8CharSet().get());
    utf8.resize(static_cast<int>(std::strlen(utf8.data())));
    return new MemoryInputStream(utf8);
}

GrammarText::Format GrammarText::format() const {
    if (text_.startsWith("<")) return Xml;
    return text_.startsWith("#A") || text_.startsWith("# A") ? Abnf : Jsgf;
}

}  // namespace ORV
