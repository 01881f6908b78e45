#pragma once

#include "feature/DiscreteCosineTransform.h"
#include "feature/Feature.h"

namespace QEL {

/// Cepstra of mel spectra.
class FeatCep : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatCep", Feature)

public:
    /// Computes the first dimN cepstra, of which the first has the index 0.
    FeatCep(Feature* source, unsigned int dimN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatCep>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;

private:
    unsigned int dimN_;
    Vector<float> work_;  // The logarithms of the current frame's values.
    Vector<float> cepstra_;
    DiscreteCosineTransform dct_;
};

}  // namespace QEL
