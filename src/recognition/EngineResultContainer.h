#pragma once

#include "decoder/ResultContainer.h"
#include "recognition/IConfidenceGraphGenerator.h"
#include "recognition/ResultFilter.h"

namespace QEL {

/// A context's result. All times are milliseconds of the audio source.
class EngineResultContainer : public ResultContainer {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/EngineResultContainer", ResultContainer)

public:
    EngineResultContainer(DecoderBase* decoder, ScoreCache* scoreCache, ResultFilter* resultFilter,
                          long long startTime, int frameN, float framesPerSecond, bool isPartial,
                          RejectionModel* rejectionModel,
                          IConfidenceGraphGenerator* confidenceGraphGenerator);
    /// Null when a final result is wanted and no sentence was completed.
    static Ref<EngineResultContainer> construct(DecoderBase* decoder, ScoreCache* scoreCache,
                                                ResultFilter* resultFilter, long long startTime,
                                                int frameN, float framesPerSecond, bool isPartial,
                                                RejectionModel* rejectionModel,
                                                IConfidenceGraphGenerator* generator);

    void setResultFrameN(int n) override;
    const Array<Ref<ResultToken>>& getTokens(bool withConfidence) const;
    int getFinalizedTokenN() const;
    int getFinalizedHypoItemN(const Hypo* hypo) const;
    /// 1 when nobody judges it.
    float getConfidence() const;
    long long getEndTime() const;
    Ref<IConfidenceGraphIterator> getConfidenceGraph();
    bool isPartial() const { return isPartial_; }
    /// How much the end of a sentence counts.
    ModelScore getFinalWeight() const { return ModelScore(isPartial_ ? 0 : 1); }

    const long long startTime;
    const float framesPerSecond;

private:
    Ref<ResultFilter> resultFilter;
    mutable Array<Ref<ResultToken>> tokens;
    mutable int finalizedTokenN = 0;
    mutable bool tokensValid = false;
    mutable bool confidenceValid = false;
    mutable float confidence = 1.0f;
    int frameN;
    bool isPartial_;
    Ref<RejectionModel> rejectionModel;
    Ref<IConfidenceGraphGenerator> confidenceGraphGenerator;
    Ref<IConfidenceGraphIterator> confidenceGraph;
};

}  // namespace QEL
