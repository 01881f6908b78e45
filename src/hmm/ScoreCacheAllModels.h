#pragma once

#include "hmm/ScoreCache.h"

namespace QEL {

/// Scores several frames at once, which is faster when they were added ahead. All models must be
/// asked for before the first frame: what comes later has no costs in frames that are scored.
class ScoreCacheAllModels : public ScoreCache {
    QEL_OBJECT("com/velmorantigrix/tessaron/hmm/ScoreCacheAllModels", ScoreCache)

public:
    /// Scores up to `scoreFrameN` frames at once.
    ScoreCacheAllModels(HmmSet* hmmSet, int frameN, int scoreFrameN);

    void clear() override;
    using ScoreCache::add;
    void add(int t, FeatureFrame* frame) override;
    void computeScores(int t) override;
    ModelScore approximateBestScore(const Array<int>& models) override;
    /// Scores the frame and those that follow it.
    void computeScoresMultiFrame(int t);

private:
    int scoreFrameN_;
    int lastAdded_ = INDEXNULL;
    Ref<ModelScoreArray> current_;
    // The costs for each frame. A frame that reuses another one's costs shares its row.
    Array<Ref<ModelScoreArray>> rows_;
};

}  // namespace QEL
