#pragma once

#include "feature/Feature.h"

namespace QEL {

/// One value a frame: the logarithm of 1 plus the mean power of its source.
class FeatPower : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatPower", Feature)

public:
    explicit FeatPower(Feature* source);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatPower>(); }

    /// The value for a frame, as a logarithm to base 10.
    static float getLogPower(const FeatureFrame& frame);

    bool nextFrame() override;
    unsigned int getDimN() const override { return 1; }
    void write(ObjectOutputStream* out) const override;
};

}  // namespace QEL
