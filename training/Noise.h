#pragma once

#include <cstddef>
#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Adds noise to speech. The speech may be a recording, or frames of cepstra with all differences.
class Noise {
public:
    /// Makes noises with different spectra.
    Noise();

    /// Writes a random frame of noise to x. `loudness` is its first value.
    void draw(std::mt19937& random, float loudness, float* x) const;
    /// Mixes the frames x and `noise` as the front end would hear them together, and writes the
    /// result to x.
    static void mix(float* x, const float* noise);
    /// Adds noise to a recording at 16 kHz. Each seed stands for a place with its own noise, and
    /// its own distance between speech and noise. `number` is that of the recording: different ones
    /// get different parts of the noise.
    void addTo(std::vector<short>& samples, unsigned seed, std::size_t number) const;

private:
    std::vector<std::vector<short>> noises_;
    std::vector<float> frames_;
};

}  // namespace training
