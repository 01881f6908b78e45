#pragma once

#include "tools/RejectionModel.h"

namespace QEL {

/// Mixes the confidences of two rejection models.
class RejectionModelCombo : public RejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelCombo", RejectionModel)

public:
    /// `weight` is that of the first model, 1 - `weight` that of the second.
    RejectionModelCombo(RejectionModel* model1, RejectionModel* model2, float weight)
        : model1_(model1), model2_(model2), weight_(weight) {}
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap);
    static void registerClassForDeserialization() { registerReader<RejectionModelCombo>(); }
    void write(ObjectOutputStream* out) const override;

    void reset(int firstFrame) override;
    void registerModels(ScoreCache* cache) override;
    void nextFrame(ScoreCache* cache, int frame) override;
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

private:
    static constexpr signed char kVersion = 0;

    Ref<RejectionModel> model1_;
    Ref<RejectionModel> model2_;
    float weight_;
};

}  // namespace QEL
