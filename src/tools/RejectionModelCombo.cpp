#include "tools/RejectionModelCombo.h"

namespace QEL {

void RejectionModelCombo::reset(int firstFrame) {
    model1_->reset(firstFrame);
    model2_->reset(firstFrame);
}

void RejectionModelCombo::registerModels(ScoreCache* cache) {
    model1_->registerModels(cache);
    model2_->registerModels(cache);
}

void RejectionModelCombo::nextFrame(ScoreCache* cache, int frame) {
    model1_->nextFrame(cache, frame);
    model2_->nextFrame(cache, frame);
}

float RejectionModelCombo::acceptHypo(ResultContainer* result, ModelScore finalWeight) {
    const float confidence1 = model1_->acceptHypo(result, finalWeight);
    const Ref<Hypo> hypo = result->getHypo(finalWeight);
    Array<ModelScore> confidences1;
    for (const HypoItem& item : hypo->items) confidences1.pushBack(item.confidence);
    const float confidence2 = model2_->acceptHypo(result, finalWeight);
    const ModelScore weight1(weight_);
    const ModelScore weight2(1.0f - weight_);
    for (int i = 0; i < confidences1.size(); ++i) {
        ModelScore& confidence = hypo->items[i].confidence;
        confidence = confidences1[i] * weight1 + confidence * weight2;
    }
    return weight_ * confidence1 + (1.0f - weight_) * confidence2;
}

// version, first model, second model, weight of the first
void RejectionModelCombo::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(model1_);
    out->writeReference(model2_);
    out->write(weight_);
}

Ref<RejectionModel> RejectionModelCombo::readAndConstruct(ObjectInputStream* in,
                                                          AbstractInstMap* instMap) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<RejectionModel> model1, model2;
    readNonNull<RejectionModel, AbstractInstMap*>(in, model1, instMap);
    readNonNull<RejectionModel, AbstractInstMap*>(in, model2, instMap);
    return new RejectionModelCombo(model1.get(), model2.get(), in->readFloat());
}

}  // namespace QEL
