#pragma once

#include <cmath>
#include <numbers>
#include <vector>

namespace ORV {

/// What the search for formants in a window of samples needs.
struct FormantTracker {
    FormantTracker(int samplesPerSec, int windowLength, int iterationCount)
        : sampleRate(samplesPerSec),
          analysisSize(windowLength),
          iterations(iterationCount),
          samples(static_cast<std::size_t>(windowLength)) {
        for (int i = 0; i < windowLength; ++i) {
            window.push_back(0.54 - 0.46 * std::cos(2 * std::numbers::pi * i / (windowLength - 1)));
        }
    }

    int sampleRate;
    int analysisSize;
    int iterations;
    std::vector<double> window;  ///< Hamming.
    std::vector<short> samples;
};

}  // namespace ORV
