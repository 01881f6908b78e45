#pragma once

#include "audio/IAudioStream.h"

namespace QEL {

/// Changes the tempo of speech, but not its pitch.
class ISpeechModifier : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/ISpeechModifier", RefObject)

public:
    /// Begins with a new source. Returns the stream of the result, into which `process` writes.
    virtual Ref<ISampleStream> reset(ISampleStream* source) = 0;
    // How much of the source was used since `reset`, in milliseconds.
    virtual long long getCurrentInputTime() const = 0;
    virtual long long getCurrentOutputTime() const = 0;
    virtual long long outputTime2inputTime(long long outputMs) const = 0;
    /// Makes a frame of the result. A speed of 2 means twice the tempo. False at the end of the
    /// source.
    virtual bool process(float speed) = 0;
    virtual float getMaxSpeed() = 0;
    /// By how many samples of the source a frame usually advances.
    virtual int getAnalysisShift();
};

}  // namespace QEL
