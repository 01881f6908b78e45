#include "decoder/SoundsAhead.h"

namespace QEL {

void SoundsAhead::setPassages(const IndexSet<int, LongPair>& passages) {
    passages_.resize(0);
    for (int p = 0; p < passages.getSize(); ++p) {
        const LongPair& passage = passages.keyAt(p);
        passages_.pushBack({.followers = static_cast<std::uint64_t>(passage.second),
                            .cost = ModelScore(0),
                            .stamp = 0,
                            .slot = static_cast<unsigned char>(passage.first)});
    }
    // No passage has this stamp yet, so their costs will be computed when they are needed.
    stamp_ = 1;
}

void SoundsAhead::startFrame(FastMatch* fastMatch, Range range, const Weights& weights,
                             ModelScore most) {
    fastMatch_ = fastMatch;
    range_ = range;
    weights_ = weights;
    most_ = most;
    if (range == Range::Window) {
        weighWindow(weights.inRoots, rootCosts_);
        if (weights.inNodes == weights.inRoots) {
            nodeCosts_ = rootCosts_;
        } else {
            weighWindow(weights.inNodes, nodeCosts_);
        }
        return;
    }
    if (range == Range::Furthest) {
        passagesAhead_ =
            &fastMatch->findPassages(PassageMatch::kFurthestN, PassageMatch::kFollowingN);
        leastCosts_.resize(0);
        leastCosts_.resize_(fastMatch->getSlotN() + 1, kNotFound);
    } else {
        passagesAhead_ = &fastMatch->findPassages();
    }
    if (++stamp_ == 0) {
        // The stamps start again from 1, so an old one must not look like that of this frame.
        for (Passage& passage : passages_) passage.stamp = 0;
        stamp_ = 1;
    }
}

void SoundsAhead::weighWindow(ModelScore weight, Array<ModelScore>& costs) const {
    costs.resize(0);
    if (weight == ModelScore(0)) return;
    ModelScore* const to = costs.extend_(fastMatch_->getSlotN());
    for (int s = 0; s < costs.size(); ++s) {
        to[s] = min(weigh(weight, fastMatch_->costOf(s)), most_);
    }
}

}  // namespace QEL
