#pragma once

#include "base/IndexSet.h"
#include "decoder/ActiveTrellisLeafs.h"
#include "decoder/ActiveTrellisNodes.h"
#include "decoder/ActiveTrellisRoots.h"
#include "modeler/FastMatch.h"

namespace QEL {

/// Tells how well the next frames fit the sounds that a path is in or may enter: a path in an
/// unfitting sound gets an extra cost. The fast match scores the sounds, either each by itself or,
/// in large trees, as passages. A passage is a sound together with those that may follow it.
class SoundsAhead {
public:
    enum class Range {
        Window,   ///< The frames in the fast match's window. Passages aren't used.
        Further,  ///< Some frames behind the window, too.
        Furthest  ///< All frames that the fast match keeps.
    };
    /// How much the next frames count, compared to the present one.
    struct Weights {
        // For paths inside a sound. The last sounds of words count like roots, or not at all.
        ModelScore inRoots{0};
        ModelScore inNodes{0};
        bool countInLeafs = false;
        // For paths that enter a sound.
        ModelScore toRoots{0};
        ModelScore toNodes{0};
        ModelScore toLeafs{0};
    };

    /// Sets the passages of the tree: the slot of each sound in the fast match, and the slots that
    /// may follow as bits.
    void setPassages(const IndexSet<int, LongPair>& passages);

    /// Call it in each frame when the fast match has scored the next frames. `fastMatch` may be
    /// null. The extra cost of a path inside a sound is `most` at most, so that the best path
    /// stays.
    void startFrame(FastMatch* fastMatch, Range range, const Weights& weights, ModelScore most);

    // The extra cost of paths inside a sound.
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
    /// The extra cost of paths in all elements with this passage.
    ModelScore costOfPassage(int passage) const {
        Passage& p = passages_[passage];
        if (p.stamp != stamp_) {
            p.cost = min(passagesAhead_->costOf(p.slot, p.followers), most_);
            p.stamp = stamp_;
        }
        return p.cost;
    }

    // The extra cost of paths that enter a sound.
    ModelScore costToRoot(int slot) const { return weigh(weights_.toRoots, costOfWindow(slot)); }
    ModelScore costToLeaf(int slot) const { return weigh(weights_.toLeafs, costOfWindow(slot)); }
    ModelScore costToNode(int slot, int passage) const {
        return weigh(weights_.toNodes,
                     range_ == Range::Window ? costOfWindow(slot) : costOfPassage(passage));
    }
    /// The lowest cost of all passages from this sound. Only for the range `Furthest`.
    ModelScore leastCostToNode(int slot) {
        ModelScore& least = leastCosts_[slot];
        if (least == kNotFound) least = weigh(weights_.toNodes, costOfPassageFrom(slot));
        return least;
    }

private:
    static constexpr ModelScore kNotFound{-1};

    struct Passage {
        std::uint64_t followers;
        ModelScore cost;  // Valid in the frame that has this stamp.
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
    /// The cost of going from a sound to any other one.
    ModelScore costOfPassageFrom(int slot) const {
        return min(passagesAhead_->costOf(slot, PassageMatch::kAnySlot), most_);
    }
    ModelScore costOfWindow(int slot) const {
        return !fastMatch_                 ? ModelScore(0)
               : range_ == Range::Furthest ? passagesAhead_->costOfStay(slot)
                                           : fastMatch_->costOf(slot);
    }

    FastMatch* fastMatch_ = nullptr;
    const PassageMatch* passagesAhead_ = nullptr;  // Null for the range `Window`.
    Range range_ = Range::Window;
    Weights weights_;
    ModelScore most_{0};
    // The extra cost of paths in roots and nodes, by slot, for the range `Window`. Empty when there
    // is none.
    Array<ModelScore> rootCosts_;
    Array<ModelScore> nodeCosts_;
    mutable Array<Passage> passages_;
    std::uint16_t stamp_ = 0;       // The stamp of the present frame.
    Array<ModelScore> leastCosts_;  // By slot. One more is for sounds without a slot.
};

}  // namespace QEL
