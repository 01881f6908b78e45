#pragma once

#include <array>
#include <random>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// Changes frames with all differences as if the speaker had a longer or shorter vocal tract.
class Tract {
public:
    /// Each row makes one cepstrum of the new frame.
    using Matrix = std::array<std::array<float, kCepstrumN>, kCepstrumN>;

    Tract();

    /// The matrix that multiplies all resonances by `factor`.
    static Matrix matrixFor(double factor);

    /// Changes a frame at random. Resonances become up to a sixth higher or lower, mostly less.
    void change(std::mt19937& random, float* x) const;

private:
    std::vector<Matrix> matrices_;  // From the lowest resonances to the highest.
};

}  // namespace training
