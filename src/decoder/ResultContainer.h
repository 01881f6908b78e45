#pragma once

#include "decoder/DecoderBase.h"

namespace QEL {

/// The results of a decoder, which must not go on meanwhile. Each result is made once, and callers
/// don't change it.
class ResultContainer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/decoder/ResultContainer", RefObject)

public:
    ResultContainer(DecoderBase* decoder, ScoreCache* scoreCache)
        : decoder_(decoder), scoreCache_(scoreCache) {}

    /// Results only cover the first n frames.
    virtual void setResultFrameN(int n);
    bool isLimited() const { return resultFrameN_ >= 0; }
    Ref<Hypo> getHypo(ModelScore weight) const;
    /// An iterator over the states of the best hypothesis. It is at its end when there is no
    /// hypothesis.
    Ref<LabelIterator> getLabel(ModelScore weight) const;
    Ref<Lattice> getLattice(ModelScore weight, ModelScore beam, int mode) const;
    int getLastFinalizedFrame() const;
    Ref<Fsm> getFsm() const { return decoder_->getFsm(); }
    Ref<HmmSet> getHmmSet() const { return decoder_->getHmmSet(); }
    const Ref<DecoderBase>& getDecoder() const { return decoder_; }
    const Ref<ScoreCache>& getScoreCache() const { return scoreCache_; }

protected:
    int resultFrameN_ = -1;

private:
    Ref<DecoderBase> decoder_;
    Ref<ScoreCache> scoreCache_;
    mutable Ref<LabelMap> labelMap_;
    mutable Ref<Hypo> hypo_;
    mutable ModelScore hypoWeight_{0};
    mutable ModelScore labelWeight_{0};
    mutable Ref<Lattice> lattice_;
    mutable int latticeMode_ = 0;
    mutable ModelScore latticeBeam_{0};
    mutable ModelScore latticeWeight_{0};
    mutable int lastFinalizedFrame_ = INDEXNULL;
};

}  // namespace QEL
