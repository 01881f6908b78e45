#pragma once

#include <optional>

#include "base/ProgressIndicator.h"
#include "modeler/GaussAdaptTree.h"
#include "recognition/AdaptationProperties.h"
#include "recognition/EngineAcousticNoAdapt.h"

namespace QEL {

class Hypo;
class LabelItemIterator;

/// An acoustic side that learns a speaker's voice, when its models are mixtures of Gaussians. It
/// gathers statistics of what was recognized and moves the models toward them: by a few transforms
/// at first, each Gaussian by itself when there is much speech. What it learns is kept in the
/// speaker's profile.
class EngineAcoustic : public EngineAcousticNoAdapt {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/EngineAcoustic", EngineAcousticNoAdapt)

public:
    explicit EngineAcoustic(HmmSet* hmmSet);
    /// Without the version in front.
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

    /// The tree that the recognizer is stored with; null is allowed. Models that it lacks are no
    /// voice, such as silence, and stay as they are.
    void setGaussAdaptTree(GaussAdaptTreeBase* tree);
    /// How many frames a transform needs.
    void setMinCount(float frameN) { minCount_ = frameN; }
    /// How many frames the models count as where each Gaussian learns by itself.
    void setMapWeight(float frameN) { mapWeight_ = frameN; }

private:
    static constexpr int kVersion = 14;
    static constexpr int kOldestVersion = 10;

    static Ref<EngineAcoustic> readVersion8(ObjectInputStream* in);
    void readTree(ObjectInputStream* in);

    // What is learnt of a voice only suits the models that it was learnt with.
    int getFingerprint();
    bool isForTheseModels(const DbUserProfile& record);
    bool hasVoice(const DbUserProfile& record, const char* key);
    /// From the nearest record of the chain that has it for these models, or null.
    Ref<Property> findVoice(const DbUserProfile* profile, const char* key);
    /// Removes what was learnt with other models. To be called before new data are written.
    void claimVoice(DbUserProfile* profile);

    // Applying a profile.
    bool useMapModel(DbUserProfile* profile);
    bool useTransforms(DbUserProfile* profile);
    void loadStatistics(DbUserProfile* profile);

    /// The model whose statistics grow.
    Ref<MixGaussMap> getTarget() const;
    /// Over all models but those that are no voice.
    Ref<GaussAdaptTree> makeTree(MixGaussMap* model, int depth, int iterationN) const;
    Ref<GaussAdaptTree> makeGlobalTree(MixGaussMap* model) const { return makeTree(model, 0, 1); }
    /// Pauses tell nothing of a voice.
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
    float mapThreshold_ = 1200.0f;  // In seconds.
    float mapWeight_ = 4.0f;
    int mllrTreeDepth_ = -1;
    Ref<GaussAdaptTreeBase> gaussAdaptTree_;  // The component's own.
    Ref<GaussAdaptTreeBase> speakerTree_;     // The one that the present speaker's transforms need.
    Array<int> voiceless_;                    // Models that the component's tree lacks.
    bool adoptAccuSettings_ = false;
    Ref<ProgressIndicator> progress_{new ProgressIndicator};
    Ref<MixGaussMap> speakerIndependentModel_;  // Null when the models can't be adapted.
    std::optional<int> fingerprint_;            // Of these, once it was asked for.
};

}  // namespace QEL
