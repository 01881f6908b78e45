#include "hmm/ScoreCacheAllModelsThread.h"

#include <algorithm>
#include <numeric>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL {

ScoreCacheAllModelsThread::ScoreCacheAllModelsThread(HmmSet* hmmSet, int frameN, int scoreRingN)
    : ScoreCache(hmmSet, frameN),
      allModels(static_cast<unsigned>(modelN)),
      scoreRingN(scoreRingN),
      privateRow(static_cast<unsigned>(rowN), WORSTSCORE) {
    std::iota(allModels.begin(), allModels.end(), 0);
    start();
}

ScoreCacheAllModelsThread::~ScoreCacheAllModelsThread() {
    *Log::getInfo() << "ScoreCacheAllModelsThread::~ScoreCacheAllModelsThread signaled scoring "
                       "thread to exit\n";
    {
        const std::lock_guard lock(stateMutex);
        stopping = true;
    }
    changed.notify_all();
    waitUntilFinished();
}

void ScoreCacheAllModelsThread::clear() {
    const std::lock_guard lock(stateMutex);
    ScoreCache::clear();
    scores = nullptr;
    current = nullptr;
    rows.removeAllElements();
    lastAdded = lastScored = -1;
    failure = nullptr;
    ++generation;
}

void ScoreCacheAllModelsThread::add(int t, FeatureFrame* frame) {
    if (t < 0) QEL_THROW(IllegalArgumentException, "ScoreCache: negative frame");
    const bool reuses = reusesReference(t, *frame);
    if (!reuses) setReference(t, *frame);
    {
        const std::lock_guard lock(stateMutex);
        store(t);
        const int slot = rowSlotOf(t);
        if (slot >= rows.size()) rows.resize(slot + 1);
        if (reuses) {
            rows[slot] = rows[rowSlotOf(t - 1)];
        } else if (!rows[slot] || rows[slot]->getRefCount() > 1) {
            // The search may still read the old row, or the thread write it.
            rows[slot] = new ModelScoreArray(rowN);
        } else {
            rows[slot]->isScored = false;
        }
        if (lastAdded < 0 || t <= lastScored) {
            lastScored = t - 1;
            ++generation;
        }
        lastAdded = t;
    }
    changed.notify_all();
}

void ScoreCacheAllModelsThread::computeScores(int t) {
    std::unique_lock lock(stateMutex);
    if (!hasFeatureFrame(t) || t > lastAdded) {
        QEL_THROW(IllegalStateException, "ScoreCache: the frame was not added");
    }
    if (!hasRow(t)) {
        frameX = t;
        lock.unlock();
        recomputeScores(t);
        return;
    }
    const Ref<ModelScoreArray> row = rows[rowSlotOf(t)];
    changed.wait(lock, [&] { return row->isScored || failure; });
    if (!row->isScored) std::rethrow_exception(failure);
    frameX = t;
    current = row;
    scores = row->scores.data();
}

void ScoreCacheAllModelsThread::recomputeScores(int t) {
    // A frame that reuses another one is the same object.
    int reference = t;
    while (hasFeatureFrame(reference - 1) && frames[slotOf(reference - 1)] == frames[slotOf(t)]) {
        --reference;
    }
    const std::optional<ModelScore> wildcardPenalty = takeWildcardOff();
    std::fill(privateRow.begin(), privateRow.end(), WORSTSCORE);
    Array<ModelScore*> row{privateRow.data()};
    scoreRows({modeler->prepareFeature(frames[slotOf(t)].get(), reference)}, registeredModels, row,
              wildcardPenalty);
    scores = privateRow.data();
}

ModelScore ScoreCacheAllModelsThread::approximateBestScore(const Array<int>&) {
    return getMin(scores, registeredModels);
}

std::unique_lock<std::mutex> ScoreCacheAllModelsThread::pause() {
    // Otherwise the thread could take the mutex for its next batch again and again.
    {
        const std::lock_guard lock(stateMutex);
        ++pausing;
    }
    std::unique_lock guard(batchMutex);
    {
        const std::lock_guard lock(stateMutex);
        --pausing;
    }
    changed.notify_all();
    return guard;
}

void ScoreCacheAllModelsThread::run() {
    for (;;) {
        {
            std::unique_lock lock(stateMutex);
            changed.wait(lock, [&] { return stopping || (pausing == 0 && hasWork()); });
            if (stopping) break;
        }
        const std::lock_guard batch(batchMutex);
        scoreBatch();
    }
    *Log::getInfo() << "ScoreCacheAllModelsThread::run scoring thread exiting\n";
}

/// The lead over the search at most doubles, so that a search that waits gets its frame at once.
int ScoreCacheAllModelsThread::batchSize() const {
    if (frameX == INDEXNULL) return 1;
    const int n = std::min(lastScored + 1 - frameX, lastAdded - lastScored);
    return std::max(n > 2 ? n & ~1 : n, 1);
}

void ScoreCacheAllModelsThread::scoreBatch() {
    Array<Ref<ModelScoreArray>> batch;
    Array<Ref<FeatureFrame>> batchFrames;
    Array<int> indices;
    std::unique_lock lock(stateMutex);
    if (!hasWork()) return;
    const int ofGeneration = generation;
    const ModelScore wildcardPenalty = wildcardModelPenalty;
    const int last = lastScored + batchSize();
    for (int t = lastScored + 1; t <= last; ++t) {
        if (!hasFeatureFrame(t) || !hasRow(t)) continue;
        const Ref<ModelScoreArray>& row = rows[rowSlotOf(t)];
        if (row->isScored || (!batch.empty() && batch.back() == row)) continue;
        batch.pushBack(row);
        batchFrames.pushBack(frames[slotOf(t)]);
        indices.pushBack(t);
    }
    lock.unlock();

    std::exception_ptr thrown;
    try {
        Array<Ref<ModelerFeature::PreparedFeature>> features;
        Array<ModelScore*> batchRows;
        for (int i = 0; i < batch.size(); ++i) {
            features.pushBack(modeler->prepareFeature(batchFrames[i].get(), indices[i]));
            batchRows.pushBack(batch[i]->scores.data());
        }
        scoreRows(features, allModels, batchRows, wildcardPenalty);
    } catch (...) {
        thrown = std::current_exception();
    }

    lock.lock();
    if (generation != ofGeneration) return;
    if (thrown) {
        failure = std::move(thrown);
    } else {
        for (const Ref<ModelScoreArray>& row : batch) row->isScored = true;
        lastScored = last;
    }
    lock.unlock();
    changed.notify_all();
}

}  // namespace QEL
