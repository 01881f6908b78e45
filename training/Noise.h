#pragma once

#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Adds noise to speech, both as cepstra with all their differences.
class Noise {
public:
    /// Makes noises of many colours.
    Noise();

    /// A frame of one of the noises, as loud as the first value says.
    void draw(std::mt19937& random, float loudness, float* x) const;
    /// Leaves in x what the front end would hear of both.
    static void mix(float* x, const float* noise);

private:
    std::vector<float> frames_;
};

}  // namespace training
