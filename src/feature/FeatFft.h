#pragma once

#include <vector>

#include "feature/Feature.h"

namespace QEL {

/// Power spectra of sample frames. Can be stored, but not read.
class FeatFft : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFft", Feature)

public:
    /// `fftN` is the number of points, a power of two.
    FeatFft(Feature* source, unsigned int fftN);
    [[noreturn]] static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFft>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return fftN_ / 2 + 1; }
    void write(ObjectOutputStream* out) const override;

private:
    void resizeHamming(unsigned int n);

    unsigned int fftN_;
    std::vector<double> hamming_;  // A window as long as the source's frames.
    std::vector<double> buffer_;
};

}  // namespace QEL
