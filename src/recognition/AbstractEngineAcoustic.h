#pragma once

#include "feature/Feature.h"
#include "hmm/HmmMap.h"
#include "modeler/FastMatch.h"

namespace QEL {

class DbUserProfile;
class ResultContainer;

/// The recognizer's acoustic side: features, models and what they learn from a speaker.
class AbstractEngineAcoustic : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/AbstractEngineAcoustic", RefObject)

public:
    explicit AbstractEngineAcoustic(HmmSet* hmmSet);
    explicit AbstractEngineAcoustic(ObjectInputStream* in);

    virtual Ref<FastMatch> getFastMatch() const = 0;
    /// Returns the last stage of the front end.
    virtual Ref<Feature> getFeature() = 0;
    virtual float getFramesPerSecond() const = 0;
    /// Writes what was learnt from an utterance into the profile.
    virtual void updateProfile(DbUserProfile* profile, ResultContainer* result) = 0;
    virtual void setProfile(DbUserProfile* profile) = 0;
    virtual void resetFeatureProperties(DbUserProfile* profile) = 0;
    virtual void setSpeedVsAccuracy(float value) = 0;
    virtual bool enableAdaptation(bool on) = 0;
    /// Gathers speech for the adaptation. Returns how many frames there are by now.
    virtual float accumulateAdaptationData(ResultContainer* result, int firstFrame,
                                           int lastFrame) = 0;
    virtual float getAccumulatedAdaptationN() = 0;
    virtual bool performAdaptation(DbUserProfile* profile) = 0;
    virtual bool finalizeAdaptation(DbUserProfile* profile) = 0;
    virtual void setMaxAdaptationTime(long long ms) = 0;
    virtual void setMapThreshold(long long threshold) = 0;
    virtual int getAdaptPercentDone() = 0;
    virtual void setAdaptConfidence(float value) = 0;
    virtual float getAdaptConfidence() = 0;
    virtual void write(ObjectOutputStream* out) const;
    /// Tells the models that several frames will be scored in one call.
    virtual void setBatchScoring(bool) {}
    /// Whether the profile's data about a voice fit these models. They don't when they were learnt
    /// with other models or are damaged.
    virtual bool canUseVoice(const DbUserProfile*) { return true; }

    const Ref<HmmSet>& getHmmSet() const { return hmmSet_; }
    /// Returns null when the set of HMMs is no `HmmMap`.
    Ref<HmmMap> getHmmMap() const { return dynamicCast<HmmMap>(hmmSet_); }
    const Ref<AbstractInstMap>& getInstMap() const { return instMap_; }
    const Ref<ModelerFeature>& getModelerFeature() const { return hmmSet_->getModeler(); }

private:
    Ref<HmmSet> hmmSet_;
    Ref<AbstractInstMap> instMap_;
};

}  // namespace QEL
