#pragma once

#include "feature/FeatFixedCep.h"

namespace QEL {

/// Mel cepstra of what stands out from the steady noise of a place: engines, wind or a fan.
class FeatClearCep : public FeatFixedCep {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatClearCep", FeatFixedCep)

public:
    struct Settings {
        float noiseWeight;  ///< How much louder noise is than in its quietest moments.
        float leastShare;   ///< What is left of a band with nothing but noise.
        float quiet;        ///< Noise is left alone up to this share of the loudest band so far.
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
    int frameN_ = 0;     // Of the recording, as long as there are few.
    float loudest_ = 0;  // Of all levels.
    // By band:
    std::vector<float> energies_;
    std::vector<float> levels_;  // Energies without quick changes.
    std::vector<float> noises_;
    std::vector<float> shares_;   // What is left.
    std::vector<float> signals_;  // What stood out in the last frame, in parts of the noise.
};

}  // namespace QEL
