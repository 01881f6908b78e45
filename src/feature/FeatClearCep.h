#pragma once

#include "feature/FeatFixedCep.h"

namespace QEL {

/// Mel cepstra without the steady noise of a place: engines, wind or a fan.
class FeatClearCep : public FeatFixedCep {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatClearCep", FeatFixedCep)

public:
    struct Settings {
        float noiseWeight;  ///< How much louder noise is on average than in its quietest moments.
        float leastShare;   ///< The share that is left of a band with nothing but noise.
        float quiet;        ///< Noise below this share of the loudest band so far is left alone.
    };

    FeatClearCep(Feature* source, const Bands& bands, const Settings& settings);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatClearCep>(); }

    void write(ObjectOutputStream* out) const override;
    bool resetFeature(IAudioStream* stream, bool flag) override;

protected:
    void subtractNoise(std::vector<std::uint32_t>& energies, int exponent) override;

private:
    static constexpr int kVersion = 0;

    Settings settings_;
    int frameN_ = 0;     // How many frames the recording had so far. Only counted at its beginning.
    float loudest_ = 0;  // The loudest level of all bands so far.
    // For each band:
    std::vector<float> energies_;
    std::vector<float> levels_;  // Energies, smoothed over time.
    std::vector<float> noises_;
    std::vector<float> shares_;  // The share of the energy that is left.
    // How far the last frame stood out from the noise, as a multiple of it.
    std::vector<float> signals_;
};

}  // namespace QEL
