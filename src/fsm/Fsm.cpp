/*
 * Gives machines and arc iterators their default behaviour and implements the walk over a sorted
 * array of arcs. There, `begin`, `seekLabel` and `nextArc` move `position` and have `readArc` copy
 * the arc into the public fields that callers read. Searching and stepping by label rely on the
 * sorting, because arcs with equal labels must be neighbours.
 */
#include "fsm/Fsm.h"

#include <algorithm>

#include "base/StringBuffer.h"

namespace QEL {

void FsmArcIterator::compile() {}

void FsmArcIterator::minCost(const ArrayRange<unsigned int>& labels, Array<ModelScore>& costs) {
    // The array grows but doesn't shrink, so entries behind the last label keep their old values.
    if (costs.size() < labels.size()) costs.resize(labels.size());
    for (int i = 0; i < labels.size(); ++i) {
        ModelScore lowest = WORSTSCORE;
        if (seekLabel(labels[i])) {
            // The search ends on the first arc with the label, so stepping on while the label
            // stays the same meets its other arcs too.
            lowest = cost;
            while (nextArc(true)) lowest = min(lowest, cost);
        }
        costs[i] = lowest;
    }
}

Ref<ScoreLine> FsmArcIterator::getAllScores(ScoreLine* line) {
    std::fill(line->costs.begin(), line->costs.end(), WORSTSCORE);
    const auto n = static_cast<unsigned>(line->costs.size());
    for (bool more = begin(); more; more = nextArc(false)) {
        // The caller's line sets the range: labels beyond its end are passed over.
        if (inpLabel < n) line->costs[inpLabel] = min(line->costs[inpLabel], cost);
    }
    return nullptr;
}

String FsmArcIterator::toString(const Vocab* input, const Vocab* output) const {
    if (!valid) return "(null)";
    StringBuffer text(64);
    text->append("<FsmArc");
    const auto label = [&](const char* name, const Vocab* vocab, unsigned int value) {
        if (value == VOCABINDEXNULL) return;
        if (vocab) {
            text->append_(" %s=\"", name);
            text->append(vocab->getWord(value));
            text->append("\"");
        } else {
            text->append_(" %sX=\"%d\"", name, static_cast<int>(value));
        }
    };
    label("inpLabel", input, inpLabel);
    label("outLabel", output, outLabel);
    if (cost != WORSTSCORE) {
        text->append(" cost=\"");
        text->append(cost);
        text->append("\"");
    }
    if (next != FSMSTATENULL) text->append_(" next=\"%lld\"", static_cast<long long>(next));
    text->append("/>");
    return text;
}

template <class Arc>
Ref<FsmArcIterator> FsmArrayArcIteratorTemplate<Arc>::copy() const {
    return new FsmArrayArcIteratorTemplate(*this);
}

template <class Arc>
void FsmArrayArcIteratorTemplate<Arc>::readArc(int k) {
    const Arc& arc = arcs[k];
    inpLabel = arc.inpLabel;
    outLabel = VOCABINDEXNULL;
    cost = arc.cost;
    next = arc.next;
}

template <class Arc>
bool FsmArrayArcIteratorTemplate<Arc>::isNull() const {
    // As an unsigned number, -1 is larger than any size, so one comparison covers both the time
    // before the start and the end.
    return static_cast<unsigned>(position) >= static_cast<unsigned>(arcs.size());
}

template <class Arc>
bool FsmArrayArcIteratorTemplate<Arc>::begin() {
    valid = !arcs.empty();
    position = valid ? 0 : -1;
    if (valid) readArc(0);
    return valid;
}

template <class Arc>
bool FsmArrayArcIteratorTemplate<Arc>::seekLabel(unsigned int label) {
    // Stays -1 when the label belongs to a block behind the last one.
    int found = -1;
    if (blocks_.empty()) {
        found = findArc<Arc>(arcs, label);
    } else if (const unsigned block = label >> blockBits_;
               block < static_cast<unsigned>(blocks_.size() - 1)) {
        const int first = blocks_[block];
        found = findArc<Arc>({arcs.begin() + first, arcs.begin() + blocks_[block + 1]}, label);
        // The search counts from the start of the block, but `position` counts from the start of
        // the array.
        if (found >= 0) found += first;
    }
    valid = found >= 0;
    // After a miss, `position` and the arc's fields keep their old values; only `valid` tells.
    if (!valid) return false;
    position = found;
    readArc(found);
    return true;
}

template <class Arc>
void FsmArrayArcIteratorTemplate<Arc>::indexLabels() {
    blocks_.resize(0);
    if (arcs.empty()) return;
    // About eight arcs to a block, if the labels are spread evenly. At least two blocks, since no
    // shift brings the highest label down to one.
    const unsigned last = arcs.back().inpLabel;
    const unsigned most = static_cast<unsigned>(arcs.size()) / 8 + 2;
    // With 100 arcs and 1000 as the highest label, `most` is 14. A shift by 6 gives 15, which is
    // too many, and a shift by 7 gives 7, so there are 8 blocks.
    for (blockBits_ = 0; last >> blockBits_ >= most;) ++blockBits_;
    const int blockN = static_cast<int>(last >> blockBits_) + 1;
    for (int i = 0; i < arcs.size(); ++i) {
        const auto block = static_cast<int>(arcs[i].inpLabel >> blockBits_);
        // Blocks without arcs get the index of the next arc. If arc 5 is the first in block 3 and
        // blocks 1 and 2 have none, all three start at 5, and the ranges of 1 and 2 are empty.
        if (block >= blocks_.size()) blocks_.resize_(block + 1, i);
    }
    // One more entry holds the number of arcs, so that the last block has an end as well.
    blocks_.resize_(blockN + 1, arcs.size());
}

template <class Arc>
bool FsmArrayArcIteratorTemplate<Arc>::nextArc(bool sameLabel) {
    // Stays put at the end, so repeated calls keep returning false. When only the label differs,
    // `position` has already moved on while the fields still show the arc before.
    if (!isNull()) ++position;
    if (isNull() || (sameLabel && arcs[position].inpLabel != inpLabel)) {
        valid = false;
        return false;
    }
    readArc(position);
    return true;
}

template <class Arc>
void FsmArrayArcIteratorTemplate<Arc>::minCost(const ArrayRange<unsigned int>& labels,
                                               Array<ModelScore>& costs) {
    if (costs.size() < labels.size()) costs.resize(labels.size());
    for (int i = 0; i < labels.size(); ++i) {
        ModelScore lowest = WORSTSCORE;
        if (seekLabel(labels[i])) {
            // Reads the costs from the array without copying each arc into the fields.
            for (; !isNull() && arcs[position].inpLabel == labels[i]; ++position) {
                lowest = min(lowest, arcs[position].cost);
            }
        }
        costs[i] = lowest;
    }
}

// The bodies of the template are in this file, so another kind of arc needs its own line here.
template class FsmArrayArcIteratorTemplate<FsmCfgArc>;

bool Fsm::hasFixedCosts() const {
    // `FixedCostFsm` isn't a base of `Fsm`, so only a dynamic cast can find it in the actual
    // object.
    const auto* machine = dynamic_cast<const FixedCostFsm*>(this);
    return machine && machine->hasFixedCosts();
}

unsigned long long Fsm::initial() const { return FSMSTATENULL; }

ModelScore Fsm::cost(unsigned long long) const { return WORSTSCORE; }

Ref<Vocab> Fsm::getOutputVocab() const { return nullptr; }

String Fsm::toString(unsigned long long state) const {
    return String::valueOf(static_cast<long long>(state));
}

}  // namespace QEL
