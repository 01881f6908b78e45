#include "client/facade/GrammarText.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/MemoryInputStream.h"
#include "base/StreamTools.h"
#include "client/facade/DRKQ1InputStream.h"
#include "client/facade/OrvDsrsRecognizerTools.h"

namespace ORV {

using namespace QEL;

namespace {

/// By a name that `CharSetProvider` knows as well, which passes over '-' and '_'.
bool declaresLatin1(const Array<char>& text) {
    std::string line;
    for (const char c : text) {
        if (c == '\n') break;
        if (c != '-' && c != '_') line += c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
    }
    for (const std::string_view name : {"iso88591", "latin1"}) {
        const std::size_t at = line.find(name);
        if (at == std::string::npos) continue;
        const char next = line[at + name.size()];
        if (next < '0' || next > '9') return true;
    }
    return false;
}

}  // namespace

GrammarText GrammarText::of(const String& text) { return GrammarText(text); }

GrammarText GrammarText::read(const String& path) {
    return read(Ref(new FileInputStream(path)).get());
}

GrammarText GrammarText::read(IInputStream* source) {
    const Ref<IInputStream> file = DRKQ1InputStream::construct(source);
    const Array<char> bytes = StreamTools::readData(file.get(), 0);
    file->close();
    int skip;
    Ref<CharSet> charSet = OrvDsrsRecognizerTools::checkGrammarFileCharSet(
        bytes.data(), std::min(bytes.size(), 60), skip);
    if (charSet == CharSetProvider::getUtf8CharSet() && declaresLatin1(bytes)) {
        charSet = CharSetProvider::charSetForText(CharSetProvider::getLatin1CharSet(), bytes);
    }
    const auto isPlain = [](char c) { return c != 0 && static_cast<unsigned char>(c) < 0x80; };
    if (charSet->isAsciiTransparent() && std::all_of(bytes.begin() + skip, bytes.end(), isPlain)) {
        return GrammarText(String(bytes.begin() + skip, std::size_t(bytes.size() - skip)));
    }
    const Ref<InputStreamReader> reader = InputStreamReader::construct(
        MemoryInputStream::construct(bytes.begin() + skip, bytes.end()).get(), charSet.get());
    StringBuffer text;
    for (int c; (c = reader->read()) >= 0;) text->utfAppend_(static_cast<unsigned short>(c));
    GrammarText grammar(text);
    if (charSet == CharSetProvider::getUtf8CharSet()) {
        const Array<char> again = grammar.text_.toCharSet(charSet.get());
        grammar.isMisread_ = !std::equal(bytes.begin() + skip, bytes.end(), again.data(),
                                         again.data() + std::strlen(again.data()));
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
