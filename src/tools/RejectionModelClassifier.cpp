#include "tools/RejectionModelClassifier.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Tokenizer.h"
#include "hmm/LabelMap.h"

namespace QEL {

namespace {

constexpr int kVersion = 0;
constexpr int kFarthest = 1000;

/// How much the worst word counts beside all together.
constexpr float kWorstWord = 0.5f;

String phoneOf(const String& modelName) {
    const int end = modelName.indexOf(':');
    return end > 0 ? modelName.substring(0, end) : modelName;
}

}  // namespace

RejectionModelClassifier::RejectionModelClassifier(const Modeler* modeler, Classifier* classifier,
                                                   const String& phones,
                                                   const Array<int>& distances,
                                                   const Array<float>& confidences,
                                                   const Array<float>& rejectionLevels)
    : RejectionModelClassifier() {
    levelTable_ = new InterpolatedArray(confidences, rejectionLevels);
    modelN_ = modeler->getModelN();
    classifier_ = classifier;
    distances_ = distances;
    const Array<String> names = Tokenizer::constructStringArray(phones);
    for (int m = 0; m < modelN_; ++m) {
        const auto name = std::find(names.begin(), names.end(), phoneOf(modeler->nameOf(m)));
        phoneOfModel_.pushBack(name == names.end() ? -1 : static_cast<int>(name - names.begin()));
    }
    if (!isWhole() || names.size() != classifier->getOutputN()) {
        QEL_THROW(IllegalArgumentException, "RejectionModelClassifier: parts don't fit together");
    }
}

bool RejectionModelClassifier::isWhole() const {
    return !distances_.empty() && classifier_->getInputN() % distances_.size() == 0 &&
           phoneOfModel_.size() == modelN_ &&
           std::all_of(distances_.begin(), distances_.end(),
                       [](int d) { return d >= -kFarthest && d <= kFarthest; }) &&
           std::all_of(phoneOfModel_.begin(), phoneOfModel_.end(),
                       [&](int p) { return p >= -1 && p < classifier_->getOutputN(); });
}

float RejectionModelClassifier::costOf(int phone, int frame, Span heard, const ScoreCache& cache) {
    const int valueN = classifier_->getInputN() / distances_.size();
    input_.resize(1, classifier_->getInputN());
    Fixed16* to = input_[0];
    for (int distance : distances_) {
        const Ref<FeatureFrame> near =
            cache.getFeatureFrame(std::clamp(frame + distance, heard.first, heard.last));
        if (static_cast<int>(near->getValueN()) < valueN) {
            QEL_THROW(Exception, "RejectionModelClassifier got frames of another front end");
        }
        for (int i = 0; i < valueN; ++i) *to++ = Fixed16::fromRaw(near->values()[i]);
    }
    classifier_->logeval(costs_, input_);
    const Fixed16* const costs = costs_[0];
    const Fixed16 best = *std::min_element(costs, costs + costs_.cols());
    return costs[phone].toFloat() - best.toFloat();
}

RejectionModelClassifier::Excess RejectionModelClassifier::excessOf(const HypoItem& item,
                                                                    Span heard,
                                                                    LabelItemIterator& alignment,
                                                                    const ScoreCache& cache) {
    Excess excess;
    float phoneSum = 0;
    int phoneFrameN = 0;
    int unit = InstIndexNULL;
    const auto endPhone = [&] {
        if (phoneFrameN == 0) return;
        excess.sum += phoneSum / static_cast<float>(phoneFrameN);
        ++excess.phoneN;
        phoneSum = 0;
        phoneFrameN = 0;
    };
    alignment.setFrame(item.from);
    for (int t = item.from; t <= item.to && !alignment.isNull(); ++t, alignment.nextFrame()) {
        if (t % kStep != 0) continue;
        const int model = alignment.findModel();
        if (!isModel(model) || phoneOfModel_[model] < 0) continue;
        if (alignment.getInst() != unit) endPhone();
        unit = alignment.getInst();
        phoneSum += costOf(phoneOfModel_[model], t, heard, cache);
        ++phoneFrameN;
    }
    endPhone();
    return excess;
}

float RejectionModelClassifier::acceptHypo(ResultContainer* result, ModelScore finalWeight) {
    const Ref<LabelIterator> label = result->getLabel(finalWeight);
    const Ref<Hypo> hypo = result->getHypo(finalWeight);
    if (!label || label->isNull() || hypo->items.empty()) return 0;
    const ScoreCache& cache = *result->getScoreCache();
    checkModeler(cache);
    const int wildcard = findWildcard(*hypo);
    const Ref<LabelItemIterator> alignment = label->getLabel()->begin();
    const Span heard{hypo->items[0].from, hypo->items.back().to};
    Excess whole;
    float worst = 0;
    for (HypoItem& item : hypo->items) {
        if (item.isAutoPunct) continue;
        item.confidence = ModelScore(item.word == wildcard ? 0.5f : 1.0f);
        if (item.isFiller || item.word == wildcard || item.from > item.to) continue;
        const Excess excess = excessOf(item, heard, *alignment, cache);
        if (excess.phoneN == 0) continue;
        item.confidence = ModelScore(confidenceOf(excess.level()));
        worst = std::max(worst, excess.level());
        whole.sum += excess.sum;
        whole.phoneN += excess.phoneN;
    }
    // Nothing speaks against pauses.
    if (whole.phoneN == 0) return 1;
    return confidenceOf((1 - kWorstWord) * whole.level() + kWorstWord * worst);
}

// --- Stored form

// version, classifier, distances, classes of models, levels, model count
void RejectionModelClassifier::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(classifier_);
    QEL::write(out, distances_);
    QEL::write(out, phoneOfModel_);
    out->writeReference(levelTable_);
    out->write(modelN_);
}

Ref<RejectionModel> RejectionModelClassifier::readAndConstruct(ObjectInputStream* in,
                                                               AbstractInstMap*) {
    const int version = in->readInt();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const Ref<RejectionModelClassifier> model(new RejectionModelClassifier);
    readNonNull(in, model->classifier_);
    readElements(in, model->distances_, in->readCount());
    readElements(in, model->phoneOfModel_, in->readCount());
    readNonNull(in, model->levelTable_);
    model->modelN_ = in->readInt();
    if (!model->isWhole()) {
        QEL_THROW(IOException, "RejectionModelClassifier: parts don't fit together");
    }
    return model;
}

}  // namespace QEL
