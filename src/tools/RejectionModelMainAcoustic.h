#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words by how much worse they fit than the best model of each frame: other speech than the
/// grammar allows fits badly. The more reference models it asks for, the more it notices.
class RejectionModelMainAcoustic : public AcousticRejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelMainAcoustic", RejectionModel)

public:
    /// `models` are the names of the reference models. With a threshold weight of 0 fillers are
    /// judged like words; from 0 to 1 only in their louder frames, the more so the lower it is;
    /// with any other weight not at all.
    RejectionModelMainAcoustic(Modeler* modeler, const String& models, float thresholdWeight,
                               const Array<float>& confidences,
                               const Array<float>& rejectionLevels);
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap);
    static void registerClassForDeserialization() { registerReader<RejectionModelMainAcoustic>(); }
    void write(ObjectOutputStream* out) const override;

    void registerModels(ScoreCache* cache) override;
    void reset(int firstFrame) override;
    void nextFrame(ScoreCache* cache, int frame) override;
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;
    /// Writes the confidences of the words and returns the level of the whole.
    RejectionResultTupel acceptHypo_(ResultContainer* result, ModelScore finalWeight);

    const Array<int>& getMostFrequentModels() const { return models_; }
    const Array<float>& getConfidences() const { return levelTable_->getXVal(); }
    const Array<float>& getRejectionLevels() const { return levelTable_->getYVal(); }

private:
    static constexpr int kVersion = 3;

    RejectionModelMainAcoustic();

    float thresholdWeight_ = 0;
    bool useThreshold_ = false;
    Array<ModelScore> bestScores_;  // By frame.
    Array<float> firstFeatures_;    // By frame, when there is a threshold.
    float featureMin_ = 0;
    float featureMax_ = 0;
};

}  // namespace QEL
