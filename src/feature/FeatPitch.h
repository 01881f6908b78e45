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
    void setCorrelationThreshold(float threshold) { tracker.voicingThreshold = threshold; }

    bool nextFrame() override;
    unsigned int getDimN() const override { return 1; }
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return lookaheadN; }
    unsigned int getLookaheadN() const override { return lookaheadN; }
    bool resetFeature(IAudioStream* stream, bool flag) override;

private:
    void ProcessPitchData(const int* values, int n) override;
    void feedTracker();

    unsigned int shiftN;
    unsigned int delayMs;
    unsigned int lookaheadN;
    int consumedN = 0;  // Frames that the tracker has.
    float lastPitch = 0.0f;
    int tailN;  // Frames to repeat the last pitch for, at the end.
    CPitchTracker tracker;
    std::deque<int> pending;
    std::vector<short> samples;
};

}  // namespace QEL
