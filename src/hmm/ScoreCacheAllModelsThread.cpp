#include "hmm/ScoreCacheAllModelsThread.h"

#include <algorithm>
#include <numeric>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

ScoreCacheAllModelsThread::ScoreCacheAllModelsThread(HmmSet* hmmSet, int frameN, int scoreRingN)
    : ScoreCache(hmmSet, frameN),
      allModels_(static_cast<unsigned>(modelN_)),
      scoreRingN_(scoreRingN),
      privateRow_(static_cast<unsigned>(rowN_), WORSTSCORE) {
    std::iota(allModels_.begin(), allModels_.end(), 0);
    start();
}

ScoreCacheAllModelsThread::~ScoreCacheAllModelsThread() {
    *Log::getInfo() << "ScoreCacheAllModelsThread::~ScoreCacheAllModelsThread signaled scoring "
                       "thread to exit\n";
    {
        const std::lock_guard lock(stateMutex_);
        stopping_ = true;
    }
    changed_.notify_all();
    waitUntilFinished();
}

void ScoreCacheAllModelsThread::clear() {
    const std::lock_guard lock(stateMutex_);
    ScoreCache::clear();
    scores_ = nullptr;
    current_ = nullptr;
    rows_.removeAllElements();
    lastAdded_ = lastScored_ = -1;
    failure_ = nullptr;
    ++generation_;
}

void ScoreCacheAllModelsThread::add(int t, FeatureFrame* frame) {
    if (t < 0) QEL_THROW(IllegalArgumentException, "ScoreCache: negative frame");
    if (!reusesReference(t, *frame)) setReference(t, *frame);
    {
        const std::lock_guard lock(stateMutex_);
        store(t);
        const int slot = rowSlotOf(t);
        if (slot >= rows_.size()) rows_.resize(slot + 1);
        if (referenceFrameX_ != t) {
            rows_[slot] = rows_[rowSlotOf(t - 1)];
        } else if (!rows_[slot] || rows_[slot]->getRefCount() > 1) {
            // The search may still read the old row, or the thread write it.
            rows_[slot] = new ModelScoreArray(rowN_);
        } else {
            rows_[slot]->isScored = false;
        }
        if (lastAdded_ < 0 || t <= lastAdded_) {
            // The thread may be at work on the frame that this one replaces.
            lastScored_ = lastAdded_ < 0 ? t - 1 : std::min(lastScored_, t - 1);
            ++generation_;
        }
        lastAdded_ = t;
    }
    changed_.notify_all();
}

void ScoreCacheAllModelsThread::computeScores(int t) {
    std::unique_lock lock(stateMutex_);
    if (!hasFeatureFrame(t) || t > lastAdded_) {
        QEL_THROW(IllegalStateException, "ScoreCache: the frame was not added");
    }
    if (!hasRow(t)) {
        frameX_ = t;
        lock.unlock();
        recomputeScores(t);
        return;
    }
    const Ref<ModelScoreArray> row = rows_[rowSlotOf(t)];
    changed_.wait(lock, [&] { return row->isScored || failure_; });
    if (!row->isScored) std::rethrow_exception(failure_);
    frameX_ = t;
    current_ = row;
    scores_ = row->scores.data();
}

void ScoreCacheAllModelsThread::recomputeScores(int t) {
    // A frame that reuses another one is the same object.
    int reference = t;
    while (hasFeatureFrame(reference - 1) && frames_[slotOf(reference - 1)] == frames_[slotOf(t)]) {
        --reference;
    }
    const std::optional<ModelScore> wildcardPenalty = takeWildcardOff();
    std::fill(privateRow_.begin(), privateRow_.end(), WORSTSCORE);
    Array<ModelScore*> row{privateRow_.data()};
    // Some models can't score in two threads at a time.
    const std::unique_lock batch = pause();
    scoreRows({modeler_->prepareFeature(frames_[slotOf(t)].get(), reference)}, registeredModels_,
              row, wildcardPenalty);
    scores_ = privateRow_.data();
}

ModelScore ScoreCacheAllModelsThread::approximateBestScore(const Array<int>&) {
    return getMin(scores_, registeredModels_);
}

std::unique_lock<std::mutex> ScoreCacheAllModelsThread::pause() {
    // Keeps the scoring thread from taking the mutex again and again.
    {
        const std::lock_guard lock(stateMutex_);
        ++pausing_;
    }
    std::unique_lock guard(batchMutex_);
    {
        const std::lock_guard lock(stateMutex_);
        --pausing_;
    }
    changed_.notify_all();
    return guard;
}

void ScoreCacheAllModelsThread::run() {
    for (;;) {
        {
            std::unique_lock lock(stateMutex_);
            changed_.wait(lock, [&] { return stopping_ || (pausing_ == 0 && hasWork()); });
            if (stopping_) break;
        }
        const std::lock_guard batch(batchMutex_);
        scoreBatch();
    }
    *Log::getInfo() << "ScoreCacheAllModelsThread::run scoring thread exiting\n";
}

/// How many frames to score at once. The lead over the search at most doubles, so that a search
/// that waits gets its frame at once.
int ScoreCacheAllModelsThread::batchSize() const {
    if (frameX_ == INDEXNULL) return 1;
    const int n = std::min(lastScored_ + 1 - frameX_, lastAdded_ - lastScored_);
    return std::max(n > 2 ? n & ~1 : n, 1);
}

void ScoreCacheAllModelsThread::scoreBatch() {
    Array<Ref<ModelScoreArray>> batch;
    Array<Ref<FeatureFrame>> batchFrames;
    Array<int> indices;
    std::unique_lock lock(stateMutex_);
    if (!hasWork()) return;
    const int ofGeneration = generation_;
    const ModelScore wildcardPenalty = wildcardModelPenalty_;
    const int last = lastScored_ + batchSize();
    for (int t = lastScored_ + 1; t <= last; ++t) {
        if (!hasFeatureFrame(t) || !hasRow(t)) continue;
        const Ref<ModelScoreArray>& row = rows_[rowSlotOf(t)];
        if (row->isScored || (!batch.empty() && batch.back() == row)) continue;
        batch.pushBack(row);
        batchFrames.pushBack(frames_[slotOf(t)]);
        indices.pushBack(t);
    }
    lock.unlock();

    std::exception_ptr thrown;
    try {
        Array<Ref<ModelerFeature::PreparedFeature>> features;
        Array<ModelScore*> batchRows;
        for (int i = 0; i < batch.size(); ++i) {
            features.pushBack(modeler_->prepareFeature(batchFrames[i].get(), indices[i]));
            batchRows.pushBack(batch[i]->scores.data());
        }
        scoreRows(features, allModels_, batchRows, wildcardPenalty);
    } catch (...) {
        thrown = std::current_exception();
    }

    lock.lock();
    if (generation_ != ofGeneration) return;
    if (thrown) {
        failure_ = std::move(thrown);
    } else {
        for (const Ref<ModelScoreArray>& row : batch) row->isScored = true;
        lastScored_ = last;
    }
    lock.unlock();
    changed_.notify_all();
}

}  // namespace QEL
