/*
 * Converts between digit characters and their values, where a character's position in a
 * ten-character script is its value.
 */
#include "filter/NumeralScript.h"

namespace filter {

int getKanjiDigit(wchar_t c) {
    switch (c) {
        case L'零':
            return 0;
        case L'幺':
            return 1;
        case L'两':
            return 2;
        default:
            const std::size_t value = S_KANJI_NUMERAL.find(c);
            return value == std::wstring_view::npos ? -1 : static_cast<int>(value);
    }
}

void appendInScript(std::wstring_view text, std::wstring_view script, String& out) {
    // Only the appended part is converted, so digits that were already in the output keep their
    // script.
    const int begin = out.length();
    out += text;
    for (int i = begin; i < out.length(); ++i)
        if (out[i] >= L'0' && out[i] <= L'9')
            out[i] = script[static_cast<std::size_t>(out[i] - L'0')];
}

}  // namespace filter
