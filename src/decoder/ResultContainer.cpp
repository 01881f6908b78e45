#include "decoder/ResultContainer.h"

namespace QEL {

void ResultContainer::setResultFrameN(int n) {
    if (n == resultFrameN) return;
    resultFrameN = n;
    hypo = nullptr;
    labelMap = nullptr;
    lattice = nullptr;
    lastFinalizedFrame = INDEXNULL;
}

Ref<Hypo> ResultContainer::getHypo(ModelScore weight) const {
    if (!hypo || hypoWeight != weight) {
        hypo = decoder->hypo(weight, resultFrameN);
        hypoWeight = weight;
    }
    return hypo;
}

Ref<LabelIterator> ResultContainer::getLabel(ModelScore weight) const {
    if (!labelMap || labelWeight != weight) {
        labelMap = decoder->getLabel(scoreCache.get(), weight, resultFrameN);
        labelWeight = weight;
    }
    return labelMap ? labelMap->find("foo") : nullptr;
}

Ref<Lattice> ResultContainer::getLattice(ModelScore weight, ModelScore beam, int mode) const {
    if (!lattice || latticeBeam != beam || latticeMode != mode || latticeWeight != weight) {
        lattice = decoder->lattice(weight, beam, mode, resultFrameN);
        latticeBeam = beam;
        latticeMode = mode;
        latticeWeight = weight;
    }
    return lattice;
}

int ResultContainer::getLastFinalizedFrame() const {
    if (lastFinalizedFrame == INDEXNULL) lastFinalizedFrame = decoder->getLastFinalizedFrame();
    return lastFinalizedFrame;
}

}  // namespace QEL
