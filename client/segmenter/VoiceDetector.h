#pragma once

#include <climits>
#include <vector>

namespace ORV {

/// Measures how much a spectrum exceeds the noise. It learns the noise level of each frequency:
/// slowly while it is loud, quickly while it is quiet.
class VoiceDetector {
public:
    /// There is a result every five frames.
    static constexpr int kBlockFrames = 5;
    static constexpr int kNoResult = INT_MIN;

    VoiceDetector(int samplesPerSec, int binCount);

    void resetVoice();
    /// Takes a frame: for each frequency a level from 0 to 127, roughly in decibels. Replaces it by
    /// how much it exceeds the noise. At the end of a block, returns the level of the voice, from 0
    /// to 32767, else `kNoResult`.
    int checkVoice(int* levels);

    /// Blocks with a higher level of voice don't count as noise.
    void setThreshold(int threshold) { threshold_ = threshold; }
    int getThreshold() const { return threshold_; }
    /// Sets how fast the noise level adapts, from 0 to 99 (fastest).
    void setAdaptationSensitivity(int sensitivity);
    int getAdaptationSensitivity() const { return sensitivity_; }
    int getSamplesPerSec() const { return samplesPerSec_; }

private:
    void adapt(int voice);

    const int samplesPerSec_;
    // Noise is only learnt for frequencies between these.
    const int lowBin_;
    const int highBin_;
    int threshold_ = 5000;
    int sensitivity_ = 50;
    int divisor_ = 50;  ///< The noise level changes by 1 / `divisor_` of the difference.

    long long energy_ = 0;
    int frameCount_ = 0;  ///< Negative for a while after loud blocks.
    std::vector<int> sums_;
    std::vector<int> floors_;
};

}  // namespace ORV
