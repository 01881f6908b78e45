#include "tools/RejectionModelNoise.h"

#include <algorithm>

#include "base/Exception.h"
#include "hmm/LabelMap.h"

namespace QEL {

namespace {

constexpr int kGreatestDuration = 1000;

/// Computes how much more the phones of words cost than noise, on average. Short phones count as if
/// they were longer.
class PhoneMean {
public:
    explicit PhoneMean(int minDuration) : minDuration_(minDuration) {}

    void add(std::int64_t difference) {
        phone_ += difference;
        ++phoneFrameN_;
    }
    void endPhone() {
        if (phoneFrameN_ == 0) return;
        const int frameN = std::max(phoneFrameN_, minDuration_);
        sum_ += phone_ * frameN / phoneFrameN_;
        frameN_ += frameN;
        phone_ = phoneFrameN_ = 0;
    }
    bool isEmpty() const { return frameN_ == 0; }
    float mean() const { return static_cast<float>(sum_ / frameN_) / 256.0f; }

private:
    int minDuration_;
    std::int64_t phone_ = 0;  // The sum of the current phone, as a raw number.
    int phoneFrameN_ = 0;
    std::int64_t sum_ = 0;
    std::int64_t frameN_ = 0;
};

}  // namespace

RejectionModelNoise::RejectionModelNoise(RejectionModel* judge, Modeler* modeler,
                                         const String& noise, int minDuration,
                                         const Array<float>& confidences,
                                         const Array<float>& rejectionLevels)
    : RejectionModelNoise() {
    judge_ = judge;
    minDuration_ = std::clamp(minDuration, 0, kGreatestDuration);
    levelTable_ = new InterpolatedArray(confidences, rejectionLevels);
    modelN_ = modeler->getModelN();
    setModels(modeler, noise);
    if (models_.size() != 1) {
        QEL_THROW(IllegalArgumentException, "RejectionModelNoise: needs one model of noise");
    }
}

float RejectionModelNoise::levelOf(const Hypo& hypo, LabelItemIterator& alignment,
                                   ScoreCache* cache) const {
    const int wildcard = findWildcard(hypo);
    PhoneMean phones(minDuration_);
    for (const HypoItem& item : hypo.items) {
        if (item.isAutoPunct || item.isFiller || item.word == wildcard) continue;
        if (item.from > item.to) continue;
        int unit = InstIndexNULL;
        alignment.setFrame(item.from);
        for (int t = item.from; t <= item.to && !alignment.isNull(); ++t, alignment.nextFrame()) {
            const int model = alignment.findModel();
            if (!isModel(model)) continue;
            if (alignment.getInst() != unit) phones.endPhone();
            unit = alignment.getInst();
            const ModelScore* const costs = scoresOf({model, models_[0]}, t, cache);
            phones.add(std::int64_t{costs[model].raw()} - costs[models_[0]].raw());
        }
        phones.endPhone();
    }
    return phones.isEmpty() ? -1e6f : phones.mean();
}

float RejectionModelNoise::acceptHypo(ResultContainer* result, ModelScore finalWeight) {
    const float confidence = judge_->acceptHypo(result, finalWeight);
    const Ref<LabelIterator> label = result->getLabel(finalWeight);
    const Ref<Hypo> hypo = result->getHypo(finalWeight);
    if (!label || label->isNull() || hypo->items.empty()) return confidence;
    const Ref<LabelItemIterator> alignment = label->getLabel()->begin();
    const float most = confidenceOf(levelOf(*hypo, *alignment, result->getScoreCache().get()));
    for (HypoItem& item : hypo->items) item.confidence = min(item.confidence, ModelScore(most));
    return std::min(confidence, most);
}

// --- Stored form

// version, judge, model of noise, shortest duration, levels, model count
void RejectionModelNoise::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(judge_);
    out->write(models_[0]);
    out->write(minDuration_);
    out->writeReference(levelTable_);
    out->write(modelN_);
}

Ref<RejectionModel> RejectionModelNoise::readAndConstruct(ObjectInputStream* in,
                                                          AbstractInstMap* instMap) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<RejectionModelNoise> model(new RejectionModelNoise);
    readNonNull<RejectionModel, AbstractInstMap*>(in, model->judge_, instMap);
    model->models_.pushBack(in->readInt());
    model->minDuration_ = in->readInt();
    readNonNull(in, model->levelTable_);
    model->modelN_ = in->readInt();
    model->checkStoredModels();
    if (model->minDuration_ < 0 || model->minDuration_ > kGreatestDuration) {
        QEL_THROW(IOException, "RejectionModelNoise: impossible duration");
    }
    return model;
}

}  // namespace QEL
