#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words by comparing them with the best model of each frame. If somebody says what the
/// grammar doesn't allow, the words fit much worse than that. More reference models notice more,
/// but take more time.
class RejectionModelMainAcoustic : public AcousticRejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelMainAcoustic", RejectionModel)

public:
    /// `models` are the names of the reference models. `thresholdWeight` tells how fillers are
    /// judged: with 0 like words; between 0 and 1 only in their louder frames, and the lower the
    /// weight is, the more frames count; with other values not at all.
    RejectionModelMainAcoustic(Modeler* modeler, const String& models, float thresholdWeight,
                               const Array<float>& confidences,
                               const Array<float>& rejectionLevels);
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap);
    static void registerClassForDeserialization() { registerReader<RejectionModelMainAcoustic>(); }
    void write(ObjectOutputStream* out) const override;

    void reset(int firstFrame) override;
    void nextFrame(ScoreCache* cache, int frame) override;
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;
    /// Writes the confidences into the words and returns the rejection level of the whole result.
    RejectionResultTupel acceptHypo_(ResultContainer* result, ModelScore finalWeight);

    const Array<int>& getMostFrequentModels() const { return models_; }
    const Array<float>& getConfidences() const { return levelTable_->getXVal(); }
    const Array<float>& getRejectionLevels() const { return levelTable_->getYVal(); }

private:
    static constexpr int kVersion = 3;

    RejectionModelMainAcoustic();

    float thresholdWeight_ = 0;
    bool useThreshold_ = false;
    Array<ModelScore> bestScores_;  // The score of the best model in each frame.
    // The loudness of each frame. Empty when fillers are judged like words, or not at all.
    Array<float> firstFeatures_;
    float featureMin_ = 0;
    float featureMax_ = 0;
};

}  // namespace QEL
