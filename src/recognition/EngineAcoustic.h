#pragma once

#include <optional>

#include "base/ProgressIndicator.h"
#include "modeler/GaussAdaptTree.h"
#include "recognition/AdaptationProperties.h"
#include "recognition/EngineAcousticNoAdapt.h"

namespace QEL {

class Hypo;
class LabelItemIterator;

/// Acoustic models that learn a speaker's voice, if they are mixtures of Gaussians. Statistics of
/// what was recognised are gathered, and then the models are moved towards them: with little speech
/// by a few transforms, with much speech each Gaussian by itself. What was learnt is kept in the
/// speaker's profile.
class EngineAcoustic : public EngineAcousticNoAdapt {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/EngineAcoustic", EngineAcousticNoAdapt)

public:
    explicit EngineAcoustic(HmmSet* hmmSet);
    /// Reads an engine whose version number was read before.
    explicit EngineAcoustic(ObjectInputStream* in);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<EngineAcoustic>(); }
    void write(ObjectOutputStream* out) const override;

    void updateProfile(DbUserProfile* profile, ResultContainer* result) override;
    void setProfile(DbUserProfile* profile) override;
    void resetFeatureProperties(DbUserProfile* profile) override {
        EngineAcousticNoAdapt::setProfile(profile);
    }
    bool enableAdaptation(bool on) override;
    float accumulateAdaptationData(ResultContainer* result, int startFrame, int endFrame) override;
    float getAccumulatedAdaptationN() override { return accuFrameN_; }
    bool performAdaptation(DbUserProfile* profile) override;
    bool finalizeAdaptation(DbUserProfile* profile) override;
    void setMaxAdaptationTime(long long ms) override;
    void setMapThreshold(long long ms) override { mapThreshold_ = static_cast<float>(ms) / 1e3f; }
    int getAdaptPercentDone() override { return progress_->getPercentDone(); }
    void setAdaptConfidence(float value) override { adaptConfidence_ = value; }
    float getAdaptConfidence() override { return adaptConfidence_; }
    bool canUseVoice(const DbUserProfile* profile) override;

    /// Sets the tree that is stored with the recognizer; null is allowed. Models that the tree
    /// lacks, such as silence, contain no voice and aren't adapted.
    void setGaussAdaptTree(GaussAdaptTreeBase* tree);
    /// Sets how many frames a transform needs.
    void setMinCount(float frameN) { minCount_ = frameN; }
    /// For adapting each Gaussian by itself: sets how many frames the original models count as.
    void setMapWeight(float frameN) { mapWeight_ = frameN; }

private:
    static constexpr int kVersion = 14;
    static constexpr int kOldestVersion = 10;

    static Ref<EngineAcoustic> readVersion8(ObjectInputStream* in);
    void readTree(ObjectInputStream* in);

    // Data about a voice only fit the models with which they were learnt.
    int getFingerprint();
    bool isForTheseModels(const DbUserProfile& record);
    bool hasVoice(const DbUserProfile& record, const char* key);
    /// Finds a property about the voice in the nearest profile that has it for these models.
    /// Returns null if there is none.
    Ref<Property> findVoice(const DbUserProfile* profile, const char* key);
    /// Removes what was learnt with other models. Call it before new data are written.
    void claimVoice(DbUserProfile* profile);

    // Applying a profile
    bool useMapModel(DbUserProfile* profile);
    bool useTransforms(DbUserProfile* profile);
    void loadStatistics(DbUserProfile* profile);

    /// The models for which statistics are gathered.
    Ref<MixGaussMap> getTarget() const;
    /// Makes a tree over all models, except those without voice.
    Ref<GaussAdaptTree> makeTree(MixGaussMap* model, int depth, int iterationN) const;
    Ref<GaussAdaptTree> makeGlobalTree(MixGaussMap* model) const { return makeTree(model, 0, 1); }
    /// How many frames of speech the statistics have. Pauses don't count, since they tell nothing
    /// about a voice.
    float speechFrameNOf(const MixGaussDiagAccu& accu) const;
    void setModeler(MixGaussMap* model);
    bool isClear(FeatureFrame& frame, int f, int model, MixGaussMap& target) const;
    void accumulate(LabelItemIterator& label, const ResultContainer& result, MixGaussMap& target,
                    int from, int to) const;
    void accumulateConfidentWords(LabelItemIterator& label, const Hypo& hypo,
                                  const ResultContainer& result, MixGaussMap& target, int from,
                                  int to) const;
    bool adaptByTransforms(MixGaussMap* model);
    void adaptByMap(MixGaussMap* model);

    bool adaptationEnabled_ = false;
    bool adaptationFinalized_ = false;
    float minCount_ = 5000.0f;
    float accuFrameN_ = 0.0f;
    long long maxAdaptationFrameN_ = 7200000;
    float adaptConfidence_ = 0.0f;
    float mapThreshold_ = 1200.0f;  // In seconds of speech.
    float mapWeight_ = 4.0f;
    int mllrTreeDepth_ = -1;
    Ref<GaussAdaptTreeBase> gaussAdaptTree_;  // The tree that is stored with the recognizer.
    // The tree that fits the present speaker's transforms.
    Ref<GaussAdaptTreeBase> speakerTree_;
    // The models that `gaussAdaptTree_` lacks, such as silence.
    Array<int> voiceless_;
    bool adoptAccuSettings_ = false;
    Ref<ProgressIndicator> progress_{new ProgressIndicator};
    // The original models. Null when they can't be adapted.
    Ref<MixGaussMap> speakerIndependentModel_;
    // The fingerprint of the original models, if somebody has asked for it.
    std::optional<int> fingerprint_;
};

}  // namespace QEL
