#pragma once

#include <array>
#include <vector>

namespace ORV {

/// Finds the formants in windows of samples: the resonances of the vocal tract, as the roots of a
/// linear prediction tell them.
struct FormantTracker {
    static constexpr int kFormantN = 5;

    /// `analysisSize` is how many samples the analysis takes in; a window may be shorter.
    FormantTracker(int samplesPerSec, int analysisSize, int maxIterationCount);

    /// The formants in Hz, in ascending order; -1 for each that is missing.
    std::array<int, kFormantN> find(const short* window, int windowLength);

    int sampleRate;
    int analysisSize;
    int iterations;
    std::vector<double> window;  ///< A Hamming window.
    std::vector<short> samples;
};

}  // namespace ORV
