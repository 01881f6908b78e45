#pragma once

#include "audio/IVoiceActivityDetector.h"

namespace QEL {

/// A detector as its plug-in sees it. Times are numbers of samples from the start of the source,
/// which may go on for weeks.
///
/// The history reaches from the first sample that may still be found to be speech up to the present
/// chunk.
class VoiceActivityDetectorContext : public IVoiceActivityDetector {
public:
    virtual unsigned int getSampleRate() const = 0;
    /// Reads the next n samples. Fewer come only at the end of the source.
    virtual void readChunk(unsigned int n) = 0;
    virtual unsigned int getChunkSize() const = 0;
    virtual unsigned long long getChunkStartTime() const = 0;
    virtual unsigned long long getChunkEndTime() const = 0;
    virtual const short* getChunkBegin() const = 0;
    /// Marks samples as speech. Ranges that touch each other make one segment.
    virtual void emitSamples(unsigned long long startTime, unsigned long long endTime) = 0;
    /// Promises that no further segment will begin before this time.
    virtual void discardSamplesBefore(unsigned long long endTime) = 0;
    virtual unsigned long long getHistoryStartTime() const = 0;
    virtual unsigned long long getHistoryEndTime() const = 0;
    /// Reports how loud the audio is, from 0 to 1.
    virtual void sendAudioLevel(float level, int time) = 0;
};

/// The plug-in: decides what is speech.
class VoiceActivityDetectorSPI : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/VoiceActivityDetectorSPI", RefObject)

public:
    virtual void setSensitivity(float value) = 0;
    virtual float getSensitivity() const = 0;
    virtual float getThresholdForSensitivity(float value) const = 0;
    virtual void setTimeout(int ms) = 0;
    virtual int getTimeout() const = 0;

    /// Called when there is a new source.
    virtual void beginSegmentation(VoiceActivityDetectorContext& context) = 0;
    /// Called again and again. Has to read a chunk, and to mark or discard samples.
    virtual void continueSegmentation(VoiceActivityDetectorContext& context) = 0;
    /// Called when the source has ended.
    virtual void finishSegmentation(VoiceActivityDetectorContext& /*context*/) {}
    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
