#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Takes its frames from a stream of feature frames that were computed elsewhere.
class FeatFeatureVector : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFeatureVector", Feature)

public:
    /// Uses the first dimN values of each frame.
    FeatFeatureVector(unsigned int dimN, unsigned int framesPerSecond)
        : framesPerSecond_(framesPerSecond), dimN_(dimN) {}
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFeatureVector>(); }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return dimN_; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {}; }
    float getFramesPerSecond() const override { return static_cast<float>(framesPerSecond_); }
    void write(ObjectOutputStream* out) const override;
    bool resetFeature(IAudioStream* newStream, bool flag) override;
    unsigned int getSupportedFrameRateFeature(const IAudioStream* other) override;

private:
    static constexpr int kVersion = 1;

    Ref<IDsrStream> stream_;
    unsigned int framesPerSecond_;
    unsigned int dimN_;
    Array<float> frameBuffer_;
};

}  // namespace QEL
