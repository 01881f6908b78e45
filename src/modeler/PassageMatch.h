#pragma once

#include <climits>

#include "base/Array.h"
#include "base/Matrix.h"
#include "modeler/Modeler.h"

namespace QEL {

/// The look-ahead of large grammars: how well the next frames fit the passage from a sound into
/// those that follow it. It looks further than the window of the fast match that it belongs to, and
/// shares its slots. For that recognizers may have other small models.
class PassageMatch {
public:
    /// With which the names of these begin.
    static constexpr const char* kNamePrefix = "/further/";

    static constexpr int kFurtherN = 4;    ///< Frames behind the window that large grammars want.
    static constexpr int kFurthestN = 8;   ///< For huge ones. `expect` keeps as many.
    static constexpr int kFollowingN = 5;  ///< Of the second sound, for them.
    static constexpr int kMaxSlotN = 64;
    static constexpr std::uint64_t kAnySlot = ~std::uint64_t{0};

    /// Forgets all frames. The fast match has these models by slot.
    void reset(const ModelerFeature& modeler, const Array<int>& slotModels, int windowN);
    /// Takes the frame behind all that are known.
    void expect(ModelerFeature* modeler, FeatureFrame* frame, int t);
    /// Whether frames were expected since the last reset.
    bool isExpecting() const { return lastFrame_ != INDEXNULL; }
    int getLastFrame() const { return lastFrame_; }
    bool hasOwnModels() const { return hasOwnModels_; }
    /// What an expected frame costs by slot in the fast match's models, or null when unknown.
    const ModelScore* windowScoresOf(int t) const {
        const bool isKnown = isExpecting() && t <= lastFrame_ && t > lastFrame_ - kFurthestN;
        return isKnown && !hasOwnModels_ ? scores_[t % scores_.rows()] : nullptr;
    }

    /// Prepares the costs below. They are of the frames behind the first one of the window, up to
    /// so many behind it. Any sounds may come after so many frames of the second one. The window
    /// ends with a frame, and has frame t in row t modulo its rows.
    void find(const SimpleMatrix<ModelScore>& window, int windowEnd, int furtherN, int followingN);
    /// What the frames of the window cost beyond the best sounds when the slot's sound fills it.
    ModelScore costOfStay(int slot) const {
        const int n = lowest_.size();
        if (static_cast<unsigned>(slot) >= static_cast<unsigned>(n)) return ModelScore(0);
        return ModelScore::fromRaw(sums_[stayN_ * n + slot]);
    }
    /// What these frames cost beyond the best sounds when they begin in the slot's sound and go on
    /// in one of the followers, which are bits by slot.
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

    /// Few sounds matter in most frames.
    void findFrom(int slot) const;
    ModelScore costToSome(int slot, std::uint64_t followers) const;

    Array<int> models_;  // By slot.
    bool hasOwnModels_ = false;
    SimpleMatrix<ModelScore> scores_;  // Of expected frames, by frame modulo the rows.
    int firstFrame_ = INDEXNULL;
    int lastFrame_ = INDEXNULL;
    Array<int> sums_;  // By frame and slot what all frames before it cost.
    Array<int> rest_;  // By frame and slot what the frames from there on cost in a second sound.
    int placeN_ = 0;   // Where it may begin.
    int stayN_ = 0;    // Frames of the window.
    mutable Array<int> costs_;   // By slot and follower.
    mutable Array<int> lowest_;  // By slot the lowest of these, or not found yet.
};

}  // namespace QEL
