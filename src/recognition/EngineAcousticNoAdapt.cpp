#include "recognition/EngineAcousticNoAdapt.h"

#include "base/Exception.h"
#include "base/Log.h"
#include "feature/FeatTract.h"
#include "hmm/LabelItemIterator.h"
#include "recognition/DbUserProfile.h"
#include "recognition/EngineResultContainer.h"

namespace QEL {

EngineAcousticNoAdapt::EngineAcousticNoAdapt(HmmSet* hmmSet) : AbstractEngineAcoustic(hmmSet) {
    updateParams();
}

// the base, version, front end, ranges, whether mixtures are summed, fast match
void EngineAcousticNoAdapt::write(ObjectOutputStream* out) const {
    AbstractEngineAcoustic::write(out);
    out->write(0);
    out->writeReference(feature_);
    out->writeReference(xTreeBeamRange_);
    out->writeReference(topAllRange_);
    out->write(topAll_);
    out->writeReference(fastMatch_);
}

EngineAcousticNoAdapt::EngineAcousticNoAdapt(ObjectInputStream* in) : AbstractEngineAcoustic(in) {
    const int version = in->readInt();
    if (version != 0) throwUnexpectedSerializedVersion(classInfo()->name, version);
    Ref<Feature> stage;
    readNonNull(in, stage);
    if (!(stage->getFramesPerSecond() > 0)) {
        QEL_THROW(IOException, "EngineAcousticNoAdapt: no frame rate");
    }
    setFeature(stage.get());
    read(in, xTreeBeamRange_);
    read(in, topAllRange_);
    topAll_ = in->readBoolean();
    read(in, fastMatch_);
    updateParams();
}

void EngineAcousticNoAdapt::refuse(const char* operation) {
    QEL_THROW(Exception, std::string("EngineAcousticNoAdapt::") + operation + " disabled");
}

void EngineAcousticNoAdapt::setFeature(Feature* feature) {
    if (!feature || !(feature->getFramesPerSecond() > 0)) {
        QEL_THROW(IllegalArgumentException, "The acoustic engine needs features at some rate.");
    }
    this->feature_ = feature;
    framesPerSecond_ = feature->getFramesPerSecond();
    *Log::getInfo() << "EngineAcousticNoAdapt: " << framesPerSecond_ << " frames per second\n";
}

void EngineAcousticNoAdapt::setProfile(DbUserProfile* profile) {
    Ref<Properties> state = profile ? profile->getFeatureProperties() : nullptr;
    if (!state) state = new Properties;
    if (feature_) feature_->setProfile(state.get());
}

/// Lets the front end hear with which vocal tract the words fit best.
void EngineAcousticNoAdapt::learnTract(FeatTract& tract, const ResultContainer& result) {
    // Neighbouring frames say the same.
    constexpr int kEach = 4;
    const Ref<LabelIterator> label = result.getLabel(ModelScore(1));
    if (!label || label->isNull()) return;
    const Ref<LabelItemIterator> alignment = label->getLabel()->begin();
    ScoreCache& cache = *result.getScoreCache();
    // Some models can't score in two threads at a time.
    const auto pause = cache.pause();
    ModelerFeature& models = *getModelerFeature();
    const Ref<FeatureFrame> shifted(new FeatureFrame);
    const auto costOf = [&](FeatureFrame* frame, int f, int model) {
        ModelScore cost;
        models.modelScore(frame, f, &model, &cost, 1);
        return double{cost.toFloat()};
    };
    FeatTract::Costs costs;
    const auto addFrame = [&](int f) {
        alignment->setFrame(f);
        const int model = alignment->findModel();
        // The number behind the last model is the wildcard's.
        if (model < 0 || model >= models.getModelN() || !cache.hasFeatureFrame(f)) return;
        const Ref<FeatureFrame> frame = cache.getFeatureFrame(f);
        const double same = costOf(frame.get(), f, model);
        const auto costWith = [&](const FeatTract::Shift& shift) {
            tract.shift(shift, *frame, *shifted);
            return kEach * (costOf(shifted.get(), f, model) - double{shift.logDeterminant} - same);
        };
        costs.lowered += costWith(tract.getLower());
        costs.raised += costWith(tract.getRaise());
    };
    const int wildcard = result.getDecoder()->getWildcardDictIndex();
    for (const HypoItem& word : result.getHypo(ModelScore(1))->items) {
        if (word.isFiller || word.word == wildcard) continue;
        for (int f = (word.from + kEach - 1) / kEach * kEach; f <= word.to; f += kEach) addFrame(f);
    }
    tract.learn(costs);
}

void EngineAcousticNoAdapt::updateProfile(DbUserProfile* profile, ResultContainer* result) {
    if (auto* const tract = dynamicCast<FeatTract>(feature_); tract && result) {
        learnTract(*tract, *result);
    }
    Ref<Properties> state = profile->getFeatureProperties();
    if (!state) state = new Properties;
    if (feature_) feature_->updateProfile(state.get());
    // An empty set would hide that of the parents.
    if (!state->getKeys().empty()) profile->setFeatureProperties(state.get());
}

void EngineAcousticNoAdapt::setSpeedVsAccuracy(float value) {
    speedVsAccuracy_ = value;
    updateParams();
}

void EngineAcousticNoAdapt::setXTreeBeamRange(const Array<float>& values) {
    xTreeBeamRange_ = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setTopAllRange(const Array<float>& values) {
    topAllRange_ = new InterpolatedArray(values);
    updateParams();
}

void EngineAcousticNoAdapt::setBatchScoring(bool value) {
    batchScoring_ = value;
    updateParams();
}

float EngineAcousticNoAdapt::getXTreeBeam() const {
    return xTreeBeamRange_ ? xTreeBeamRange_->getValue(speedVsAccuracy_) : 0.0f;
}

void EngineAcousticNoAdapt::updateParams() {
    if (topAllRange_) topAll_ = topAllRange_->getValue(speedVsAccuracy_) >= 0.5f;
    getModelerFeature()->setSpeedVsAccuracy(topAll_ && !batchScoring_, getXTreeBeam());
}

}  // namespace QEL
