/*
 * Declares an acoustic engine with fixed models: operations that would collect data for adaptation
 * or carry it out throw through `refuse`. What is learnt about a speaker passes through
 * `setProfile` and `updateProfile` instead. The protected fields hold the tuning state, and
 * `updateParams` must run after a change to the speed, a range or the batch flag, or the modeler
 * feature keeps its old settings.
 */
#pragma once

#include "recognition/AbstractEngineAcoustic.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// Acoustic models that don't adapt. Only the front end learns statistics of the speaker.
class EngineAcousticNoAdapt : public AbstractEngineAcoustic {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/EngineAcousticNoAdapt",
               AbstractEngineAcoustic)

public:
    explicit EngineAcousticNoAdapt(HmmSet* hmmSet);
    explicit EngineAcousticNoAdapt(ObjectInputStream* in);
    static Ref<EngineAcousticNoAdapt> readAndConstruct(ObjectInputStream* in) {
        return new EngineAcousticNoAdapt(in);
    }
    static void registerClassForDeserialization() { registerReader<EngineAcousticNoAdapt>(); }
    void write(ObjectOutputStream* out) const override;

    Ref<FastMatch> getFastMatch() const override { return fastMatch_; }
    Ref<Feature> getFeature() override { return feature_; }
    float getFramesPerSecond() const override { return framesPerSecond_; }
    void updateProfile(DbUserProfile* profile, ResultContainer* result) override;
    void setProfile(DbUserProfile* profile) override;
    // Hands the profile's properties to the front end again and writes nothing to the profile.
    void resetFeatureProperties(DbUserProfile* profile) override { setProfile(profile); }
    void setSpeedVsAccuracy(float value) override;
    bool enableAdaptation(bool) override { refuse("enableAdaptation"); }
    float accumulateAdaptationData(ResultContainer*, int, int) override {
        refuse("accumulateAdaptationData");
    }
    // Zero is right without a test, since `accumulateAdaptationData` throws before anything could
    // be counted.
    float getAccumulatedAdaptationN() override { return 0; }
    bool performAdaptation(DbUserProfile*) override { refuse("performAdaptation"); }
    bool finalizeAdaptation(DbUserProfile*) override { refuse("finalizeAdaptation"); }
    void setMaxAdaptationTime(long long) override { refuse("setMaxAdaptationTime"); }
    void setMapThreshold(long long) override { refuse("setMapThreshold"); }
    int getAdaptPercentDone() override { refuse("getAdaptPercentDone"); }
    // Ignores the value instead of throwing, so a caller may set it on this engine too. Reading it
    // back throws.
    void setAdaptConfidence(float) override {}
    float getAdaptConfidence() override { refuse("getAdaptConfidence"); }

    void setFeature(Feature* feature);
    void setFastMatch(FastMatch* fastMatch) { this->fastMatch_ = fastMatch; }
    void setXTreeBeamRange(const Array<float>& values);
    void setTopAllRange(const Array<float>& values);
    float getXTreeBeam() const;
    void updateParams();
    /// Prepares for caches that score many frames at once. They need the best Gaussian of each
    /// mixture.
    void setBatchScoring(bool value) override;

protected:
    Ref<Feature> feature_;
    // Taken from the feature in `setFeature`, and 0 until then. A later change of the feature's
    // own rate wouldn't show here.
    float framesPerSecond_ = 0;
    bool topAll_ = false;
    // `write` leaves out this flag and `speedVsAccuracy_`, so an engine that was read starts with
    // false and 0.5.
    bool batchScoring_ = false;
    float speedVsAccuracy_ = 0.5f;
    Ref<FastMatch> fastMatch_;
    // While this is null, the beam is 0.
    Ref<InterpolatedArray> xTreeBeamRange_;
    Ref<InterpolatedArray> topAllRange_;

private:
    // Being noreturn, it lets the overrides above that have a result type end without a return
    // statement.
    [[noreturn]] static void refuse(const char* operation);
};

}  // namespace QEL
