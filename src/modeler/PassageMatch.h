#pragma once

#include "base/Array.h"
#include "base/Matrix.h"
#include "modeler/Modeler.h"

namespace QEL {

/// The look-ahead of large grammars: how well the next frames fit the passage from a sound into
/// those that follow it. It looks further than the window of the fast match that it belongs to, and
/// shares its slots. For that recognizers may have other small models.
class PassageMatch {
public:
    /// The names of the small models for this begin with it.
    static constexpr const char* kNamePrefix = "/further/";

    /// How many frames behind the window large grammars look at.
    static constexpr int kFurtherN = 4;
    /// How many frames behind the window the largest grammars look at. `expect` keeps as many.
    static constexpr int kFurthestN = 8;
    /// How many frames the largest grammars want of the second sound.
    static constexpr int kFollowingN = 5;
    static constexpr int kMaxSlotN = 64;
    static constexpr std::uint64_t kAnySlot = ~std::uint64_t{0};

    /// Forgets all frames. `slotModels` has the fast match's model for each slot, `windowN` is the
    /// length of its window.
    void reset(const ModelerFeature& modeler, const Array<int>& slotModels, int windowN);
    /// Takes the next frame that isn't known yet.
    void expect(ModelerFeature* modeler, FeatureFrame* frame, int t);
    /// Whether frames were expected since the last reset.
    bool isExpecting() const { return lastFrame_ != INDEXNULL; }
    int getLastFrame() const { return lastFrame_; }
    bool hasOwnModels() const { return hasOwnModels_; }
    /// The costs of an expected frame in the fast match's models, by slot. Null when they aren't
    /// known.
    const ModelScore* windowScoresOf(int t) const {
        const bool isKnown = isExpecting() && t <= lastFrame_ && t > lastFrame_ - kFurthestN;
        return isKnown && !hasOwnModels_ ? scores_[t % scores_.rows()] : nullptr;
    }

    /// Prepares `costOfStay` and `costOf` for the window and up to `furtherN` frames behind it,
    /// without the window's first frame. After `followingN` frames of the second sound, any sounds
    /// may follow. `windowEnd` is the window's last frame; frame t is in row t modulo the number of
    /// rows.
    void find(const SimpleMatrix<ModelScore>& window, int windowEnd, int furtherN, int followingN);
    /// What the frames of the window cost beyond the best sounds when the slot's sound fills it.
    ModelScore costOfStay(int slot) const {
        const int n = lowest_.size();
        if (static_cast<unsigned>(slot) >= static_cast<unsigned>(n)) return ModelScore(0);
        return ModelScore::fromRaw(sums_[stayN_ * n + slot]);
    }
    /// By how much these frames cost more than in the best sounds when they begin in the slot's
    /// sound and go on in one of the followers. `followers` has a bit for each slot.
    ModelScore costOf(int slot, std::uint64_t followers) const {
        if (static_cast<unsigned>(slot) >= static_cast<unsigned>(lowest_.size())) {
            return ModelScore(0);
        }
        if (lowest_[slot] == kNotFound) findFrom(slot);
        return followers == kAnySlot ? ModelScore::fromRaw(lowest_[slot])
                                     : costToSome(slot, followers);
    }

private:
    static constexpr int kNotFound = -1;  // Costs are at least 0.

    /// Computes the costs of passages from a slot's sound. Done when somebody asks, since few
    /// sounds matter in most frames.
    void findFrom(int slot) const;
    ModelScore costToSome(int slot, std::uint64_t followers) const;

    Array<int> models_;  // The model of each slot.
    bool hasOwnModels_ = false;
    // The costs of expected frames: frame t in row t modulo the number of rows.
    SimpleMatrix<ModelScore> scores_;
    int firstFrame_ = INDEXNULL;
    int lastFrame_ = INDEXNULL;
    Array<int> sums_;  // By frame and slot: the cost of all frames before this one.
    // By frame and slot: the cost of all frames from this one on, in a second sound.
    Array<int> rest_;
    int placeN_ = 0;             // How many places there are where the second sound may begin.
    int stayN_ = 0;              // How many frames of the window are looked at.
    mutable Array<int> costs_;   // By slot and follower: the cost of the passage.
    mutable Array<int> lowest_;  // By slot: the lowest cost of its passages, or `kNotFound`.
};

}  // namespace QEL
