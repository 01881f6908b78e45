#include "grammar/GrammarEncoding.h"

#include <strings.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/MemoryInputStream.h"

namespace QEL {

namespace {

bool isUtf8(const ArrayRange<char>& text) {
    int following = 0;  // How many bytes of the present character are still to come.
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if ((byte & 0xC0) == 0x80) {
            if (following-- == 0) return false;
            continue;
        }
        // C0 and C1 begin no character, but some in Chinese sets.
        if (following != 0 || byte >= 0xF8 || byte == 0xC0 || byte == 0xC1) return false;
        following = byte < 0xC0 ? 0 : byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
    }
    return following == 0;
}

/// Whether words in this encoding may look like UTF-8 by chance. In Shift-JIS, the half-width
/// letters of "yes" do.
bool hasHalfWidthLetters(const CharSet& charSet) {
    unsigned short letter = 0;
    unsigned short second = 0;
    int consumed = 0;
    return charSet.toUnicode("\xB2", 1, letter, second, consumed) && consumed == 1 &&
           letter == 0xFF72;
}

/// The name in "#JSGF V1.0 UTF-8 en;", "#ABNF 1.0 UTF-8;" or "<?xml version='1.0'
/// encoding='UTF-8'?>", or an empty text.
std::string declaredName(const ArrayRange<char>& text) {
    constexpr int kMaxHeader = 1000;
    constexpr const char* kBlanks = " \t\r\n";
    constexpr std::string_view kKey = "encoding";
    std::string header;
    for (const char c :
         ArrayRange<char>{text.begin(), text.begin() + std::min(text.size(), kMaxHeader)}) {
        if (c != 0) header += c;  // In UTF-16, every other byte of the header is 0.
    }
    header.erase(0, header.find_first_not_of(kBlanks));
    if (header.starts_with('<')) {
        header.resize(std::min(header.find('>'), header.size()));
        const std::size_t at = header.find(kKey);
        if (at == std::string::npos) return {};
        header.erase(0, header.find_first_not_of(" \t\r\n='\"", at + kKey.size()));
    } else if (header.starts_with('#')) {
        header.resize(std::min(header.find(';'), header.size()));
        header.erase(0, header.find_first_not_of(kBlanks, 1));
        header.erase(0, header.find_first_of(kBlanks));  // The format.
        header.erase(0, header.find_first_not_of(kBlanks));
        // The version, "V1.0" or "1.0". A blank behind it may be missing.
        header.erase(0, header.find_first_not_of("0123456789.", 1));
        header.erase(0, header.find_first_not_of(kBlanks));
    } else {
        return {};
    }
    const auto isNamePart = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               c == '-' || c == '_';
    };
    return {header.begin(), std::find_if_not(header.begin(), header.end(), isNamePart)};
}

/// The character set of this name. Null when there is none.
Ref<CharSet> findCharSet(const std::string& name) {
    // Without a byte order mark or zero bytes, the text can't be UTF-16, whatever the name says.
    if (strncasecmp(name.c_str(), "UTF", 3) == 0) return CharSetProvider::getUtf8CharSet();
    try {
        const bool isSjis = strcasecmp(name.c_str(), "SJIS") == 0;
        return CharSetProvider::charSetForName(isSjis ? "MS932" : name.c_str());
    } catch (const Exception&) {
        return nullptr;
    }
}

}  // namespace

GrammarEncoding GrammarEncoding::of(const ArrayRange<char>& text, const Ref<CharSet>& standard) {
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    const Ref<CharSet> marked = CharSetProvider::charSetOfMark(text);
    GrammarEncoding result;
    result.charSet = standard;
    result.markSize = !marked ? 0 : marked == utf8 ? 3 : 2;
    // Read even when there is a byte order mark: texts that this one refers to may tell nothing.
    const std::string name = declaredName({text.begin() + result.markSize, text.end()});
    if (!name.empty()) {
        const Ref<CharSet> named = findCharSet(name);
        if (named) result.name = named == utf8 ? "UTF-8" : name.c_str();
        result.charSet = named ? named : utf8;
    }
    const char* const bytes = text.begin();
    if (marked) {
        result.charSet = marked;
    } else if (text.size() > 1 && (bytes[0] == 0) != (bytes[1] == 0)) {
        result.charSet = bytes[0] == 0 ? CharSetProvider::getUtf16BeCharSet()
                                       : CharSetProvider::getUtf16LeCharSet();
    } else if (result.charSet && result.charSet != utf8 && !hasHalfWidthLetters(*result.charSet) &&
               isUtf8(text)) {
        result.charSet = utf8;
    }
    return result;
}

Ref<InputStreamReader> GrammarEncoding::open(const ArrayRange<char>& text) const {
    return InputStreamReader::construct(
        MemoryInputStream::construct(text.begin() + markSize, text.end()).get(), charSet.get());
}

}  // namespace QEL
