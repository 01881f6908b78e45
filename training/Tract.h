#pragma once

#include <array>
#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Lets a frame with all differences sound as if another vocal tract had spoken it.
class Tract {
public:
    Tract();

    /// Its resonances lie up to a sixth higher or lower, seldom so far.
    void change(std::mt19937& random, float* x) const;

private:
    using Matrix = std::array<std::array<float, kCepstrumN>, kCepstrumN>;

    std::vector<Matrix> matrices_;  // For cepstra, from the lowest resonances to the highest.
};

}  // namespace training
