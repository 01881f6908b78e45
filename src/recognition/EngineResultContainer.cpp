#include "recognition/EngineResultContainer.h"

namespace QEL {

EngineResultContainer::EngineResultContainer(DecoderBase* decoder, ScoreCache* scoreCache,
                                             ResultFilter* resultFilter, long long startTime,
                                             int frameN, float framesPerSecond, bool isPartial,
                                             RejectionModel* rejectionModel,
                                             IConfidenceGraphGenerator* confidenceGraphGenerator)
    : ResultContainer(decoder, scoreCache),
      startTime(startTime),
      framesPerSecond(framesPerSecond),
      resultFilter(resultFilter),
      frameN(frameN),
      isPartial_(isPartial),
      rejectionModel(rejectionModel),
      confidenceGraphGenerator(confidenceGraphGenerator) {}

Ref<EngineResultContainer> EngineResultContainer::construct(
    DecoderBase* decoder, ScoreCache* scoreCache, ResultFilter* resultFilter, long long startTime,
    int frameN, float framesPerSecond, bool isPartial, RejectionModel* rejectionModel,
    IConfidenceGraphGenerator* generator) {
    const Ref<EngineResultContainer> result(
        new EngineResultContainer(decoder, scoreCache, resultFilter, startTime, frameN,
                                  framesPerSecond, isPartial, rejectionModel, generator));
    // The result keeps the hypothesis for its tokens.
    if (!isPartial && result->getHypo(ModelScore(1))->getCost() >= WORSTSCORE) return nullptr;
    return result;
}

const Array<Ref<ResultToken>>& EngineResultContainer::getTokens(bool withConfidence) const {
    if (withConfidence && rejectionModel && !confidenceValid) {
        confidence =
            rejectionModel->acceptHypo(const_cast<EngineResultContainer*>(this), getFinalWeight());
        confidenceValid = true;
        // The model has written into the words.
        tokensValid = false;
    }
    if (tokensValid) return tokens;
    const Ref<Hypo> hypo = getHypo(getFinalWeight());
    const Array<Ref<ResultToken>> all =
        resultFilter->getHypoTokens(hypo.get(), startTime, framesPerSecond);
    const auto sequence = PartialResultTokenSequence::construct(
        all, isPartial_ ? getFinalizedHypoItemN(hypo.get()) : all.size(), isPartial_);
    resultFilter->filterPartial(sequence.get());
    tokens = sequence->getTokens();
    finalizedTokenN = sequence->getFinalizedTokenN();
    tokensValid = true;
    return tokens;
}

int EngineResultContainer::getFinalizedTokenN() const {
    getTokens(false);
    return finalizedTokenN;
}

int EngineResultContainer::getFinalizedHypoItemN(const Hypo* hypo) const {
    const int last = getLastFinalizedFrame();
    int n = 0;
    for (const HypoItem& item : hypo->items) n += item.to <= last;
    return n;
}

float EngineResultContainer::getConfidence() const {
    if (rejectionModel && !confidenceValid) getTokens(true);
    return confidence;
}

long long EngineResultContainer::getEndTime() const {
    const auto timeOf = [&](int frames) {
        return static_cast<long long>(frames * 1000.0 / static_cast<double>(framesPerSecond));
    };
    // The frames are counted from the start of the source, those of the limit from the result's.
    const long long end = timeOf(frameN);
    return resultFrameN < 0 ? end : std::min(end, startTime + timeOf(resultFrameN));
}

Ref<IConfidenceGraphIterator> EngineResultContainer::getConfidenceGraph() {
    if (!confidenceGraph && confidenceGraphGenerator) {
        confidenceGraph = confidenceGraphGenerator->createGraph(this);
    }
    return confidenceGraph;
}

void EngineResultContainer::setResultFrameN(int n) {
    if (n == resultFrameN) return;
    ResultContainer::setResultFrameN(n);
    tokens.removeAllElements();
    tokensValid = false;
    confidenceGraph = nullptr;
}

}  // namespace QEL
