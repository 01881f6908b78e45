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
    /// The pitch of a frame is chosen `delayMs` later in the signal.
    FeatPitch(Feature* adc, unsigned int delayMs);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatPitch>(); }

    /// A frame whose correlation is lower has no pitch.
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
    int consumedN_ = 0;  // How many frames were given to the tracker.
    float lastPitch_ = 0.0f;
    int tailN_;  // How many frames at the end repeat the last pitch.
    CPitchTracker tracker_;
    std::deque<int> pending_;
    std::vector<short> samples_;
};

}  // namespace QEL
