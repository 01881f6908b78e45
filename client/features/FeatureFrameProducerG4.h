#pragma once

#include <array>
#include <vector>

#include "client/features/FeatureFrameProducer.h"

namespace ORV {

class FeatureFrameProducerG4Listener {
public:
    virtual ~FeatureFrameProducerG4Listener() = default;

    /// A frame is complete; the getters of the producer now tell of it.
    virtual void featureCreated() = 0;
};

/// Gives the model-based segmenter the spectrum, the cepstrum or the cepstrum with its differences
/// of each frame, in place of records.
class FeatureFrameProducerG4 : public FeatureFrameProducer {
public:
    /// Feature modes: 0 = spectra, 2 = cepstra, 3 = cepstra with differences. 1 computes all of
    /// these, but calls no listener.
    FeatureFrameProducerG4(int samplesPerSec, int shift, int window, int fftSize, int bands,
                           int maxFrequency, int lowerLimit, int upperLimit, int cepstra,
                           int deltaCount, int featureMode);

    void resetFrames();
    void setFeatureMode(int mode) { featureMode_ = mode; }
    /// Not owned.
    void setFeatureFrameProducerListener(FeatureFrameProducerG4Listener* listener) {
        listener_ = listener;
    }
    /// How many frames may pass until the first one is complete.
    int requestMinBufferFrameN() const { return featureMode_ == 3 ? 5 : 2; }
    int getDeltaN() const { return static_cast<int>(deltas_.size()); }
    int getFFTOutN() const { return binCount_; }

    // About the complete frame:
    /// The power of each bin, and how often the transform halved its values.
    void getCurrentFFT(int* out) const;
    void getCurrentCep(float* out) const;
    void getCurrentDelta(float* out) const;

    /// Returns the sizes of all features that were completed, added up.
    int nextFramesG4(const short* samples, int count);

private:
    /// How many frames lie between those that make a difference.
    static constexpr int kDistance = 2;
    static constexpr int kRingSize = 4 * kDistance + 1;

    enum class Kind { Static, FirstDifference, SecondDifference };
    struct Delta {
        Kind kind;
        std::size_t coefficient;
    };

    int nextFrameG4_(const short* shiftSamples);
    bool nextFrameG4ForDelta();
    void featSuccess();
    void updateTables(int deltaCount);

    std::array<std::vector<float>, kRingSize> cepstra_;
    std::array<std::vector<int>, kRingSize> spectra_;
    // These count frames since the reset. The place in a ring is the count modulo its size.
    int writtenSpectra_ = 0;
    int writtenCepstra_ = 0;
    int cepstrumCenter_ = 0;
    int spectrumIndex_ = 0;
    std::vector<Delta> layout_;
    std::vector<float> deltas_;
    int featureMode_;
    FeatureFrameProducerG4Listener* listener_ = nullptr;
};

}  // namespace ORV
