#pragma once

#include <vector>

#include "feature/Feature.h"

namespace QEL {

/// Mean powers of a spectrum under triangles that are evenly spaced on the mel scale.
class FeatMel : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatMel", Feature)

public:
    /// The source's spectrum ends at fmax. The `dimN` triangles reach from fLow to fHigh, all in
    /// Hz.
    FeatMel(Feature* source, unsigned int dimN, double fmax, double fLow, double fHigh);
    FeatMel(Feature* source, unsigned int dimN, double fmax)
        : FeatMel(source, dimN, fmax, 0.0, fmax) {}
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatMel>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;

private:
    struct Band {
        int first = 0;  // The first value of the spectrum under the triangle.
        std::vector<float> weights;
    };

    void updateParameters(unsigned int n);

    double fmax_;
    unsigned int dimN_;
    std::vector<Band> bands_;
    unsigned int spectrumN_ = 0;  // The size of the spectrum for which the bands were made.
    double fLow_;
    double fHigh_;
};

}  // namespace QEL
