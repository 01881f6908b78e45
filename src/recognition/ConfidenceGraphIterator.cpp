/*
 * Walks a confusion network and derives words, times and costs from the present arc. `state_`,
 * `arcPos_` and `arc_` belong together: `seekState` sets all three and `nextArc` moves the last
 * two. A walk reads the arcs of a state until `nextArc` returns false, then seeks the target
 * state. Apart from this walk, `setHypoConfidences` rates the words of a given hypothesis with the
 * same network.
 */
#include "recognition/ConfidenceGraphIterator.h"

#include <cmath>

#include "base/Exception.h"
#include "recognition/ResultToken.h"

namespace QEL {

ConfidenceGraphIterator::ConfidenceGraphIterator(
    CnfNet* cnfNet, DictExt* dictExt, float framesPerSecond, const InterpolatedArray* confidenceMap,
    TokenMapper* latticeMapper, TokenMapper* synonymMapper, unsigned int startTimeMs)
    : cnfNet_(cnfNet),
      dictExt_(dictExt),
      framesPerSecond_(framesPerSecond),
      confidenceMap_(confidenceMap),
      latticeMapper_(latticeMapper),
      synonymMapper_(synonymMapper),
      startTime_(startTimeMs) {
    seekInitial();
}

// --- States

bool ConfidenceGraphIterator::seekInitial() {
    seekState(0);
    return true;
}

void ConfidenceGraphIterator::seekState(unsigned long long state) {
    // The number of nodes itself is allowed, as it is the final state: with 3 nodes, states 0 to 3
    // are valid and 4 throws. The test comes before the cast, so a huge value can't wrap into
    // range.
    if (state > static_cast<unsigned long long>(cnfNet_->getNodeN())) {
        QEL_THROW(IllegalArgumentException, "not a valid state index");
    }
    state_ = static_cast<int>(state);
    arcPos_ = 0;
    // `getArcN` returns 0 in the final state without calling `slot()`, which would look for a node
    // behind the last one.
    arc_ = getArcN() == 0 ? LatticeIndexNULL : slot()[0];
}

// --- Arcs

const CnfNetArc& ConfidenceGraphIterator::arc() const {
    if (!hasArc()) throwException(IllegalStateException(nullptr));
    return cnfNet_->getArc(arc_);
}

bool ConfidenceGraphIterator::seekFirstArc() {
    seekState(getState());
    return hasArc();
}

bool ConfidenceGraphIterator::nextArc() {
    // Also covers the final state, where `slot()` must not be called. Further calls at the end
    // keep returning false.
    if (!hasArc()) return false;
    ++arcPos_;
    arc_ = arcPos_ < slot().size() ? slot()[arcPos_] : LatticeIndexNULL;
    return hasArc();
}

unsigned int ConfidenceGraphIterator::getArcN() const {
    return isStateFinal() ? 0 : static_cast<unsigned int>(slot().size());
}

unsigned long long ConfidenceGraphIterator::getArcTargetState() const {
    // Called only for its exception when there is no present arc.
    arc();
    return getState() + 1;
}

String ConfidenceGraphIterator::getArcWord() const {
    const Dict& dict = *cnfNet_->dict;
    return isArcEmpty() ? String("") : dict.getVocab()->getWord(dict.getVocabIndex(arc().dictX));
}

// The cost is the negative natural logarithm of the arc's posterior, in steps of 1/256. A
// posterior of 1 costs 0; one of 0.5 has the raw value 128 and costs about 177 raw, or 0.69. Zero
// has no finite logarithm and gets the largest value. `confidenceMap_` isn't applied here.
ModelScore ConfidenceGraphIterator::getArcCost() const {
    const int confidence = getArcConfidence().raw();
    if (confidence <= 0) return ModelScore::fromRaw(0x7FFFFFFF);
    return ModelScore::fromRaw(saturate<int>(std::log(confidence / 256.0) * -256.0));
}

Ref<Vocab> ConfidenceGraphIterator::getVocab() const {
    return cnfNet_->dict ? cnfNet_->dict->getVocab() : nullptr;
}

String ConfidenceGraphIterator::getArcSpokenForm() const {
    return isArcEmpty() || !dictExt_ ? getArcWord() : dictExt_->getSpokenForm(arc().dictX);
}

String ConfidenceGraphIterator::getArcWrittenForm() const {
    return isArcEmpty() || !dictExt_ ? getArcWord() : dictExt_->getWrittenForm(arc().dictX);
}

// Frame 25 at 100 frames per second is 250 ms, so with a start time of 1000 the result is 1250.
unsigned int ConfidenceGraphIterator::timeOf(int frame) const {
    const float ms = static_cast<float>(frame) / framesPerSecond_ * 1000.0f;
    return startTime_ + saturate<unsigned int>(static_cast<double>(ms) + 0.5);
}

Ref<ResultToken> ConfidenceGraphIterator::getResultToken() const {
    return ResultToken::construct(getArcStartTime(), getArcEndTime(), getArcConfidence().toFloat(),
                                  getArcWord(), getArcSpokenForm(), getArcWrittenForm(),
                                  !isArcEmpty(), ResultToken::CaseKeep,
                                  isArcEmpty() ? ResultToken::NoSpaceBefore : 0, false, nullptr);
}

void ConfidenceGraphIterator::setHypoConfidences(Hypo* hypo) const {
    // One mapper is enough to take this way; the other may then be null.
    if (latticeMapper_ || synonymMapper_) {
        TokenMapper::setHypoConfidences(cnfNet_.get(), hypo, latticeMapper_.get(),
                                        synonymMapper_.get());
    } else {
        cnfNet_->setHypoConfidences(hypo);
    }
    // The table replaces each value in place, so it has to run after the network's confidences
    // were written, and only once.
    for (HypoItem& item : hypo->items) {
        item.confidence = ModelScore(confidenceMap_->getValue(item.confidence.toFloat()));
    }
}

}  // namespace QEL
