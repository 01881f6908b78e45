#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words with another rejection model, but gives them low confidence when a model of noise
/// fits the utterance about as well as they do.
class RejectionModelNoise : public AcousticRejectionModel, public NoiseJudge {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelNoise", RejectionModel)

public:
    /// `noise` is the name of the model of noise. The rejection level is how much more the words
    /// cost than noise, on average over their frames. Phones of less than `minDuration` frames
    /// count as if they had so many.
    RejectionModelNoise(RejectionModel* judge, Modeler* modeler, const String& noise,
                        int minDuration, const Array<float>& confidences,
                        const Array<float>& rejectionLevels);
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap);
    static void registerClassForDeserialization() { registerReader<RejectionModelNoise>(); }
    void write(ObjectOutputStream* out) const override;

    void reset(int firstFrame) override { judge_->reset(firstFrame); }
    void registerModels(ScoreCache* cache) override {
        AcousticRejectionModel::registerModels(cache);
        judge_->registerModels(cache);
    }
    void nextFrame(ScoreCache* cache, int frame) override { judge_->nextFrame(cache, frame); }
    ModelScore noiseCost(const ScoreCache& cache) const override {
        return min(judge_->noiseCost(cache), cache.getScores()[models_[0]] - kNoiseBonus);
    }
    /// The comparison with noise limits the confidences of the words and of the whole result.
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

    /// The cost of noise is lowered by this much before it is compared with the search's best path.
    /// Words that were really said fit far better even so. Without this, recognising noises takes a
    /// third more time.
    static constexpr ModelScore kNoiseBonus{4};

private:
    static constexpr int kVersion = 0;

    RejectionModelNoise() : AcousticRejectionModel("RejectionModelNoise") {}
    /// The rejection level of the words. Without any words, it is far below all others.
    float levelOf(const Hypo& hypo, LabelItemIterator& alignment, ScoreCache* cache) const;

    Ref<RejectionModel> judge_;
    int minDuration_ = 0;  // In frames.
};

}  // namespace QEL
