#pragma once

#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words as another model does, but trusts none in an utterance that a model of noise fits
/// about as well.
class RejectionModelNoise : public AcousticRejectionModel, public NoiseJudge {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelNoise", RejectionModel)

public:
    /// `noise` is the name of a model. Levels are how much more the words cost than it, in the mean
    /// over their frames. Phones of less than `minDuration` frames count as if they had so many.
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
    /// No word is surer than the whole.
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

    /// The search counts noise as if it cost so much less: words that were said fit much better.
    /// Without it, sounds take a third longer.
    static constexpr ModelScore kNoiseBonus{4};

private:
    static constexpr int kVersion = 0;

    RejectionModelNoise() : AcousticRejectionModel("RejectionModelNoise") {}
    /// Of the words; far below all others without any.
    float levelOf(const Hypo& hypo, LabelItemIterator& alignment, ScoreCache* cache) const;

    Ref<RejectionModel> judge_;
    int minDuration_ = 0;  // In frames.
};

}  // namespace QEL
