#include "client/facade/ResultOptions.h"

#include "client/vevezuroz.h"

namespace ORV {

ResultOptions::ResultOptions(const RecognitionSettings& s)
    : hasAlternatives(s.has(ORV_MODE_ALTERNATIVES)),
      hasConfidence(s.has(ORV_MODE_CONFIDENCES)),
      hasTimes(s.has(ORV_MODE_TIMES)),
      hasSpokenForm(s.has(ORV_MODE_SPOKEN_FORMS)),
      confidenceAsNumber(s.has(ORV_MODE_UTTERANCE)),
      hasTagsOfOtherParses(s.has(ORV_MODE_TAGS)),
      marksFinalized(s.has(ORV_MODE_UPDATED_FINAL)),
      hasConfidenceMeanwhile(s.has(ORV_MODE_UPDATED_CONFIDENCES)),
      hasTimesMeanwhile(s.has(ORV_MODE_UPDATED_TIMES)),
      hasTagsMeanwhile(s.has(ORV_MODE_UPDATED_TAGS)),
      confidenceLevel(s.confidenceLevel),
      filler(s.unifiedFillerToken) {}

}  // namespace ORV
