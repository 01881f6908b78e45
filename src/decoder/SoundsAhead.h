#pragma once

#include "base/IndexSet.h"
#include "decoder/ActiveTrellisLeafs.h"
#include "decoder/ActiveTrellisNodes.h"
#include "decoder/ActiveTrellisRoots.h"
#include "modeler/FastMatch.h"

namespace QEL {

/// What the next frames cost the paths in a tree of words, by the sounds that these are in or may
/// enter. The fast match judges that: each sound by itself or, in large trees, passages from a
/// sound into those that follow it.
class SoundsAhead {
public:
    enum class Range {
        Window,   ///< Of the fast match, without passages.
        Further,  ///< Some frames behind it.
        Furthest  ///< All frames that the fast match keeps.
    };
    /// How much the next frames count in the present one.
    struct Weights {
        // For paths in a sound. In the last ones of words as in roots, or not at all.
        ModelScore inRoots{0};
        ModelScore inNodes{0};
        bool countInLeafs = false;
        // For paths that enter a sound.
        ModelScore toRoots{0};
        ModelScore toNodes{0};
        ModelScore toLeafs{0};
    };

    /// The passages of the tree: each a slot of the fast match, and as bits those that may follow.
    void setPassages(const IndexSet<int, LongPair>& passages);

    /// To be called when the fast match, or none, knows the next frames. No path in a sound pays
    /// more than `most`, so that the best one stays.
    void startFrame(FastMatch* fastMatch, Range range, const Weights& weights, ModelScore most);

    // For paths in a sound.
    ModelScore costIn(const ActiveTrellisRoots::Item& item) const {
        if (weights_.inRoots == ModelScore(0)) return ModelScore(0);
        if (range_ == Range::Window) return costIn(rootCosts_, item.hmm);
        return costOfPassageFrom(fastMatch_->slotOf(item.hmm.getFirstModel()));
    }
    ModelScore costIn(const ActiveTrellisNodes::Item& node) const {
        return range_ == Range::Window ? costIn(nodeCosts_, node.hmm) : costOfPassage(node.passage);
    }
    ModelScore costIn(const ActiveTrellisLeafs::Leaf& leaf) const {
        if (range_ == Range::Window) {
            return weights_.countInLeafs ? costIn(rootCosts_, leaf.fastMatchIndex) : ModelScore(0);
        }
        return min(passagesAhead_->costOf(leaf.fastMatchIndex, leaf.followers), most_);
    }
    /// What paths in an element with this passage pay. Many elements have the same one.
    ModelScore costOfPassage(int passage) const {
        Passage& p = passages_[passage];
        if (p.stamp != stamp_) {
            p.cost = min(passagesAhead_->costOf(p.slot, p.followers), most_);
            p.stamp = stamp_;
        }
        return p.cost;
    }

    // For paths that enter a sound.
    ModelScore costToRoot(int slot) const { return weigh(weights_.toRoots, costOfWindow(slot)); }
    ModelScore costToLeaf(int slot) const { return weigh(weights_.toLeafs, costOfWindow(slot)); }
    ModelScore costToNode(int slot, int passage) const {
        return weigh(weights_.toNodes,
                     range_ == Range::Window ? costOfWindow(slot) : costOfPassage(passage));
    }
    /// The lowest of all passages from there. Only with the range `Furthest`.
    ModelScore leastCostToNode(int slot) {
        ModelScore& least = leastCosts_[slot];
        if (least == kNotFound) least = weigh(weights_.toNodes, costOfPassageFrom(slot));
        return least;
    }

private:
    static constexpr ModelScore kNotFound{-1};

    struct Passage {
        std::uint64_t followers;
        ModelScore cost;  // In the frame with the stamp.
        std::uint16_t stamp;
        unsigned char slot;
    };

    void weighWindow(ModelScore weight, Array<ModelScore>& costs) const;
    static ModelScore costIn(const Array<ModelScore>& costs, int slot) {
        return static_cast<unsigned>(slot) < static_cast<unsigned>(costs.size()) ? costs[slot]
                                                                                 : ModelScore(0);
    }
    ModelScore costIn(const Array<ModelScore>& costs, const TrellisHmm& hmm) const {
        return costs.empty() ? ModelScore(0)
                             : costIn(costs, fastMatch_->slotOf(hmm.getFirstModel()));
    }
    /// What it costs to go from a sound into any other.
    ModelScore costOfPassageFrom(int slot) const {
        return min(passagesAhead_->costOf(slot, PassageMatch::kAnySlot), most_);
    }
    ModelScore costOfWindow(int slot) const {
        return !fastMatch_                 ? ModelScore(0)
               : range_ == Range::Furthest ? passagesAhead_->costOfStay(slot)
                                           : fastMatch_->costOf(slot);
    }

    FastMatch* fastMatch_ = nullptr;
    const PassageMatch* passagesAhead_ = nullptr;  // Not with the range `Window`.
    Range range_ = Range::Window;
    Weights weights_;
    ModelScore most_{0};
    // By slot what the window costs paths in roots and nodes: empty for nothing.
    Array<ModelScore> rootCosts_;
    Array<ModelScore> nodeCosts_;
    mutable Array<Passage> passages_;
    std::uint16_t stamp_ = 0;       // Of this frame.
    Array<ModelScore> leastCosts_;  // By slot, with one for no slot.
};

}  // namespace QEL
