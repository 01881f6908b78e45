#include "client/facade/ResultOptions.h"

#include "client/vevezuroz.h"

namespace ORV {

ResultOptions ResultOptions::forResults(const RecognitionSettings& s, bool keepsAttributes) {
    return {.hasAlternatives = s.has(ORV_MODE_ALTERNATIVES),
            .hasConfidence = s.has(ORV_MODE_CONFIDENCES),
            .hasTimes = s.has(ORV_MODE_TIMES),
            .hasSpokenForm = s.has(ORV_MODE_SPOKEN_FORMS),
            .confidenceAsNumber = s.has(ORV_MODE_UTTERANCE),
            .hasTagsOfOtherParses = s.has(ORV_MODE_TAGS),
            .confidenceLevel = s.confidenceLevel,
            .filler = s.unifiedFillerToken,
            .cutsAttributes = !keepsAttributes};
}

ResultOptions ResultOptions::forUpdates(const RecognitionSettings& s, bool keepsAttributes) {
    return {.hasConfidence = s.has(ORV_MODE_UPDATED_CONFIDENCES),
            .hasTimes = s.has(ORV_MODE_UPDATED_TIMES),
            .hasSpokenForm = s.has(ORV_MODE_SPOKEN_FORMS),
            .hasTags = s.has(ORV_MODE_UPDATED_TAGS),
            .marksFinalized = s.has(ORV_MODE_UPDATED_FINAL),
            .filler = s.unifiedFillerToken,
            .cutsAttributes = !keepsAttributes};
}

}  // namespace ORV
