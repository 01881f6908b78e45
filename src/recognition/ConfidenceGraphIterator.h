#pragma once

#include "fsm/IGraphIterator.h"
#include "inducer/DictExt.h"
#include "lattice/CnfNet.h"
#include "lattice/TokenMapper.h"
#include "util/InterpolatedArray.h"

namespace QEL {

/// Shows a confusion network as a chain of states: the arcs of state i are the alternatives at
/// place i and lead to state i + 1.
class ConfidenceGraphIterator : public IConfidenceGraphIterator {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ConfidenceGraphIterator",
               IConfidenceGraphIterator)

public:
    /// Times begin at `startTimeMs`. Without `dictExt`, spoken and written forms are the words
    /// themselves. Mappers may be null.
    ConfidenceGraphIterator(CnfNet* cnfNet, DictExt* dictExt, float framesPerSecond,
                            const InterpolatedArray* confidenceMap, TokenMapper* latticeMapper,
                            TokenMapper* synonymMapper, unsigned int startTimeMs = 0);

    Ref<IGraphIterator> copy() const override { return new ConfidenceGraphIterator(*this); }
    bool seekInitial() override;
    void seekState(unsigned long long state) override;
    unsigned long long getState() const override { return static_cast<unsigned int>(state_); }
    ModelScore getStateExitCost() const override {
        return isStateFinal() ? ModelScore(0) : WORSTSCORE;
    }
    bool isStateFinal() const override { return state_ == cnfNet_->getNodeN(); }
    bool hasArc() const override { return arc_ != LatticeIndexNULL; }
    bool seekFirstArc() override;
    bool nextArc() override;
    unsigned int getArcN() const override;
    unsigned long long getArcTargetState() const override;
    /// Returns an empty text for the arc that stands for no word.
    String getArcWord() const override;
    ModelScore getArcCost() const override;
    bool isArcEmpty() const override { return arc().isEmpty; }
    Ref<Vocab> getVocab() const override;
    String getArcSpokenForm() const override;
    String getArcWrittenForm() const override;
    unsigned int getArcStartTime() const override { return timeOf(arc().fromX); }
    unsigned int getArcEndTime() const override { return timeOf(arc().toX); }
    ModelScore getArcConfidence() const override { return ModelScore(arc().post); }
    Ref<ResultToken> getResultToken() const override;

    const Ref<CnfNet>& getCnfNet() const { return cnfNet_; }
    /// Writes the network's confidences into the words of the hypothesis.
    void setHypoConfidences(Hypo* hypo) const;

private:
    /// The present arc. Throws when there is none.
    const CnfNetArc& arc() const;
    unsigned int timeOf(int frame) const;
    const Array<int>& slot() const { return cnfNet_->getNode(state_).arcXs; }

    Ref<CnfNet> cnfNet_;
    Ref<DictExt> dictExt_;
    int state_ = 0;
    int arc_ = LatticeIndexNULL;
    int arcPos_ = 0;
    float framesPerSecond_;
    Ref<const InterpolatedArray> confidenceMap_;
    Ref<TokenMapper> latticeMapper_;
    Ref<TokenMapper> synonymMapper_;
    unsigned int startTime_;
};

}  // namespace QEL
