#pragma once

#include <algorithm>

#include "fsm/Fsm.h"
#include "hmm/LabelMap.h"
#include "hmm/ScoreCache.h"
#include "lattice/Hypo.h"
#include "lattice/Lattice.h"

namespace QEL {

/// A search that goes through speech frame by frame: call `registerModels`, let the cache score the
/// models, then call `processRegisteredModels`. Results may be asked for after any frame.
///
/// `weight` says how much the cost of ending a sentence counts: with 0, a result may end anywhere,
/// otherwise only where the machine accepts. `frameN` asks for the result up to an earlier frame,
/// -1 for the latest.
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
    /// The score of the best path; `WORSTSCORE` or more when no path is left.
    virtual ModelScore getBestScore() const = 0;
    virtual ModelScore getAcousticPortionOfBestScore() const = 0;
    virtual bool didExpandWordsInLastFrame() const = 0;
    /// The score of the last frame's best word end, with the cost of ending there. It is also
    /// written to the parameter behind.
    virtual ModelScore bestBacktraceScore(ModelScore weight, BacktraceType type,
                                          ModelScore& finalCost) const = 0;
    /// How many frames have passed since the last word that is no filler; for other types how many
    /// frames the last word has.
    virtual int bestBacktraceFrameN(ModelScore weight, BacktraceType type) const = 0;
    /// The result can't change any more up to this frame; -1 when nothing is final.
    virtual int getLastFinalizedFrame() const = 0;
    virtual Ref<Hypo> hypo(ModelScore weight, int frameN) const = 0;
    /// The states of the best hypothesis, in a label named "foo". Without a result the label may be
    /// missing.
    virtual Ref<LabelMap> getLabel(ScoreCache* cache, ModelScore weight, int frameN) const = 0;
    /// The words of all paths that are at most `beam` worse than the best one.
    virtual Ref<Lattice> lattice(ModelScore weight, ModelScore beam, int mode,
                                 int frameN) const = 0;
    /// Whether the best path is inside a sentence that can't end behind its last word.
    virtual bool isWithinSentence() const { return false; }
    virtual int getActiveNodeN() const = 0;
    /// The dictionary's entry of "%wildcard", or none.
    virtual int getWildcardDictIndex() const { return INDEXNULL; }
    /// Tells the search what the last frame costs as noise, or as sounds that form no words. Where
    /// these fit much better than all words, the search may be less thorough.
    virtual void compareWithNoise(ModelScore /*cost*/) {}
    /// Sums up `hypo(weight, -1)`, which can have thousands of words.
    virtual HypoSummary summarizeHypo(ModelScore weight) const {
        return hypo(weight, -1)->summarize();
    }

    Ref<HmmMap> getHmmMap() const { return checkedCast<HmmMap>(getHmmSet().get()); }

protected:
    /// The score of a path that is worse than the best one by `distance`, even where scores reach
    /// their limit.
    ModelScore scoreBehindBest(long long distance) const {
        const long long score = std::min(getBestScore().raw() + distance, WORSTSCORE.raw() - 1LL);
        return ModelScore::fromRaw(static_cast<int>(score));
    }
};

}  // namespace QEL
