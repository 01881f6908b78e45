#pragma once

#include <cstdint>
#include <string>

#include "base/StringBuffer.h"
#include "client/facade/ResultOptions.h"
#include "recognition/IRecognizerContext.h"

namespace ORV {

/// What a result text tells of each word, behind the word itself: fields separated by ':'.
struct TokenText {
    const ResultOptions& options;
    bool blanksSeparate;  ///< Blanks separate words, so spoken forms can't have any.
    int offset;           ///< In milliseconds, added to all times.

    /// The fields behind the confidence.
    std::string suffix(long long start, long long end, const QEL::String& spoken,
                       const std::string& firstState = {}, const std::string& lastState = {}) const;
    /// The same for a token of the best path.
    std::string suffix(const QEL::IRecognizerContext* context, unsigned int token,
                       const QEL::Array<unsigned long long>& path) const;

    static std::string join(const std::string& word, const std::string& confidence,
                            const std::string& suffix);
};

// The parts of result texts.

/// The token without characters that mean something in a result text.
QEL::String normalizeToken(const QEL::String& token, const QEL::String& filler, bool cutAttributes);
bool isFillerToken(const QEL::String& token, const QEL::String& filler);
std::string numberText(float x);
/// A time plus the offset, in milliseconds. Wraps at 32 bits.
std::int32_t shiftedTime(long long ms, int offset);
void put(QEL::StringBuffer& out, const std::string& text);
void replaceAll(std::string& text, char c, const char* replacement);

}  // namespace ORV
