#pragma once

#include "base/String.h"
#include "client/facade/RecognitionSettings.h"

namespace ORV {

/// What the texts of results tell, as the host's mode and settings ask for it.
struct ResultOptions {
    explicit ResultOptions(const RecognitionSettings& settings);

    bool hasAlternatives;
    bool hasConfidence;
    bool hasTimes;
    bool hasSpokenForm;
    /// One number for the utterance in place of each word's.
    bool confidenceAsNumber;
    bool hasTagsOfOtherParses;

    // In results that are told while somebody speaks.
    bool marksFinalized;
    bool hasConfidenceMeanwhile;
    bool hasTimesMeanwhile;
    bool hasTagsMeanwhile;

    /// Less sure words don't make a result.
    float confidenceLevel;
    QEL::String filler;
    bool cutsAttributes = true;
};

}  // namespace ORV
