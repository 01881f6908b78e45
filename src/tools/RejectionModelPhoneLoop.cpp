#include "tools/RejectionModelPhoneLoop.h"

#include <algorithm>

#include "base/Exception.h"
#include "hmm/LabelMap.h"

namespace QEL {

namespace {

constexpr int kVersionWithoutDoubts = 1;
constexpr int kVersionWithoutTolerance = 0;

/// Raw costs are limited to this, so that an `int` can hold a sum of some.
constexpr int kGreatest = 1 << 24;

/// Rows that cost so much more than one which begins a new phone are given up, since they hardly
/// become the best again. With 15 instead of 20, one of a thousand phrases gets another confidence.
constexpr int kFar = ModelScore(20).raw();

/// The weight of the worst word in the confidence of the result. All words together have the rest
/// up to 1.
constexpr float kWorstWord = 0.3f;

/// Doubts count less in results with more words than this.
constexpr float kFewWords = 2;

/// A frame is quiet when it exceeds the noise by less than this part of what the loudest tenth of
/// the frames does.
constexpr float kQuiet = 0.2f;

/// Somebody spoke where a pause costs so much more per frame than the best row.
constexpr int kSpokenLevel = 3;

int limited(ModelScore cost) { return std::clamp(cost.raw(), -kGreatest, kGreatest); }

}  // namespace

RejectionModelPhoneLoop::RejectionModelPhoneLoop(Modeler* modeler, const String& phones,
                                                 const String& silence, const String& noise,
                                                 Costs costs, const Array<float>& confidences,
                                                 const Array<float>& rejectionLevels,
                                                 Tolerance tolerance, Doubts doubts)
    : RejectionModelPhoneLoop() {
    levelTable_ = new InterpolatedArray(confidences, rejectionLevels);
    modelN_ = modeler->getModelN();
    costs_ = costs;
    tolerance_ = tolerance;
    doubts_ = doubts;
    setModels(modeler, silence + " " + noise);
    silence_ = models_[0];
    noise_ = models_[1];
    models_.removeAllElements();
    setModels(modeler, phones);
    if (!isWhole()) {
        QEL_THROW(IllegalArgumentException,
                  "RejectionModelPhoneLoop: phone without all models, or impossible cost");
    }
    RejectionModelPhoneLoop::reset(0);
}

void RejectionModelPhoneLoop::reset(int) {
    states_.resize(0);
    states_.resize_(models_.size() + 1, kGreatest);
    end_ = 0;
    rowCosts_.removeAllElements();
    pauseCosts_.removeAllElements();
    loudnesses_.removeAllElements();
    frameN_ = 0;
}

void RejectionModelPhoneLoop::registerModels(ScoreCache* cache) {
    checkModeler(*cache);
    cache->registerModel(silence_);
    cache->registerModel(noise_);
}

void RejectionModelPhoneLoop::nextFrame(ScoreCache* cache, int frame) {
    if (!expectsFrame(*cache, frame)) return;
    if (frame % kStep == 0) {
        loudnesses_.pushBack(firstFeature(*cache));
        pauseCosts_.pushBack(pauseCost(*cache));
        rowCosts_.pushBack(extendRows(cache));
    }
    ++frameN_;
}

int RejectionModelPhoneLoop::pauseCost(const ScoreCache& cache) const {
    const ModelScore* const known = cache.getScores();
    return std::min(limited(known[silence_]), limited(known[noise_] + costs_.noise));
}

int RejectionModelPhoneLoop::extendRows(ScoreCache* cache) {
    const int n = models_.size();
    const int begin = end_ + costs_.phone.raw();
    const int farthest = begin + kFar;
    nearModels_.resize(n);
    int* nearEnd = nearModels_.begin();
    for (int first = 0; first < n; first += kStateN) {
        int before = begin;
        for (int s = first; s < first + kStateN; ++s) {
            const int here = states_[s];
            states_[s] = std::min(here, before);
            if (states_[s] <= farthest) *nearEnd++ = models_[s];
            before = here;
        }
    }
    scores_.resize(n);
    {
        // Score the models without the cache, which is faster. Nobody else needs these scores.
        const auto pause = cache->pause();
        // The cache's number of the frame, since the judge may have begun later than the cache.
        const int frame = cache->getFrameX();
        cache->getHmmSet()->getModeler()->modelScore(
            cache->getFeatureFrame(frame).get(), frame, nearModels_.data(), scores_.data(),
            static_cast<unsigned>(nearEnd - nearModels_.begin()));
    }
    const int pause = std::min(states_[n], begin) + pauseCosts_.back();
    int end = pause;
    int best = pause;
    const ModelScore* score = scores_.begin();
    for (int first = 0; first < n; first += kStateN) {
        for (int s = first; s < first + kStateN; ++s) {
            states_[s] = states_[s] <= farthest ? states_[s] + limited(*score++) : kGreatest;
            best = std::min(best, states_[s]);
        }
        end = std::min(end, states_[first + kStateN - 1]);
    }
    states_[n] = pause;
    for (int& state : states_) state = std::min(state - best, kGreatest);
    end_ = std::min(end - best, kGreatest);
    return best;
}

RejectionModelPhoneLoop::Excess RejectionModelPhoneLoop::excessOf(const HypoItem& item,
                                                                  LabelItemIterator& alignment,
                                                                  ScoreCache* cache) const {
    Excess excess;
    alignment.setFrame(item.from);
    for (int t = item.from; t <= item.to && !alignment.isNull(); ++t, alignment.nextFrame()) {
        if (t % kStep != 0) continue;
        const int model = alignment.findModel();
        if (!isModel(model)) continue;
        excess.raw += std::int64_t{frame2score(cache, model, t).raw()} - rowCosts_[t / kStep];
        ++excess.frameN;
    }
    return excess;
}

float RejectionModelPhoneLoop::demandOn(const Hypo& hypo, int wildcard) const {
    Array<int> sorted(loudnesses_);
    int* const noise = sorted.begin() + sorted.size() / 10;
    std::nth_element(sorted.begin(), noise, sorted.end());
    const auto toFloat = [](int loudness) { return static_cast<float>(loudness) / 65536.0f; };
    Array<float> clearness;  // For each frame of the words how much louder it is than the noise.
    float sum = 0;
    float wordN = 0;
    for (const HypoItem& item : hypo.items) {
        if (item.isAutoPunct || item.isFiller || item.word == wildcard) continue;
        if (item.from > item.to) continue;
        ++wordN;
        for (int t = item.from; t <= item.to; ++t) {
            if (t % kStep != 0) continue;
            clearness.pushBack(toFloat(loudnesses_[t / kStep]) - toFloat(*noise));
            sum += clearness.back();
        }
    }
    if (clearness.empty()) return 0;
    const auto n = static_cast<float>(clearness.size());
    const float missing = std::clamp(tolerance_.clear - sum / n, 0.0f, tolerance_.clear);
    float* const loud = clearness.begin() + clearness.size() * 9 / 10;
    std::nth_element(clearness.begin(), loud, clearness.end());
    const auto quietN = std::count_if(clearness.begin(), clearness.end(),
                                      [limit = kQuiet * *loud](float x) { return x < limit; });
    const float doubt = doubts_.brevity * std::max(kLongWord - n / wordN, 0.0f) +
                        doubts_.quietness * static_cast<float>(quietN) / n;
    // With more words, it is less likely that all of them fit by chance.
    return doubt * std::min(kFewWords / wordN, 1.0f) - tolerance_.perUnit * missing;
}

bool RejectionModelPhoneLoop::isSpokenInPauses(const Hypo& hypo) const {
    constexpr int kLevel = ModelScore(kSpokenLevel).raw() * kPauseFrameN;
    return mostInPauses(hypo, kStep, [&](int t) {
               return pauseCosts_[t / kStep] - rowCosts_[t / kStep];
           }) > kLevel;
}

float RejectionModelPhoneLoop::acceptHypo(ResultContainer* result, ModelScore finalWeight) {
    const Ref<LabelIterator> label = result->getLabel(finalWeight);
    const Ref<Hypo> hypo = result->getHypo(finalWeight);
    if (!label || label->isNull() || hypo->items.empty()) return 0;
    checkFrames(*hypo);
    const int wildcard = findWildcard(*hypo);
    const Ref<LabelItemIterator> alignment = label->getLabel()->begin();
    const float demand = demandOn(*hypo, wildcard);
    Excess whole;
    float worst = 0;
    for (HypoItem& item : hypo->items) {
        if (item.isAutoPunct) continue;
        item.confidence = ModelScore(item.word == wildcard ? 0.5f : 1.0f);
        if (item.isFiller || item.word == wildcard || item.from > item.to) continue;
        const Excess excess = excessOf(item, *alignment, result->getScoreCache().get());
        if (excess.frameN == 0) continue;
        item.confidence = ModelScore(confidenceOf(excess.level() + demand));
        worst = whole.frameN > 0 ? std::max(worst, excess.level()) : excess.level();
        whole.raw += excess.raw;
        whole.frameN += excess.frameN;
    }
    // The result only has pauses, so there is nothing to doubt.
    if (whole.frameN == 0) return 1;
    if (isSpokenInPauses(*hypo)) return 0;
    return confidenceOf((1 - kWorstWord) * whole.level() + kWorstWord * worst + demand);
}

// --- Stored form

bool RejectionModelPhoneLoop::isWhole() const {
    const auto isCost = [](ModelScore cost) { return cost.raw() >= 0 && cost.raw() <= kGreatest; };
    const auto isWeight = [](float x) { return x >= 0 && x <= 1000; };
    return models_.size() % kStateN == 0 && isCost(costs_.phone) && isCost(costs_.noise) &&
           isWeight(tolerance_.clear) && isWeight(tolerance_.perUnit) &&
           isWeight(doubts_.brevity) && isWeight(doubts_.quietness);
}

// version, models of phones, silence, noise, costs, levels, model count, tolerance, doubts
void RejectionModelPhoneLoop::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    QEL::write(out, models_);
    out->write(silence_);
    out->write(noise_);
    out->write(costs_.phone);
    out->write(costs_.noise);
    out->writeReference(levelTable_);
    out->write(modelN_);
    out->write(tolerance_.clear);
    out->write(tolerance_.perUnit);
    out->write(doubts_.brevity);
    out->write(doubts_.quietness);
}

Ref<RejectionModel> RejectionModelPhoneLoop::readAndConstruct(ObjectInputStream* in,
                                                              AbstractInstMap*) {
    const int version = in->readInt();
    if (version < kVersionWithoutTolerance || version > kVersion) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    const Ref<RejectionModelPhoneLoop> model(new RejectionModelPhoneLoop);
    readElements(in, model->models_, in->readCount());
    model->silence_ = in->readInt();
    model->noise_ = in->readInt();
    model->costs_.phone = ModelScore(in->readFloat());
    model->costs_.noise = ModelScore(in->readFloat());
    readNonNull(in, model->levelTable_);
    model->modelN_ = in->readInt();
    if (version > kVersionWithoutTolerance) {
        model->tolerance_.clear = in->readFloat();
        model->tolerance_.perUnit = in->readFloat();
    }
    if (version > kVersionWithoutDoubts) {
        model->doubts_.brevity = in->readFloat();
        model->doubts_.quietness = in->readFloat();
    }
    model->checkStoredModels();
    if (!model->isWhole() || !model->isModel(model->silence_) || !model->isModel(model->noise_)) {
        QEL_THROW(IOException, "RejectionModelPhoneLoop: parts don't fit together");
    }
    model->reset(0);
    return model;
}

}  // namespace QEL
