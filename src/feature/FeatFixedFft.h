#pragma once

#include "feature/Feature.h"
#include "feature/FixedFft.h"

namespace QEL {

/// Power spectra of sample frames, computed in whole numbers.
class FeatFixedFft : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFixedFft", Feature)

public:
    FeatFixedFft(Feature* source, unsigned int fftN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFixedFft>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return binN_; }
    void write(ObjectOutputStream* out) const override;

protected:
    /// Multiplies the source's frame by the window and transforms it. Returns the exponent of the
    /// spectrum.
    int transform(const FeatureFrame& frame);

    unsigned int fftN_;
    unsigned int binN_;
    Array<short> hamming_;
    Array<short> fftInput_;
    Array<ComplexFreqPoint> spectrum_;  // Has one point more than the transform fills.
};

}  // namespace QEL
