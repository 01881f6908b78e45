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
    /// The last stage of the front end.
    virtual Ref<Feature> getFeature() = 0;
    virtual float getFramesPerSecond() const = 0;
    /// Keeps in the profile what an utterance taught.
    virtual void updateProfile(DbUserProfile* profile, ResultContainer* result) = 0;
    virtual void setProfile(DbUserProfile* profile) = 0;
    virtual void resetFeatureProperties(DbUserProfile* profile) = 0;
    virtual void setSpeedVsAccuracy(float value) = 0;
    virtual bool enableAdaptation(bool on) = 0;
    /// Returns the frames gathered so far.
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
    /// Says that several frames are scored in one call.
    virtual void setBatchScoring(bool) {}
    /// False when other models, or damaged ones, have learnt what the profile knows of a voice.
    virtual bool canUseVoice(const DbUserProfile*) { return true; }

    const Ref<HmmSet>& getHmmSet() const { return hmmSet_; }
    /// Null when the set is of another kind.
    Ref<HmmMap> getHmmMap() const { return dynamicCast<HmmMap>(hmmSet_); }
    const Ref<AbstractInstMap>& getInstMap() const { return instMap_; }
    const Ref<ModelerFeature>& getModelerFeature() const { return hmmSet_->getModeler(); }

private:
    Ref<HmmSet> hmmSet_;
    Ref<AbstractInstMap> instMap_;
};

}  // namespace QEL
