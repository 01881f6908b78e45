#pragma once

#include <deque>
#include <vector>

#include "feature/CPitchTracker.h"
#include "feature/FeatAdc.h"

namespace QEL {

/// One value a frame: the pitch period in samples, 0 without pitch. Reads a `FeatAdc`.
class FeatPitch : public SingleSourceFeature, private CPitchTrackerCallbackInterface {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatPitch", Feature)

public:
    /// The pitch of a frame is chosen when delayMs of the signal behind it are known.
    FeatPitch(Feature* adc, unsigned int delayMs);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatPitch>(); }

    /// Below it, a frame has no pitch.
    void setCorrelationThreshold(float threshold) { tracker_.voicingThreshold = threshold; }

    bool nextFrame() override;
    unsigned int getDimN() const override { return 1; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return lookaheadN_; }
    unsigned int getLookaheadN() const override { return lookaheadN_; }
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    void ProcessPitchData(const int* values, int n) override;
    void feedTracker();

    unsigned int shiftN_;
    unsigned int delayMs_;
    unsigned int lookaheadN_;
    int consumedN_ = 0;  // Frames that the tracker has.
    float lastPitch_ = 0.0f;
    int tailN_;  // Frames to repeat the last pitch for, at the end.
    CPitchTracker tracker_;
    std::deque<int> pending_;
    std::vector<short> samples_;
};

}  // namespace QEL
