#pragma once

#include <string_view>

#include "filter/String.h"

namespace filter {

// The digits 0 to 9 of the three scripts.
inline constexpr std::wstring_view S_HANKAKU_ARABIC_NUMERAL = L"0123456789";
inline constexpr std::wstring_view S_ZENKAKU_ARABIC_NUMERAL = L"０１２３４５６７８９";
inline constexpr std::wstring_view S_KANJI_NUMERAL = L"〇一二三四五六七八九";

/// Returns the value of a Japanese or Chinese kanji digit, or -1.
int getKanjiDigit(wchar_t c);

/// Appends the text, with its half-width digits written in another script. Other characters stay as
/// they are.
void appendInScript(std::wstring_view text, std::wstring_view script, String& out);

/// Returns a digit from 0 to 9 in a script.
inline std::wstring_view getDigit(std::wstring_view script, int value) {
    return script.substr(static_cast<std::size_t>(value), 1);
}

}  // namespace filter
