#pragma once

#include "decoder/DecoderBase.h"

namespace QEL {

/// The results of a decoder that stands still, each made once. Callers don't change them.
class ResultContainer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/ResultContainer", RefObject)

public:
    ResultContainer(DecoderBase* decoder, ScoreCache* scoreCache)
        : decoder(decoder), scoreCache(scoreCache) {}

    /// Limits the results to the first n frames.
    virtual void setResultFrameN(int n);
    Ref<Hypo> getHypo(ModelScore weight) const;
    /// On the states of the best hypothesis; at its end when there is none.
    Ref<LabelIterator> getLabel(ModelScore weight) const;
    Ref<Lattice> getLattice(ModelScore weight, ModelScore beam, int mode) const;
    int getLastFinalizedFrame() const;
    Ref<Fsm> getFsm() const { return decoder->getFsm(); }
    Ref<HmmSet> getHmmSet() const { return decoder->getHmmSet(); }
    const Ref<DecoderBase>& getDecoder() const { return decoder; }
    const Ref<ScoreCache>& getScoreCache() const { return scoreCache; }

protected:
    int resultFrameN = -1;

private:
    Ref<DecoderBase> decoder;
    Ref<ScoreCache> scoreCache;
    mutable Ref<LabelMap> labelMap;
    mutable Ref<Hypo> hypo;
    mutable ModelScore hypoWeight{0};
    mutable ModelScore labelWeight{0};
    mutable Ref<Lattice> lattice;
    mutable int latticeMode = 0;
    mutable ModelScore latticeBeam{0};
    mutable ModelScore latticeWeight{0};
    mutable int lastFinalizedFrame = INDEXNULL;
};

}  // namespace QEL
