#pragma once

#include "audio/ISpeechModifier.h"
#include "audio/SampleStreamBuffer.h"

namespace QEL {

/// A phase vocoder: takes spectra of the source at even steps, and puts them together at other
/// steps with matching phases. For speeds from one third to 3.
class SpeechModifierVocoder : public ISpeechModifier {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/SpeechModifierVocoder", ISpeechModifier)

public:
    /// The window and the hop are in samples. The window must be a power of two and more than twice
    /// the hop.
    SpeechModifierVocoder(int windowSize, int hop);

    Ref<ISampleStream> reset(ISampleStream* source) override;
    long long getCurrentInputTime() const override { return inputMs_; }
    long long getCurrentOutputTime() const override { return outputMs_; }
    long long outputTime2inputTime(long long outputMs) const override;
    bool process(float speed) override;
    float getMaxSpeed() override { return 3; }

    /// Transforms n complex numbers in place, each stored as its real and imaginary part.
    void fft(Array<float>& data, int n, bool inverse);

private:
    void initInputBufferOnDemand();
    void phaseVocoder(int synthesisHop);

    Ref<ISampleStream> source_;
    Ref<SampleStreamBuffer> output_;
    unsigned int frameRate_ = 0;
    int size_;
    int hop_;
    // -1 before `reset` and after the end.
    long long inputMs_ = -1;
    long long outputMs_ = -1;
    bool isStarted_ = false;
    Array<short> input_;
    Array<float> accumulator_;  ///< Output that isn't finished yet. Has room for a hop and a frame.
    Array<float> previousPhase_;
    Array<float> synthesisPhase_;
    Array<float> window_;
    Array<float> spectrum_;
};

}  // namespace QEL
