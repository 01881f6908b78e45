#include "japanese/util/Kana.h"

#include "base/UtfPackage.h"

namespace QEL {

std::u16string charactersOf(const String& text) {
    std::u16string characters;
    for (const char* at = text.utf8(); *at;) {
        int length;
        characters += static_cast<char16_t>(UtfPackage::utf2unicode(at, length));
        at += length;
    }
    return characters;
}

String stringOf(std::u16string_view characters) {
    std::string bytes;
    bytes.reserve(3 * characters.size());
    for (char16_t c : characters) {
        char utf[4];
        bytes.append(utf, static_cast<std::size_t>(UtfPackage::unicode2utf(utf, c)));
    }
    return String(bytes.data(), bytes.size());
}

}  // namespace QEL
