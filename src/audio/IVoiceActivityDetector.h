#pragma once

#include "audio/IAudioStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// Finds speech in an audio source and returns it in segments. Times are in milliseconds.
class IVoiceActivityDetector : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/IVoiceActivityDetector", RefObject)

public:
    /// Sets how quiet speech may be, from 0 to 1, which finds the quietest.
    virtual void setSensitivity(float value) = 0;
    virtual float getSensitivity() const = 0;
    virtual float getThresholdForSensitivity(float value) const = 0;
    /// Sets how long a silence ends a segment.
    virtual void setTimeout(int ms) = 0;
    virtual int getTimeout() const = 0;
    virtual void setAudioSource(IAudioStream* stream) = 0;
    virtual Ref<IAudioStream> getAudioSource() const = 0;
    /// The next segment. Null when no more speech comes.
    virtual Ref<ISampleStream> getNextSegment() = 0;
    /// The same, but reads no more than `ms` milliseconds to find it.
    virtual Ref<ISampleStream> getNextSegment(int ms) = 0;
    virtual bool wasCurrentSegmentDrained() const = 0;
    virtual bool isFinished() const = 0;
    virtual float getCurrentAudioLevel() const = 0;
    /// No further segment will begin before this time.
    virtual long long getEndTimeOfFinalizedAudio() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
