/*
 * Presents a network of word slots as a state machine whose arcs are built when a state is asked
 * for. State i lies before slot i, and the state after the last slot is the only final one. Some
 * slots can be passed without a word, but each arc carries one, so the cost of skipping is added
 * to the arcs of words. An iterator must be built and then placed on an arc before it can advance.
 */
#include "lattice/FsmCnfNet.h"

#include <algorithm>
#include <cmath>

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr float kMinPosterior = 1e-10f;

ModelScore costOf(const CnfNetArc& arc) {
    // Written as a negation so that not-a-number is also turned away. Above the limit the raw cost
    // is -256 * log(post): 0 for 1, about 177 for 0.5.
    if (!(arc.post > kMinPosterior)) return WORSTSCORE;
    return ModelScore::fromRaw(saturate<int>(-(std::log(static_cast<double>(arc.post)) * 256.0)));
}

bool canSkip(const CnfNetArc& arc) { return !arc.isRealWord() && arc.post > kMinPosterior; }

ModelScore sum(ModelScore a, ModelScore b) {
    return ModelScore::fromRawSaturated(std::int64_t{a.raw()} + b.raw());
}

}  // namespace

void FsmCnfNetArcIterator::build(const CnfNet* network, unsigned long long state) {
    arcs_.removeAllElements();
    const int slotN = network->getNodeN();
    if (state >= static_cast<unsigned long long>(slotN)) return;
    ModelScore way(0);  // The cost of skipping the slots so far.
    // Follows the slots for as long as they can be skipped. If two slots each hold a word and a
    // gap, all with 0.5, state 0 gets three arcs: the first word to state 1 for about 177, and to
    // state 2 for about 354, and the second word to state 2 for about 354.
    for (int i = static_cast<int>(state); i < slotN; ++i) {
        ModelScore skipCost = WORSTSCORE;
        for (int arcX : network->getNode(i).arcXs) {
            const CnfNetArc& word = network->getArc(arcX);
            if (canSkip(word)) skipCost = costOf(word);
            if (!word.isRealWord()) continue;
            const unsigned int label = network->dict->getVocabIndex(word.dictX);
            ModelScore cost = sum(way, costOf(word));
            arcs_.pushBack({label, cost, static_cast<unsigned long long>(i) + 1});
            // Also lets the word swallow the gaps that follow it. Without this, a network that
            // ends in gaps couldn't reach its final state after the last word.
            for (int k = i + 1; k < slotN; ++k) {
                const Array<int>& slot = network->getNode(k).arcXs;
                const int* gap = std::find_if(slot.begin(), slot.end(),
                                              [&](int a) { return canSkip(network->getArc(a)); });
                if (gap == slot.end()) break;
                cost = sum(cost, costOf(network->getArc(*gap)));
                arcs_.pushBack({label, cost, static_cast<unsigned long long>(k) + 1});
            }
        }
        // This slot has nothing to skip by, so words further on can't be reached from `state`
        // directly.
        if (skipCost >= WORSTSCORE) break;
        way = sum(way, skipCost);
    }
    // Sorted, since algorithms over machines find all arcs of a label with `seekLabel` and
    // `nextArc(true)`. They would miss arcs that stand apart.
    std::stable_sort(arcs_.begin(), arcs_.end(), [](const FsmCfgArc& a, const FsmCfgArc& b) {
        return a.inpLabel < b.inpLabel;
    });
}

void FsmCnfNetArcIterator::leaveArc() {
    // -1 means that the iterator isn't on any arc, and makes nextArc throw. A position at or past
    // the end makes it return false instead.
    position_ = -1;
    valid = false;
    inpLabel = outLabel = VOCABINDEXNULL;
    cost = WORSTSCORE;
    next = FSMSTATENULL;
}

bool FsmCnfNetArcIterator::moveTo(int position) {
    position_ = position;
    valid = position < size();
    if (valid) {
        inpLabel = arcs_[position].inpLabel;
        cost = arcs_[position].cost;
        next = arcs_[position].next;
    }
    return valid;
}

bool FsmCnfNetArcIterator::begin() {
    leaveArc();
    return size() > 0 && moveTo(0);
}

bool FsmCnfNetArcIterator::seekLabel(unsigned int label) {
    leaveArc();
    const FsmCfgArc* found = std::find_if(arcs_.begin(), arcs_.end(),
                                          [&](const FsmCfgArc& a) { return a.inpLabel == label; });
    // If the label isn't found, this moves to the end, so the iterator becomes invalid and the
    // result is false.
    return size() > 0 && moveTo(static_cast<int>(found - arcs_.begin()));
}

bool FsmCnfNetArcIterator::nextArc(bool sameLabel) {
    if (position_ < 0) QEL_THROW(IllegalStateException, "Iterator state is null");
    if (!valid) return false;
    ++position_;
    // `inpLabel` still belongs to the arc being left, as moveTo hasn't replaced it yet. That only
    // works because equal labels stand together.
    valid = position_ < size() && !(sameLabel && arcs_[position_].inpLabel != inpLabel);
    return valid && moveTo(position_);
}

unsigned long long FsmCnfNet::initial() const {
    // An empty network has no initial state. Otherwise state 0 would also be the final one, and
    // the machine would accept an empty sequence.
    return network_->getNodeN() > 0 ? 0 : FSMSTATENULL;
}

Ref<FsmArcIterator> FsmCnfNet::arcs(unsigned long long state) const {
    const Ref<FsmCnfNetArcIterator> iterator(new FsmCnfNetArcIterator);
    iterator->build(network_.get(), state);
    iterator->begin();
    return iterator;
}

ModelScore FsmCnfNet::cost(unsigned long long state) const {
    return state == static_cast<unsigned long long>(network_->getNodeN()) ? ModelScore(0)
                                                                          : WORSTSCORE;
}

void FsmCnfNet::write(ObjectOutputStream*) const {
    QEL_THROW(NotImplementedException, "FsmCnfNet::write");
}

Ref<FsmCnfNet> FsmCnfNet::readAndConstruct(ObjectInputStream*, Vocab*, Vocab*) {
    QEL_THROW(NotImplementedException, "FsmCnfNet::readAndConstruct");
}

}  // namespace QEL
