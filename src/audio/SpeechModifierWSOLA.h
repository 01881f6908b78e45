#pragma once

#include <vector>

#include "audio/ISpeechModifier.h"
#include "audio/SampleStreamBuffer.h"
#include "base/Pair.h"

namespace QEL {

/// Changes the tempo by joining overlapping pieces of the source where their waveforms are most
/// alike.
class SpeechModifierWSOLA : public ISpeechModifier {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SpeechModifierWSOLA", ISpeechModifier)

public:
    /// The window is in samples and must be a power of two.
    explicit SpeechModifierWSOLA(int windowSize);

    Ref<ISampleStream> reset(ISampleStream* source) override;
    long long getCurrentInputTime() const override { return msOf(inputPosition_); }
    long long getCurrentOutputTime() const override { return msOf(outputPosition_); }
    /// The time in the source for a time in the result. -1 before the first frame.
    long long outputTime2inputTime(long long outputMs) const override;
    bool process(float speed) override;
    float getMaxSpeed() override { return maxSpeed_; }
    int getAnalysisShift() override { return half_; }

private:
    long long msOf(long long sample) const { return frameRate_ ? sample * 1000 / frameRate_ : 0; }
    void fillInput(int n);
    bool processFrame(float speed);
    int findSimilar(int shift, float speed) const;

    float maxSpeed_ = 50;
    Ref<ISampleStream> source_;
    Ref<SampleStreamBuffer> output_;
    unsigned int frameRate_ = 0;
    int half_;              ///< Half the window, which is also the step in the result.
    float speedRatio_ = 1;  ///< The speed that was reached lately.
    // The position in the source, in samples. -1 before `reset`.
    long long inputPosition_ = -1;
    long long outputPosition_ = -1;
    /// After each frame, the time in the source and in the result.
    std::vector<Pair<long long, long long>> times_;
    bool isStarted_ = false;
    std::vector<short> input_;    ///< The source from `inputPosition_` on.
    std::vector<short> overlap_;  ///< The end of the last frame, which fades out.
    std::vector<float> window_;
};

}  // namespace QEL
