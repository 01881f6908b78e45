#pragma once

#include "audio/IAudioStream.h"

namespace QEL {

/// Changes the tempo of speech, but not its pitch.
class ISpeechModifier : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/ISpeechModifier", RefObject)

public:
    /// Starts with a source. Returns the stream of the result, which `process` fills.
    virtual Ref<ISampleStream> reset(ISampleStream* source) = 0;
    // Milliseconds since `reset`.
    virtual long long getCurrentInputTime() const = 0;
    virtual long long getCurrentOutputTime() const = 0;
    virtual long long outputTime2inputTime(long long outputMs) const = 0;
    /// Makes one frame, at twice the tempo for 2. False at the end of the input.
    virtual bool process(float speed) = 0;
    virtual float getMaxSpeed() = 0;
    /// The usual step in the input, in samples.
    virtual int getAnalysisShift();
};

}  // namespace QEL
