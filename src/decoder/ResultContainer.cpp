/*
 * Fetches results from the decoder when they are first asked for and keeps the latest of each
 * kind. A result is fetched again when its parameters differ from those of the kept one, or after
 * the number of frames has changed.
 */
#include "decoder/ResultContainer.h"

namespace QEL {

void ResultContainer::setResultFrameN(int n) {
    // Setting the same number again keeps all results.
    if (n == resultFrameN_) return;
    resultFrameN_ = n;
    hypo_ = nullptr;
    labelMap_ = nullptr;
    lattice_ = nullptr;
    lastFinalizedFrame_ = INDEXNULL;
}

Ref<Hypo> ResultContainer::getHypo(ModelScore weight) const {
    // A null result isn't remembered, so the decoder is asked again next time.
    if (!hypo_ || hypoWeight_ != weight) {
        hypo_ = decoder_->hypo(weight, resultFrameN_);
        hypoWeight_ = weight;
    }
    return hypo_;
}

Ref<LabelIterator> ResultContainer::getLabel(ModelScore weight) const {
    if (!labelMap_ || labelWeight_ != weight) {
        labelMap_ = decoder_->getLabel(scoreCache_.get(), weight, resultFrameN_);
        labelWeight_ = weight;
    }
    return labelMap_ ? labelMap_->find("foo") : nullptr;
}

Ref<Lattice> ResultContainer::getLattice(ModelScore weight, ModelScore beam, int mode) const {
    // Only one lattice is kept, so switching between two beams fetches it each time.
    if (!lattice_ || latticeBeam_ != beam || latticeMode_ != mode || latticeWeight_ != weight) {
        lattice_ = decoder_->lattice(weight, beam, mode, resultFrameN_);
        latticeBeam_ = beam;
        latticeMode_ = mode;
        latticeWeight_ = weight;
    }
    return lattice_;
}

int ResultContainer::getLastFinalizedFrame() const {
    // INDEXNULL stands for not asked yet. If the decoder itself returns it, the next call asks
    // again.
    if (lastFinalizedFrame_ == INDEXNULL) lastFinalizedFrame_ = decoder_->getLastFinalizedFrame();
    return lastFinalizedFrame_;
}

}  // namespace QEL
