#pragma once

#include <cstddef>
#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Adds noise to speech: to cepstra with all their differences, or to recordings.
class Noise {
public:
    /// Makes noises of many colours.
    Noise();

    /// A frame of one of the noises, as loud as the first value says.
    void draw(std::mt19937& random, float loudness, float* x) const;
    /// Leaves in x what the front end would hear of both.
    static void mix(float* x, const float* noise);
    /// Adds a noise to a recording with 16 kHz. Each seed stands for a place with a noise of its
    /// own, by so much quieter than speech. Recordings with other numbers get other parts of it.
    void addTo(std::vector<short>& samples, unsigned seed, std::size_t number) const;

private:
    std::vector<std::vector<short>> noises_;
    std::vector<float> frames_;
};

}  // namespace training
