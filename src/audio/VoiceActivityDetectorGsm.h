#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "audio/VoiceActivityDetectorFramework.h"

namespace QEL {

/// Decides for frames of 20 ms, like the voice activity detector of GSM 06.32: a filter removes the
/// usual noise, and the energy that is left is compared with a threshold, which follows the noise.
/// Works at any sampling rate from 50 on.
class AdcSegmenterGsmVad : public VoiceActivityDetectorSPI {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/AdcSegmenterGsmVad", VoiceActivityDetectorSPI)

public:
    /// Times are in milliseconds: how much is kept before speech and after it, and for how long the
    /// detector goes on taking pauses for speech.
    AdcSegmenterGsmVad(int attackT, int delayT, int timeoutT, bool pitchEnabled);
    static Ref<AdcSegmenterGsmVad> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<AdcSegmenterGsmVad>(); }

    void setSensitivity(float value) override { sensitivity_ = value; }
    float getSensitivity() const override { return sensitivity_; }
    float getThresholdForSensitivity(float value) const override;
    void setTimeout(int ms) override { hangoverLength_ = static_cast<std::int16_t>(ms / 20); }
    int getTimeout() const override { return hangoverLength_ * 20; }
    void beginSegmentation(VoiceActivityDetectorContext& context) override;
    void continueSegmentation(VoiceActivityDetectorContext& context) override;
    String toString() const override;
    void write(ObjectOutputStream* out) const override;

private:
    /// The value mantissa * 2^(exponent - 15). The mantissa is 16384 or more, so powers can be
    /// compared.
    struct Power {
        std::int16_t exponent = -32768;
        std::int16_t mantissa = 0;
        auto operator<=>(const Power&) const = default;
        float toFloat() const;
    };

    void initialize(int sampleRate);
    // These analyse a frame.
    void preprocess(const short* samples, unsigned int count);
    void computeAutocorrelation();
    void computeEnergy();
    void average();
    bool computeReflections(const std::vector<std::int32_t>& correlation);
    void computePredictor();
    void findLags();
    void detectPeriodicity();
    void compareSpectra();
    bool adaptThreshold();
    void adaptThreshold(int shift);
    void decide();
    float transformThreshold(float sensitivity, float threshold) const;
    float powerTranslation(float power) const;
    void sendLevel(VoiceActivityDetectorContext& context);
    void markSamples(VoiceActivityDetectorContext& context);

    // Settings. Times are in frames.
    float sensitivity_ = 0.5f;
    int attack_;
    int delay_;
    std::int16_t hangoverLength_;
    bool pitchEnabled_;
    /// Frames at the beginning during which the noise isn't known. Not set again for another
    /// source, since it is known then.
    int startUpCountdown_ = 15;

    int sampleRate_ = -1;
    int frameLength_ = 0;
    std::size_t coefficientCount_ = 0;

    std::int16_t lastSample_ = 0;
    std::int32_t offsetMemory_ = 0;
    std::int16_t emphasisMemory_ = 0;
    std::vector<std::int16_t> frame_;
    std::vector<std::int16_t> scaledFrame_;
    std::vector<std::int32_t> correlation_;
    int scaling_ = 0;
    /// The correlations of the latest frames, scaled.
    std::array<std::vector<std::int32_t>, 3> history_;
    /// Averages of the correlations, each over four frames.
    std::array<std::vector<std::int32_t>, 4> averages_;
    std::size_t frameCount_ = 0;
    std::vector<std::int32_t> average_;
    std::vector<std::int32_t> oldAverage_;
    std::vector<std::int16_t> reflections_;  ///< Entry 0 isn't used.
    /// The autocorrelation of the filter that predicts the noise.
    std::vector<std::int16_t> predictor_;
    int predictorNorm_ = 0;
    std::vector<std::int16_t> filter_;  ///< The filter in use.
    int filterNorm_ = 0;

    Power energy_;
    Power filteredEnergy_;
    Power threshold_;
    float filteredEnergyFloat_ = 0;
    static constexpr float kFirstThreshold = 1000000;
    float thresholdFloat_ = kFirstThreshold;

    /// What the filter leaves of the previous frame and of this one.
    std::vector<std::int16_t> residual_;
    std::vector<std::int16_t> lattice_;
    /// The last lag of the previous frame, followed by the four of this one.
    std::array<int, 5> lags_{};
    int lagCount_ = 0;
    bool isPeriodic_ = false;

    std::int32_t distance_ = 20000;
    bool isStationary_ = false;
    int adaptCount_ = 0;
    int burstCount_ = 0;
    int hangoverCount_ = -1;
    bool decision_ = false;
    bool previousDecision_ = false;
    int postRoll_ = 0;
    float level_ = 0;
    int levelCount_ = 0;
};

class VoiceActivityDetectorGsm : public VoiceActivityDetectorFramework {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/VoiceActivityDetectorGsm",
               VoiceActivityDetectorFramework)

public:
    using VoiceActivityDetectorFramework::VoiceActivityDetectorFramework;
    VoiceActivityDetectorGsm(int attackT, int delayT, int timeoutT, bool pitchEnabled)
        : VoiceActivityDetectorFramework(
              new AdcSegmenterGsmVad(attackT, delayT, timeoutT, pitchEnabled)) {}
    static Ref<VoiceActivityDetectorGsm> readAndConstruct(ObjectInputStream* in) {
        const auto framework = VoiceActivityDetectorFramework::readAndConstruct(in);
        return new VoiceActivityDetectorGsm(framework->getSpi().get());
    }
    static void registerClassForDeserialization() { registerReader<VoiceActivityDetectorGsm>(); }
};

class VoiceActivityDetectorGsmFactory {
public:
    static Ref<VoiceActivityDetectorGsm> construct(int attackT, int delayT, int timeoutT,
                                                   bool pitchEnabled) {
        return new VoiceActivityDetectorGsm(attackT, delayT, timeoutT, pitchEnabled);
    }
};

}  // namespace QEL
