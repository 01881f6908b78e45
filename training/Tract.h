#pragma once

#include <array>
#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Lets a frame with all differences sound as if another vocal tract had spoken it.
class Tract {
public:
    /// By the cepstrum that it makes.
    using Matrix = std::array<std::array<float, kCepstrumN>, kCepstrumN>;

    Tract();

    /// Raises all resonances by a factor.
    static Matrix matrixFor(double factor);

    /// Its resonances lie up to a sixth higher or lower, seldom so far.
    void change(std::mt19937& random, float* x) const;

private:
    std::vector<Matrix> matrices_;  // From the lowest resonances to the highest.
};

}  // namespace training
