#pragma once

#include <vector>

#include "feature/FeatAdc.h"

namespace QEL {

/// One value a frame: how similar the signal is to itself some samples later. Another stage, such
/// as a `FeatPitch`, gives the number of samples.
class FeatCrossCorr : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatCrossCorr", Feature)

public:
    FeatCrossCorr(Feature* adc, Feature* lagSource);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatCrossCorr>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return 1; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {lagSource_, adc_}; }
    float getFramesPerSecond() const override { return lagSource_->getFramesPerSecond(); }
    void write(ObjectOutputStream* out) const override;

private:
    Ref<Feature> lagSource_;
    Ref<FeatAdc> adc_;
    std::vector<int> signal_;  // The signal from the current frame on.
};

}  // namespace QEL
