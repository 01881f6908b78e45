#pragma once

#include "feature/Feature.h"

namespace QEL {

/// One value a frame: where the frame's power lies between the usual power of quiet frames (0) and
/// of loud ones (1). Both follow the last frames and live on in the user's profile.
class FeatNormPower : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatNormPower", Feature)

public:
    /// The powers of quiet and loud frames are at least `range` apart. Quiet frames count as no
    /// quieter than `floor`.
    FeatNormPower(Feature* source, int updateInterval, float range, float floor);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatNormPower>(); }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return 1; }
    void updateFeatureProfile(Properties* profile) override;
    void setFeatureProfile(Properties* profile) override;
    void getFeatureProperties(Properties* properties) override;
    void write(ObjectOutputStream* out) const override;
    unsigned int getReqCacheN() const override { return kLookaheadN + 1; }
    unsigned int getLookaheadN() const override { return kLookaheadN; }

private:
    static constexpr int kLookaheadN = 500;
    static constexpr int kPowerN = 1000;

    void add(float power);
    void updateLimits();

    float range_;
    float floor_;
    Array<float> powers_;  // The powers of the latest frames, as a ring.
    int writeIndex_ = 0;
    bool wrapped_ = false;
    int updateInterval_;  // Updates after so many frames; below 1 for never.
    float minPower_;
    float maxPower_;
};

}  // namespace QEL
