#pragma once

#include "decoder/ResultContainer.h"
#include "recognition/IConfidenceGraphGenerator.h"
#include "recognition/ResultFilter.h"

namespace QEL {

/// The result of a context. All times are milliseconds since the beginning of the audio source.
class EngineResultContainer : public ResultContainer {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/EngineResultContainer", ResultContainer)

public:
    EngineResultContainer(DecoderBase* decoder, ScoreCache* scoreCache, ResultFilter* resultFilter,
                          long long startTime, int frameN, float framesPerSecond, bool isPartial,
                          RejectionModel* rejectionModel,
                          IConfidenceGraphGenerator* confidenceGraphGenerator);
    /// Returns null when a final result is wanted but no sentence is complete.
    static Ref<EngineResultContainer> construct(DecoderBase* decoder, ScoreCache* scoreCache,
                                                ResultFilter* resultFilter, long long startTime,
                                                int frameN, float framesPerSecond, bool isPartial,
                                                RejectionModel* rejectionModel,
                                                IConfidenceGraphGenerator* generator);

    void setResultFrameN(int n) override;
    const Array<Ref<ResultToken>>& getTokens(bool withConfidence) const;
    int getFinalizedTokenN() const;
    int getFinalizedHypoItemN(const Hypo* hypo) const;
    /// Returns 1 when there is no model that judges the result.
    float getConfidence() const;
    long long getEndTime() const;
    Ref<IConfidenceGraphIterator> getConfidenceGraph();
    bool isPartial() const { return isPartial_; }
    /// How much the cost of ending a sentence counts: not at all in partial results.
    ModelScore getFinalWeight() const { return ModelScore(isPartial_ ? 0 : 1); }

    const long long startTime;
    const float framesPerSecond;
    /// The frame of the audio source where the utterance began. A limit set by `setResultFrameN`
    /// counts from here.
    int firstFrameX = 0;
    /// Whether another context may still be heard in place of this one: then no word is final.
    bool isContested = false;

private:
    Ref<ResultFilter> resultFilter_;
    mutable Array<Ref<ResultToken>> tokens_;
    mutable int finalizedTokenN_ = 0;
    mutable bool tokensValid_ = false;
    mutable bool confidenceValid_ = false;
    mutable float confidence_ = 1.0f;
    int frameN_;
    bool isPartial_;
    Ref<RejectionModel> rejectionModel_;
    Ref<IConfidenceGraphGenerator> confidenceGraphGenerator_;
    Ref<IConfidenceGraphIterator> confidenceGraph_;
};

}  // namespace QEL
