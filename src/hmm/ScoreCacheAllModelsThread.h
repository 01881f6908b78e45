#pragma once

#include <condition_variable>
#include <exception>

#include "base/os/linux/Thread.h"
#include "hmm/ScoreCache.h"

namespace QEL {

/// Scores all models on a thread of its own, ahead of the search. Everything else is called on the
/// search's thread. Frames that lie too far back are scored again where they are asked for.
class ScoreCacheAllModelsThread final : public ScoreCache, private Thread {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/ScoreCacheAllModelsThread", ScoreCache)

public:
    /// Keeps the costs of `scoreRingN` frames; of all when it is 0.
    ScoreCacheAllModelsThread(HmmSet* hmmSet, int frameN, int scoreRingN);
    ~ScoreCacheAllModelsThread() override;

    void clear() override;
    using ScoreCache::add;
    void add(int t, FeatureFrame* frame) override;
    /// Waits until the frame is scored. Throws what stopped the scoring.
    void computeScores(int t) override;
    ModelScore approximateBestScore(const Array<int>& models) override;
    std::unique_lock<std::mutex> pause() override;

private:
    void run() override;
    bool hasWork() const { return lastAdded_ > lastScored_ && !failure_; }
    int batchSize() const;
    void scoreBatch();
    void recomputeScores(int t);
    int rowSlotOf(int t) const { return scoreRingN_ >= 1 ? t % scoreRingN_ : t; }
    bool hasRow(int t) const { return scoreRingN_ < 1 || lastAdded_ - t < scoreRingN_; }

    Array<int> allModels_;
    int scoreRingN_;
    Array<ModelScore> privateRow_;  // The costs of a frame that is scored a second time.
    Ref<ModelScoreArray> current_;

    std::mutex batchMutex_;  // Held while the thread scores. Locked before `stateMutex_`.
    std::mutex
        stateMutex_;  // Guards all that follows, `frameX`, and changes of the ring of frames.
    std::condition_variable changed_;
    Array<Ref<ModelScoreArray>> rows_;  // Frames that reuse another one share its row.
    int lastAdded_ = -1;
    int lastScored_ = -1;
    // Goes up when all frames are forgotten. Costs for an earlier generation come too late.
    int generation_ = 0;
    int pausing_ = 0;
    bool stopping_ = false;
    std::exception_ptr failure_;
};

}  // namespace QEL
