/*
 * Turns the decoder's hypothesis into tokens, a confidence and a graph of alternatives, which are
 * made on demand and then kept. `getTokens` does the main work: it may first let the rejection
 * model judge the result, then filters the hypothesis into tokens and counts the finalized ones.
 * `getFinalizedTokenN` and `getConfidence` go through it to fill the values they return.
 * `setResultFrameN` drops the tokens and the graph, so that the next request makes them anew.
 */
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
      resultFilter_(resultFilter),
      frameN_(frameN),
      isPartial_(isPartial),
      rejectionModel_(rejectionModel),
      confidenceGraphGenerator_(confidenceGraphGenerator) {}

Ref<EngineResultContainer> EngineResultContainer::construct(
    DecoderBase* decoder, ScoreCache* scoreCache, ResultFilter* resultFilter, long long startTime,
    int frameN, float framesPerSecond, bool isPartial, RejectionModel* rejectionModel,
    IConfidenceGraphGenerator* generator) {
    // The reference owns the new object, so it is freed when null is returned below. Partial
    // results skip that test.
    const Ref<EngineResultContainer> result(
        new EngineResultContainer(decoder, scoreCache, resultFilter, startTime, frameN,
                                  framesPerSecond, isPartial, rejectionModel, generator));
    // Computing the hypothesis here costs no extra time, since the result keeps it for its tokens.
    if (!isPartial && result->getHypo(ModelScore(1))->getCost() >= WORSTSCORE) return nullptr;
    return result;
}

// The returned reference is to the kept array, so its contents change when the tokens are made
// anew.
const Array<Ref<ResultToken>>& EngineResultContainer::getTokens(bool withConfidence) const {
    // `confidenceValid_` is still false while the model runs. A model that called
    // `getTokens(true)` or `getConfidence` on this result would therefore start itself again.
    if (withConfidence && rejectionModel_ && !confidenceValid_) {
        confidence_ =
            rejectionModel_->acceptHypo(const_cast<EngineResultContainer*>(this), getFinalWeight());
        confidenceValid_ = true;
        // The tokens must be made anew, since the model has written confidences into the words.
        tokensValid_ = false;
    }
    if (tokensValid_) return tokens_;
    const Ref<Hypo> hypo = getHypo(getFinalWeight());
    const Array<Ref<ResultToken>> all =
        resultFilter_->getHypoTokens(hypo.get(), startTime, framesPerSecond);
    // In a final result all tokens count as finalized, in a partial one only the items that
    // `getFinalizedHypoItemN` counts.
    const auto sequence = PartialResultTokenSequence::construct(
        all, isPartial_ ? getFinalizedHypoItemN(hypo.get()) : all.size(), isPartial_);
    resultFilter_->filterPartial(sequence.get());
    // Tokens and count are both read after the filter, so that they describe the same sequence.
    tokens_ = sequence->getTokens();
    finalizedTokenN_ = sequence->getFinalizedTokenN();
    tokensValid_ = true;
    return tokens_;
}

int EngineResultContainer::getFinalizedTokenN() const {
    // Passing false gets the count without starting the rejection model.
    getTokens(false);
    return finalizedTokenN_;
}

int EngineResultContainer::getFinalizedHypoItemN(const Hypo* hypo) const {
    if (isContested) return 0;
    const int last = getLastFinalizedFrame();
    int n = 0;
    // Items that end at frames 10, 25 and 40 give 2 when the last finalized frame is 25, since the
    // limit itself counts.
    for (const HypoItem& item : hypo->items) n += item.to <= last;
    return n;
}

float EngineResultContainer::getConfidence() const {
    if (rejectionModel_ && !confidenceValid_) getTokens(true);
    return confidence_;
}

long long EngineResultContainer::getEndTime() const {
    // A negative limit means none. With 500 frames, a start at frame 100, a limit of 300 and 100
    // frames per second, n is min(500, 400) = 400 and the end 4000 ms.
    const int n = resultFrameN_ < 0 ? frameN_ : std::min(frameN_, firstFrameX + resultFrameN_);
    return static_cast<long long>(n * 1000.0 / static_cast<double>(framesPerSecond));
}

Ref<IConfidenceGraphIterator> EngineResultContainer::getConfidenceGraph() {
    // If the generator returns null, nothing is kept and the next call tries again.
    if (!confidenceGraph_ && confidenceGraphGenerator_) {
        confidenceGraph_ = confidenceGraphGenerator_->createGraph(this);
    }
    return confidenceGraph_;
}

void EngineResultContainer::setResultFrameN(int n) {
    // Setting the same limit again keeps the tokens and the graph.
    if (n == resultFrameN_) return;
    ResultContainer::setResultFrameN(n);
    tokens_.removeAllElements();
    tokensValid_ = false;
    confidenceGraph_ = nullptr;
}

}  // namespace QEL
