#pragma once

#include "base/String.h"
#include "client/facade/RecognitionSettings.h"

namespace ORV {

/// What the text of a result tells.
struct ResultOptions {
    // As the host's mode and settings ask for it.
    static ResultOptions forResults(const RecognitionSettings& settings, bool keepsAttributes);
    /// Of results that are told while somebody speaks.
    static ResultOptions forUpdates(const RecognitionSettings& settings, bool keepsAttributes);

    bool hasAlternatives = false;
    bool hasConfidence = false;
    bool hasTimes = false;
    bool hasSpokenForm = false;
    /// One number for the utterance in place of each word's.
    bool confidenceAsNumber = false;
    bool hasTagsOfOtherParses = false;

    // Only in updates: the final result always has tags.
    bool hasTags = false;
    bool marksFinalized = false;

    /// Less sure words don't make a result.
    float confidenceLevel = 0.0f;
    /// Stands for words like "%wildcard%", unless it is empty; " " leaves them out.
    QEL::String filler{""};
    bool cutsAttributes = true;
};

}  // namespace ORV
