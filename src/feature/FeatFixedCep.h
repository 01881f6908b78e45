#pragma once

#include <vector>

#include "base/Matrix.h"
#include "feature/FeatFixedFft.h"
#include "feature/MelBank.h"
#include "feature/MinimaTracker.h"

namespace QEL {

/// Mel cepstra of sample frames, computed in whole numbers: the heart of the front end.
class FeatFixedCep : public FeatFixedFft {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatFixedCep", FeatFixedFft)

public:
    /// The mel bands. The spectrum ends at fmax, the bands reach from fLow to fHigh, all in Hz.
    struct Bands {
        unsigned int fftN;
        unsigned int melN;
        float fmax;
        float fLow;
        float fHigh;
        unsigned int cepN;
    };

    FeatFixedCep(Feature* source, const Bands& bands, bool spectralSubtraction)
        : FeatFixedCep(source, bands.fftN, bands.melN, static_cast<double>(bands.fmax),
                       static_cast<double>(bands.fLow), static_cast<double>(bands.fHigh),
                       bands.cepN, spectralSubtraction) {}
    FeatFixedCep(Feature* source, unsigned int fftN, unsigned int melN, double fmax, double fLow,
                 double fHigh, unsigned int cepN, bool spectralSubtraction);
    FeatFixedCep(Feature* source, unsigned int fftN, unsigned int melN, double fmax,
                 unsigned int cepN, bool spectralSubtraction)
        : FeatFixedCep(source, fftN, melN, fmax, 0.0, fmax, cepN, spectralSubtraction) {}
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatFixedCep>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return cepN_; }
    void write(ObjectOutputStream* out) const override;

protected:
    void writeBands(ObjectOutputStream* out) const;
    /// Throws for bands that can't be.
    static Bands readBands(ObjectInputStream* in);
    /// Subtracts noise from the energies of the bands. True energies are these times 4 to the power
    /// of the exponent.
    virtual void subtractNoise(std::vector<std::uint32_t>& energies, int exponent);

private:
    static constexpr int kVersion = 1;

    unsigned int melN_;
    unsigned int cepN_;
    float fmax_;
    float fLow_;
    float fHigh_;
    bool spectralSubtraction_;
    MelBank melBank_;
    SimpleMatrix<short> dctTable_;
    std::vector<std::uint32_t> energies_;  // The energy of each band.
    std::vector<int> logMel_;
    std::vector<std::uint32_t> power_;  // A 32nd of the power of each bin.
    std::vector<Ref<MinimaTracker>> noiseTrackers_;
};

}  // namespace QEL
