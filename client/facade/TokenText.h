#pragma once

#include <cstdint>
#include <string>

#include "base/StringBuffer.h"
#include "client/facade/OrvDsrsRecognizerTools.h"

namespace ORV {

/// What a result text tells of each word, behind the word itself: fields separated by ':'.
struct TokenText {
    bool hasConfidence;
    bool hasTimes;
    bool hasSpokenForm;
    bool blanksSeparate;  ///< So that spoken forms can't have any.
    int offset;           ///< Milliseconds, added to all times.

    /// The fields behind the confidence.
    std::string suffix(long long start, long long end, const QEL::String& spoken,
                       const std::string& firstState = {}, const std::string& lastState = {}) const;
    /// Those of a token of the best path.
    std::string suffix(const OrvDsrsRecognizerTools::Context* context, unsigned int token,
                       const OrvDsrsRecognizerTools::Path& path) const;

    static std::string join(const std::string& word, const std::string& confidence,
                            const std::string& suffix);
};

// The parts of result texts.

std::string numberText(float x);
/// The low 32 bits of a time, on the host's time line.
std::int32_t shiftedTime(long long ms, int offset);
void put(QEL::StringBuffer& out, const std::string& text);
void replaceAll(std::string& text, char c, const char* replacement);

}  // namespace ORV
