#pragma once

#include "base/Random.h"
#include "feature/Feature.h"

namespace QEL {

/// Cuts a sample stream into overlapping windows, the frames of which hold the samples themselves.
class FeatAdc : public Feature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatAdc", Feature)

public:
    FeatAdc(unsigned int sampleRate, unsigned int shiftN, unsigned int windowN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatAdc>(); }

    /// Adds c times the sample before to each sample. 0 switches that off.
    void setPreEmphasis(float c) { preEmphasis_ = c; }
    void setRemoveMean(bool value) { removeMean_ = value; }
    /// Sets how wide the noise is that is added to each sample.
    void setNoiseLevel(int level);
    unsigned int getSampleRate() const { return sampleRate_; }
    unsigned int getShiftN() const { return shiftN_; }

    bool nextFrame() override;
    int getLastAvailableFrameX(bool& ended) override;
    unsigned int getDimN() const override { return windowN_; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {}; }
    float getFramesPerSecond() const override {
        return static_cast<float>(sampleRate_) / static_cast<float>(shiftN_);
    }
    void write(ObjectOutputStream* out) const override;
    void setRandomSeed(double seed) override { random_ = new Random(seed); }
    bool resetFeature(IAudioStream* stream, bool flag) override;
    unsigned int getSupportedFrameRateFeature(const IAudioStream* stream) override;

private:
    static constexpr int kVersion = 3;

    bool readWindow();
    int findMean() const;  ///< The mean of the window, in 16.16 format.

    Ref<ISampleStream> stream_;
    unsigned int shiftN_;
    unsigned int windowN_;
    unsigned int sampleRate_;
    // The last sample that was read before, followed by those that are being read.
    Array<short> samples_;
    Array<int> window_;  // The samples after pre-emphasis.
    float preEmphasis_ = 0.0f;
    bool removeMean_ = false;
    int noiseLevel_ = 0;
    Ref<Random> random_;
};

}  // namespace QEL
