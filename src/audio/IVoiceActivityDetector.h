#pragma once

#include "audio/IAudioStream.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

/// Finds speech in an audio source and hands it out segment by segment. Times are milliseconds.
class IVoiceActivityDetector : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/IVoiceActivityDetector", RefObject)

public:
    /// From 0 to 1: how quiet speech may be.
    virtual void setSensitivity(float value) = 0;
    virtual float getSensitivity() const = 0;
    virtual float getThresholdForSensitivity(float value) const = 0;
    /// The silence that ends a segment.
    virtual void setTimeout(int ms) = 0;
    virtual int getTimeout() const = 0;
    virtual void setAudioSource(IAudioStream* stream) = 0;
    virtual Ref<IAudioStream> getAudioSource() const = 0;
    /// Null when no more speech comes.
    virtual Ref<ISampleStream> getNextSegment() = 0;
    /// Reads at most this much to find it.
    virtual Ref<ISampleStream> getNextSegment(int ms) = 0;
    virtual bool wasCurrentSegmentDrained() const = 0;
    virtual bool isFinished() const = 0;
    virtual float getCurrentAudioLevel() const = 0;
    /// What lies before belongs to segments that are known.
    virtual long long getEndTimeOfFinalizedAudio() const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
