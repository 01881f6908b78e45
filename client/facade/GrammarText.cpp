#include "client/facade/GrammarText.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/MemoryInputStream.h"
#include "base/StreamTools.h"
#include "client/facade/DRKQ1InputStream.h"

namespace ORV {

using namespace QEL;

namespace {

Ref<CharSet> declaredCharSet(std::string_view name) {
    const auto isNameChar = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               c == '-' || c == '_';
    };
    const std::string text(name.begin(), std::find_if_not(name.begin(), name.end(), isNameChar));
    if (strcasecmp(text.c_str(), "SJIS") == 0 || strcasecmp(text.c_str(), "MS932") == 0) {
        try {
            return CharSetProvider::charSetForName("MS932");
        } catch (const Exception&) {
            // Without its table the text is at least readable where it is ASCII.
        }
    }
    return CharSetProvider::getUtf8CharSet();
}

}  // namespace

Ref<CharSet> GrammarText::checkGrammarFileCharSet(const char* bytes, int count, int& skip) {
    skip = 0;
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    std::string_view text(bytes, static_cast<std::size_t>(std::max(count, 0)));
    if (text.empty()) return utf8;
    if (text.size() >= 2) {
        const auto first = static_cast<unsigned char>(text[0]);
        const auto second = static_cast<unsigned char>(text[1]);
        if (text.starts_with("\xEF\xBB\xBF")) {
            skip = 3;
            return utf8;
        }
        if ((first == 0xFE && second == 0xFF) || (first == 0xFF && second == 0xFE)) {
            skip = 2;
            return first == 0xFE ? CharSetProvider::getUtf16BeCharSet()
                                 : CharSetProvider::getUtf16LeCharSet();
        }
        if (first == 0 && second != 0) return CharSetProvider::getUtf16BeCharSet();
        if (first != 0 && second == 0) return CharSetProvider::getUtf16LeCharSet();
    }
    const auto skipBlanks = [&] {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    };
    if (text[0] == '#') {
        text.remove_prefix(1);
        skipBlanks();
        if (!text.starts_with("JSGF V1.0 ") && !text.starts_with("ABNF 1.0 ")) return utf8;
        text.remove_prefix(text.find("1.0 ") + 4);
        skipBlanks();
        return declaredCharSet(text);
    }
    if (text[0] == '<') {
        static constexpr std::string_view kEncoding = " encoding=";
        text = text.substr(0, text.find_first_of("\r\n"));
        const std::size_t at = text.find(kEncoding);
        if (at == std::string_view::npos) return utf8;
        text.remove_prefix(at + kEncoding.size());
        if (text.starts_with('"') || text.starts_with('\'')) text.remove_prefix(1);
        return declaredCharSet(text);
    }
    return utf8;
}

GrammarText GrammarText::of(const String& text) { return GrammarText(text); }

GrammarText GrammarText::read(const String& path) {
    const Ref<IInputStream> file =
        DRKQ1InputStream::construct(Ref(new FileInputStream(path)).get());
    const Array<char> bytes = StreamTools::readData(file.get(), 0);
    file->close();
    int skip;
    const Ref<CharSet> charSet =
        checkGrammarFileCharSet(bytes.data(), std::min(bytes.size(), 60), skip);
    const Ref<InputStreamReader> reader = InputStreamReader::construct(
        MemoryInputStream::construct(bytes.begin() + skip, bytes.end()).get(), charSet.get());
    StringBuffer text;
    for (int c; (c = reader->read()) >= 0;) text->utfAppend_(static_cast<unsigned short>(c));
    return GrammarText(text);
}

Ref<IReader> GrammarText::reader() const { return StringReader::construct(text_); }

Ref<IInputStream> GrammarText::bytes() const {
    Array<char> utf8 = text_.toCharSet(CharSetProvider::getUtf8CharSet().get());
    utf8.resize(static_cast<int>(std::strlen(utf8.data())));
    return new MemoryInputStream(utf8);
}

GrammarText::Format GrammarText::format() const {
    if (text_.startsWith("<")) return Xml;
    return text_.startsWith("#A") || text_.startsWith("# A") ? Abnf : Jsgf;
}

}  // namespace ORV
