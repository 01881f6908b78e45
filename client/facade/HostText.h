#pragma once

#include <string>

#include "base/CharSet.h"
#include "base/String.h"

// Converts texts of hosts to texts of the engine and back. The engine uses modified UTF-8, where
// each character beyond U+FFFF is a pair of surrogates. Wide texts hold 16-bit units. '?' stands
// for what is malformed. The arrays belong to the caller, who deletes them with `delete[]`.

char* UTF16_to_ModifiedUTF8(const wchar_t* text);
char* UTF8_to_ModifiedUTF8(const char* text);
wchar_t* ModifiedUTF8_to_UTF16(const char* text);
char* ModifiedUTF8_to_UTF8(const char* text);
/// The result ends before the first character that the set lacks.
char* ModifiedUTF8_to_MBCS(const char* text, const QEL::CharSet* charSet);

/// Without a set, the text is already modified UTF-8.
QEL::String toString(const char* text, const QEL::CharSet* charSet);

namespace ORV {

/// A text of the engine as hosts read it, in UTF-8.
std::string toHost(const QEL::String& text);
/// A host's text as the engine reads it.
QEL::String fromHost(const char* text);

/// The longest start of a UTF-8 text that fits and ends at a whole character.
std::string cutUtf8(std::string text, std::size_t maxBytes);

}  // namespace ORV
