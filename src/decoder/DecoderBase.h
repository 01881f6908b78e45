#pragma once

#include <algorithm>

#include "fsm/Fsm.h"
#include "hmm/LabelMap.h"
#include "hmm/ScoreCache.h"
#include "lattice/Hypo.h"
#include "lattice/Lattice.h"

namespace QEL {

/// A search that goes through speech frame by frame: `registerModels`, then, when the cache has
/// scored them, `processRegisteredModels`. Results may be asked for after any frame.
///
/// A result's `weight` counts the exit costs: with 0 it may end anywhere, with any other only where
/// the machine accepts. `frameN` asks for the result up to an earlier frame, -1 for the latest.
class DecoderBase : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/DecoderBase", RefObject)

public:
    enum BacktraceType { ALL = 1, FILLER_ONLY = 2, NON_FILLER_ONLY = 3 };

    virtual Ref<Fsm> getFsm() const = 0;
    virtual Ref<HmmSet> getHmmSet() const = 0;
    /// The number of frames processed.
    virtual int getFrameIndex() const = 0;
    virtual void registerModels(ScoreCache* cache) const = 0;
    virtual void processRegisteredModels(ScoreCache* cache) = 0;
    /// `WORSTSCORE` or more when the search has died.
    virtual ModelScore getBestScore() const = 0;
    virtual ModelScore getAcousticPortionOfBestScore() const = 0;
    virtual bool didExpandWordsInLastFrame() const = 0;
    /// The best word end of the last frame, with its exit cost, which is also written out.
    virtual ModelScore bestBacktraceScore(ModelScore weight, BacktraceType type,
                                          ModelScore& finalCost) const = 0;
    /// The frames since the last word that is no filler, or for other types those of the last word.
    virtual int bestBacktraceFrameN(ModelScore weight, BacktraceType type) const = 0;
    /// Up to here the result can't change any more; -1 when nothing is final.
    virtual int getLastFinalizedFrame() const = 0;
    virtual Ref<Hypo> hypo(ModelScore weight, int frameN) const = 0;
    /// The states of the best hypothesis, in a label named "foo". Without a result the map may lack
    /// it.
    virtual Ref<LabelMap> getLabel(ScoreCache* cache, ModelScore weight, int frameN) const = 0;
    /// The words that end a path which is at most `beam` worse than the best one.
    virtual Ref<Lattice> lattice(ModelScore weight, ModelScore beam, int mode,
                                 int frameN) const = 0;
    /// Whether the best path is within a sentence that can't end behind its last word.
    virtual bool isWithinSentence() const { return false; }
    virtual int getActiveNodeN() const = 0;
    /// The dictionary's entry of "%wildcard", or none.
    virtual int getWildcardDictIndex() const { return INDEXNULL; }
    /// What the last frame costs as noise, or in other sounds than words. Where these fit much
    /// better than all words, the search may take less care.
    virtual void compareWithNoise(ModelScore /*cost*/) {}
    /// Of `hypo(weight, -1)`, which can have thousands of words.
    virtual HypoSummary summarizeHypo(ModelScore weight) const {
        return hypo(weight, -1)->summarize();
    }

    Ref<HmmMap> getHmmMap() const { return checkedCast<HmmMap>(getHmmSet().get()); }

protected:
    /// The score of a path that is so much worse than the best one, however high both are.
    ModelScore scoreBehindBest(long long distance) const {
        const long long score = std::min(getBestScore().raw() + distance, WORSTSCORE.raw() - 1LL);
        return ModelScore::fromRaw(static_cast<int>(score));
    }
};

}  // namespace QEL
