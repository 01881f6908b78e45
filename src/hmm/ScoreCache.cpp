#include "hmm/ScoreCache.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

namespace {

void requireScores(const ModelScore* scores, const Array<int>& models) {
    if (!scores || models.empty()) {
        QEL_THROW(IllegalStateException, "ScoreCache::min Cache is empty.");
    }
}

/// Of the features' 16.16 values.
float meanSquaredDistance(const Array<int>& reference, const FeatureFrame& frame) {
    constexpr float kUnit = 1.52587890625e-05f;
    float distance = 0;
    for (int i = 0; i < reference.size(); ++i) {
        const float a = static_cast<float>(reference[i]) * kUnit;
        const float b = static_cast<float>(frame.values()[i]) * kUnit;
        distance += (b - a) * (b - a);
    }
    return distance / static_cast<float>(reference.size());
}

}  // namespace

// --- ScoreCache

ScoreCache::ScoreCache(HmmSet* hmmSet, int frameN)
    : hmmSet(hmmSet),
      modeler(hmmSet->getModeler()),
      modelN(modeler->getModelN()),
      rowN(modelN + 1),
      registeredSet(rowN),
      frameN(frameN) {
    registeredModels.ensureCapacity(static_cast<std::size_t>(rowN));
}

void ScoreCache::reset() {
    registeredSet.clearAll();
    registeredModels.resize(0);
    referenceFrameX = INDEXNULL;
}

void ScoreCache::clear() {
    frameX = INDEXNULL;
    frames.removeAllElements();
    frameIndices.removeAllElements();
    reset();
}

void ScoreCache::registerAll(bool wildcard) {
    for (int m = 0; m < modelN; ++m) registerModel(m);
    if (wildcard) registeredSet.set(modelN);
}

void ScoreCache::setSkipDist(ModelScore d) {
    if (d < ModelScore(0)) QEL_THROW(IllegalArgumentException, "Illegal skip distance");
    skipDist = d;
}

bool ScoreCache::reusesReference(int t, const FeatureFrame& frame) const {
    if (referenceFrameX == INDEXNULL || t - referenceFrameX >= skipN) return false;
    const auto n = static_cast<int>(frame.getValueN());
    return n == 0 || (n == referenceFeature.size() &&
                      !(meanSquaredDistance(referenceFeature, frame) > skipDist.toFloat()));
}

void ScoreCache::setReference(int t, const FeatureFrame& frame) {
    referenceFrameX = t;
    referenceFeature.resize(static_cast<int>(frame.getValueN()));
    std::copy_n(frame.values(), frame.getValueN(), referenceFeature.begin());
}

void ScoreCache::store(int t) {
    const int slot = slotOf(t);
    if (slot >= frames.size()) {
        frames.resize(slot + 1);
        frameIndices.resize_(slot + 1, INDEXNULL);
    }
    if (referenceFrameX != t && frameN != 1) {
        const Ref<FeatureFrame> previous = getFeatureFrame(t - 1);
        frames[slot] = previous;
        frameIndices[slot] = t;
        return;
    }
    frameIndices[slot] = t;
    // Somebody else may still hold the old frame.
    if (!frames[slot] || frames[slot]->getRefCount() > 1) frames[slot] = new FeatureFrame;
    FeatureFrame& frame = *frames[slot];
    frame.resize(static_cast<unsigned>(referenceFeature.size()));
    std::copy(referenceFeature.begin(), referenceFeature.end(), frame.values());
}

void ScoreCache::add(int t, const Matrix<float>& features) {
    if (features.rows() < 1) {
        QEL_THROW(IndexOutOfBoundsException, "Illegal IntegerMatrix indices");
    }
    const Ref<FeatureFrame> frame(new FeatureFrame(static_cast<unsigned>(features.cols())));
    for (int d = 0; d < features.cols(); ++d) {
        frame->values()[d] = saturate<int>(features.row(0)[d] * 65536.0f);
    }
    add(t, frame.get());
}

bool ScoreCache::hasFeatureFrame(int t) const {
    if (t < 0) return false;
    const int slot = slotOf(t);
    return slot < frameIndices.size() && frameIndices[slot] == t;
}

Ref<FeatureFrame> ScoreCache::getFeatureFrame(int t) const {
    if (!hasFeatureFrame(t)) {
        QEL_THROW(NoSuchElementException,
                  "ScoreCache::getFeatureFrame Requested frame not in buffer.");
    }
    return frames[slotOf(t)];
}

std::optional<ModelScore> ScoreCache::takeWildcardOff() {
    if (!registeredSet.test(modelN)) return {};
    int* end = registeredModels.end();
    int* place = std::find(registeredModels.begin(), end, modelN);
    if (place != end) {
        *place = registeredModels.back();
        registeredModels.resize(registeredModels.size() - 1);
    }
    return wildcardModelPenalty;
}

void ScoreCache::setWildcard(ModelScore* scores, const Array<int>& models,
                             ModelScore penalty) const {
    const ModelScore best = models.empty() ? ModelScore(0) : getMin(scores, models);
    scores[modelN] = min(best + penalty, WORSTSCORE);
}

void ScoreCache::scoreRows(const Array<Ref<ModelerFeature::PreparedFeature>>& features,
                           const Array<int>& models, Array<ModelScore*>& rows,
                           std::optional<ModelScore> wildcardPenalty) const {
    if (!models.empty() && !features.empty()) modeler->modelScore(features, models, rows);
    for (ModelScore* row : rows) {
        // A model that training never saw has no finite cost.
        for (int m : models) row[m] = min(row[m], WORSTSCORE);
        if (wildcardPenalty) setWildcard(row, models, *wildcardPenalty);
    }
}

ModelScore ScoreCache::getMin(const ModelScore* scores, const Array<int>& models) const {
    requireScores(scores, models);
    ModelScore best = scores[models[0]];
    for (int m : models) best = min(best, scores[m]);
    return best;
}

ModelScore ScoreCache::getMax(const ModelScore* scores, const Array<int>& models) const {
    requireScores(scores, models);
    ModelScore worst = scores[models[0]];
    for (int m : models) worst = max(worst, scores[m]);
    return worst;
}

ModelScore ScoreCache::getMean(const ModelScore* scores, const Array<int>& models) const {
    requireScores(scores, models);
    long long sum = 0;
    for (int m : models) sum += scores[m].raw();
    return ModelScore::fromRaw(static_cast<int>(sum / models.size()));
}

String ScoreCache::toString() const {
    StringBuffer text;
    text->append_("registerN:%d frame:%d", registeredModels.size(), frameX);
    if (registeredModels.empty() || !scores) return text;
    text->append(" min:");
    text->append(getMin(scores, registeredModels));
    text->append(" max:");
    text->append(getMax(scores, registeredModels));
    text->append(" mean:");
    text->append(getMean(scores, registeredModels));
    return text;
}

// --- ScoreCacheRegisteredModels

ScoreCacheRegisteredModels::ScoreCacheRegisteredModels(HmmSet* hmmSet, int frameN)
    : ScoreCache(hmmSet, frameN),
      row(static_cast<unsigned>(rowN), WORSTSCORE),
      scratch(static_cast<unsigned>(rowN), WORSTSCORE) {
    scores = row.data();
}

void ScoreCacheRegisteredModels::reset() {
    ScoreCache::reset();
    scoredN = 0;
}

void ScoreCacheRegisteredModels::add(int t, FeatureFrame* frame) {
    if (t < 0) QEL_THROW(IllegalArgumentException, "ScoreCache: negative frame");
    if (reusesReference(t, *frame)) {
        scoredN = registeredModels.size();
    } else {
        reset();
        setReference(t, *frame);
    }
    store(t);
}

void ScoreCacheRegisteredModels::scoreFrom(int first, int t) {
    const int n = registeredModels.size() - first;
    if (n <= 0) return;
    const Ref<FeatureFrame> frame = getFeatureFrame(t);
    const int* models = registeredModels.data() + first;
    modeler->modelScore(frame.get(), t, models, scratch.data(), static_cast<unsigned>(n));
    // A model that training never saw has no finite cost.
    for (int i = 0; i < n; ++i) row[models[i]] = min(scratch[i], WORSTSCORE);
}

void ScoreCacheRegisteredModels::computeScores(int t) {
    frameX = t;
    const std::optional<ModelScore> wildcardPenalty = takeWildcardOff();
    scoredN = std::min(scoredN, registeredModels.size());
    scoreFrom(scoredN, t);
    if (wildcardPenalty && !registeredModels.empty()) {
        setWildcard(row.data(), registeredModels, *wildcardPenalty);
    }
}

ModelScore ScoreCacheRegisteredModels::approximateBestScore(const Array<int>& models) {
    const int before = registeredModels.size();
    for (int m : models) registerModel(m);
    scoreFrom(before, frameX);
    return getMin(row.data(), registeredModels);
}

}  // namespace QEL
