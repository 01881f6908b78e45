#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "audio/VoiceActivityDetectorFramework.h"

namespace QEL {

/// Decides by frames of 20 ms with the voice activity detector of GSM 06.32: the energy behind a
/// filter that takes away the usual noise, against a threshold that follows that noise. Works at
/// any rate from 50 on.
class AdcSegmenterGsmVad : public VoiceActivityDetectorSPI {
    QEL_OBJECT("com/velmorantigrix/tessaron/audio/AdcSegmenterGsmVad", VoiceActivityDetectorSPI)

public:
    /// Milliseconds: before speech, after it, and how long the detector holds on to it.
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
    /// mantissa * 2^(exponent - 15), the mantissa from 16384 on. Compares by value.
    struct Power {
        std::int16_t exponent = -32768;
        std::int16_t mantissa = 0;
        auto operator<=>(const Power&) const = default;
        float toFloat() const;
    };

    void initialize(int sampleRate);
    // The analysis of a frame.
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

    // Settings, in frames.
    float sensitivity_ = 0.5f;
    int attack_;
    int delay_;
    std::int16_t hangoverLength_;
    bool pitchEnabled_;
    int startUpCountdown_ = 15;  ///< Never set again: the noise is known then.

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
    std::array<std::vector<std::int32_t>, 3> history_;   ///< Of scaled correlations.
    std::array<std::vector<std::int32_t>, 4> averages_;  ///< Of four frames each.
    std::size_t frameCount_ = 0;
    std::vector<std::int32_t> average_;
    std::vector<std::int32_t> oldAverage_;
    std::vector<std::int16_t> reflections_;  ///< From entry 1 on.
    std::vector<std::int16_t> predictor_;    ///< The autocorrelation of the noise's predictor.
    int predictorNorm_ = 0;
    std::vector<std::int16_t> filter_;  ///< The predictor that is in use.
    int filterNorm_ = 0;

    Power energy_;
    Power filteredEnergy_;
    Power threshold_;
    float filteredEnergyFloat_ = 0;
    static constexpr float kFirstThreshold = 1000000;
    float thresholdFloat_ = kFirstThreshold;

    std::vector<std::int16_t> residual_;  ///< Of the previous frame and this one.
    std::vector<std::int16_t> lattice_;
    std::array<int, 5> lags_{};  ///< The last one of the previous frame and the four of this one.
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
