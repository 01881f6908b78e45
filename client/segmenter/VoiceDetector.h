#pragma once

#include <climits>
#include <vector>

namespace ORV {

/// Measures how far spectra rise above the noise, whose level it learns for each bin: slowly while
/// it is loud, quickly while it is quiet.
class VoiceDetector {
public:
    /// Decisions are taken for so many frames at a time.
    static constexpr int kBlockFrames = 5;
    static constexpr int kNoResult = INT_MIN;

    VoiceDetector(int samplesPerSec, int binCount);

    void resetVoice();
    /// Takes a level from 0 to 127 for each bin, roughly decibels, and leaves what rises above the
    /// noise. Returns the voice level from 0 to 32767 at the end of a block, otherwise `kNoResult`.
    int checkVoice(int* levels);

    /// Louder blocks don't count as noise.
    void setThreshold(int threshold) { threshold_ = threshold; }
    int getThreshold() const { return threshold_; }
    /// From 0 to 99, where the noise is followed the fastest.
    void setAdaptationSensitivity(int sensitivity);
    int getAdaptationSensitivity() const { return sensitivity_; }
    int getSamplesPerSec() const { return samplesPerSec_; }

private:
    void adapt(int voice);

    const int samplesPerSec_;
    // Only bins between these have noise.
    const int lowBin_;
    const int highBin_;
    int threshold_ = 5000;
    int sensitivity_ = 50;
    int divisor_ = 50;  ///< The floor follows the level by this part.

    long long energy_ = 0;
    int frameCount_ = 0;  ///< Negative for a while after loud blocks.
    std::vector<int> sums_;
    std::vector<int> floors_;
};

}  // namespace ORV
