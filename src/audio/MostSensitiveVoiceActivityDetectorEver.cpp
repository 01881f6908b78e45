/*
 * Reports the start time of the source still held, and throws once there is none.
 */
#include "audio/MostSensitiveVoiceActivityDetectorEver.h"

#include "base/Exception.h"

namespace QEL {

long long MostSensitiveVoiceActivityDetectorEver::getEndTimeOfFinalizedAudio() const {
    if (!source_) {
        QEL_THROW(IllegalArgumentException,
                  "MostSensitiveVoiceActivityDetectorEver::getEndTimeOfFinalizedAudio");
    }
    return source_->getStartTime();
}

}  // namespace QEL
