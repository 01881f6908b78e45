#include "hmm/ScoreCacheAllModels.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

ScoreCacheAllModels::ScoreCacheAllModels(HmmSet* hmmSet, int frameN, int scoreFrameN)
    : ScoreCache(hmmSet, frameN), scoreFrameN_(scoreFrameN) {
    QEL_ASSERT(scoreFrameN > 0);
    QEL_ASSERT(frameN == 0 || frameN >= scoreFrameN);
    const int n = std::max(frameN, scoreFrameN);
    *Log::getInfo() << "ScoreCache::ensureCapacity " << n << " frames\n";
    const auto capacity = static_cast<std::size_t>(n);
    frames_.ensureCapacity(capacity);
    frameIndices_.ensureCapacity(capacity);
    rows_.ensureCapacity(capacity);
}

void ScoreCacheAllModels::clear() {
    ScoreCache::clear();
    scores_ = nullptr;
    current_ = nullptr;
    rows_.removeAllElements();
    lastAdded_ = -1;
}

void ScoreCacheAllModels::add(int t, FeatureFrame* frame) {
    if (t < 0) QEL_THROW(IllegalArgumentException, "ScoreCache: negative frame");
    if (!reusesReference(t, *frame)) setReference(t, *frame);
    store(t);
    const int slot = slotOf(t);
    if (slot >= rows_.size()) rows_.resize(slot + 1);
    if (referenceFrameX_ != t) {
        rows_[slot] = rows_[slotOf(t - 1)];
    } else {
        rows_[slot] = new ModelScoreArray(rowN_);
        rows_[slot]->feature = modeler_->prepareFeature(frames_[slot].get(), t);
    }
    lastAdded_ = t;
}

void ScoreCacheAllModels::computeScores(int t) {
    if (!hasFeatureFrame(t)) {
        QEL_THROW(IllegalStateException, "ScoreCache: the frame was not added");
    }
    if (!rows_[slotOf(t)]->isScored) computeScoresMultiFrame(t);
    frameX_ = t;
    current_ = rows_[slotOf(t)];
    scores_ = current_->scores.data();
}

void ScoreCacheAllModels::computeScoresMultiFrame(int t) {
    Array<Ref<ModelScoreArray>> batch;
    Array<Ref<ModelerFeature::PreparedFeature>> features;
    Array<ModelScore*> batchRows;
    for (int x = t; x - t < scoreFrameN_ && x <= lastAdded_; ++x) {
        if (!hasFeatureFrame(x)) continue;
        const Ref<ModelScoreArray>& row = rows_[slotOf(x)];
        if (row->isScored || (!batch.empty() && batch.back() == row)) continue;
        batch.pushBack(row);
        features.pushBack(row->feature);
        batchRows.pushBack(row->scores.data());
    }
    const std::optional<ModelScore> wildcardPenalty = takeWildcardOff();
    scoreRows(features, registeredModels_, batchRows, wildcardPenalty);
    for (const Ref<ModelScoreArray>& row : batch) {
        row->isScored = true;
        row->feature = nullptr;
    }
}

ModelScore ScoreCacheAllModels::approximateBestScore(const Array<int>&) {
    return getMin(scores_, registeredModels_);
}

}  // namespace QEL
