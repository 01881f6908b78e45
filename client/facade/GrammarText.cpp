#include "client/facade/GrammarText.h"

#include <algorithm>
#include <cstring>

#include "base/CharSetProvider.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/MemoryInputStream.h"
#include "base/StreamTools.h"
#include "client/facade/DRKQ1InputStream.h"
#include "client/facade/OrvDsrsRecognizerTools.h"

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
    int markSize = 0;
    const Ref<CharSet> charSet =
        OrvDsrsRecognizerTools::checkGrammarFileCharSet(bytes.begin(), bytes.size(), markSize);
    const char* const begin = bytes.begin() + markSize;
    const auto isPlain = [](char c) { return c != 0 && static_cast<unsigned char>(c) < 0x80; };
    if (charSet->isAsciiTransparent() && std::all_of(begin, bytes.end(), isPlain)) {
        return GrammarText(String(begin, static_cast<std::size_t>(bytes.end() - begin)));
    }
    const Ref<IReader> reader = InputStreamReader::construct(
        MemoryInputStream::construct(begin, bytes.end()).get(), charSet.get());
    StringBuffer text;
    for (int c; (c = reader->read()) >= 0;) text->utfAppend_(static_cast<unsigned short>(c));
    GrammarText grammar(text);
    if (charSet == utf8) {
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
