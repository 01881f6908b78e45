#include "decoder/ResultContainer.h"

namespace QEL {

void ResultContainer::setResultFrameN(int n) {
    if (n == resultFrameN) return;
    resultFrameN = n;
    hypo_ = nullptr;
    lastFinalizedFrame_ = INDEXNULL;
}

Ref<Hypo> ResultContainer::getHypo(ModelScore weight) const {
    if (!hypo_ || hypoWeight_ != weight) {
        hypo_ = decoder_->hypo(weight, resultFrameN);
        hypoWeight_ = weight;
    }
    return hypo_;
}

int ResultContainer::getLastFinalizedFrame() const {
    if (lastFinalizedFrame_ == INDEXNULL) lastFinalizedFrame_ = decoder_->getLastFinalizedFrame();
    return lastFinalizedFrame_;
}

}  // namespace QEL
