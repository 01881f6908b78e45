#pragma once

#include "base/String.h"
#include "client/facade/RecognitionSettings.h"

namespace ORV {

/// What a result text holds.
struct ResultOptions {
    // The options for final results, as the host's mode and settings ask for them.
    static ResultOptions forResults(const RecognitionSettings& settings, bool keepsAttributes);
    /// The options for what is told while somebody speaks.
    static ResultOptions forUpdates(const RecognitionSettings& settings, bool keepsAttributes);

    bool hasAlternatives = false;
    bool hasConfidence = false;
    bool hasTimes = false;
    bool hasSpokenForm = false;
    /// One confidence for the whole utterance in place of one for each word.
    bool confidenceAsNumber = false;
    bool hasTagsOfOtherParses = false;

    // Only in updates: the final result always has tags.
    bool hasTags = false;
    bool marksFinalized = false;

    /// Words that are less sure than this don't make a result.
    float confidenceLevel = 0.0f;
    /// What stands in the text for words like "%wildcard%". "" leaves them as they are, " " leaves
    /// them out.
    QEL::String filler{""};
    bool cutsAttributes = true;
};

}  // namespace ORV
