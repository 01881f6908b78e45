#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "client/features/FeatureFrameProducer.h"

namespace ORV {

/// All that the feature-based segmenter knows of a frame. The last part is filled by the segmenter
/// itself.
struct FeatureFrame {
    std::vector<short> samples;  ///< The window.
    int scaleShift = 0;          ///< By how many bits energies have to be shifted.
    std::vector<int> bandEnergies;
    std::vector<float> cepstrum;
    short pitch = -1;               ///< In samples; 32767 once it is masked.
    std::int8_t pitchQuality = -1;  ///< In percent; -128 while there is none.

    std::int8_t smoothedQuality = -1;
    std::array<int, 4> powers{};  ///< Of all bands, the low, the middle and the high ones.
    std::array<int, 4> smoothedPowers{};
    int isPeriodic = 0;  ///< 0 or 100.
    int smoothedPeriodicity = 0;
    float energy = 0;
};

/// Gives the feature-based segmenter its frames.
class FeatureFrameProducerG3 : public FeatureFrameProducer {
public:
    /// The noise is learnt only from frames for which `estimateNoiseForSS` is called.
    explicit FeatureFrameProducerG3(int samplesPerSec)
        : FeatureFrameProducer(samplesPerSec, true, true) {
        estimatesNoise_ = false;
    }

    FeatureFrame makeFrame() const;
    /// True when the shift completes a frame.
    bool nextFrameG3(const short* shiftSamples, FeatureFrame& frame);
    /// Writes all frames that the samples complete into a ring, from `index` on. Returns how many.
    int nextFramesG3(const short* samples, int count, FeatureFrame* ring, int ringSize, int index);

    using FeatureFrameProducer::estimateNoiseForSS;
    int getBandCount() const { return bandCount_; }
    int getLowerLimit() const { return lowerLimit_; }
    int getUpperLimit() const { return upperLimit_; }
    const QEL::MelBank& getMelBank() const { return melBank(); }
    PitchTracker& getPitchTracker() { return pitchTracker_; }
    const PitchTracker& getPitchTracker() const { return pitchTracker_; }
    FeatureFrameCompressor& getCompressor() { return compressor_; }
    /// -1: no pitch; 0: the tracker's main analysis; 1, 2: its alternative ones.
    void setPitchMode(int mode) { pitchMode_ = mode; }
    int getPitchMode() const { return pitchMode_; }
};

}  // namespace ORV
