#pragma once

#include "feature/Feature.h"

namespace QEL {

/// Takes its frames from a stream of feature frames that were computed elsewhere.
class FeatFeatureVector : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFeatureVector", Feature)

public:
    /// Uses the first dimN values of each frame.
    FeatFeatureVector(unsigned int dimN, unsigned int framesPerSecond)
        : framesPerSecond(framesPerSecond), dimN(dimN) {}
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFeatureVector>(); }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return dimN; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {}; }
    float getFramesPerSecond() const override { return static_cast<float>(framesPerSecond); }
    void write(ObjectOutputStream* out) const override;
    bool resetFeature(IAudioStream* newStream, bool flag) override;
    unsigned int getSupportedFrameRateFeature(const IAudioStream* other) override;

private:
    Ref<IDsrStream> stream;
    unsigned int framesPerSecond;
    unsigned int dimN;
    Array<float> frameBuffer;
};

}  // namespace QEL
