#pragma once

#include "decoder/ScoreBase.h"
#include "decoder/TrellisLimits.h"

namespace QEL {

class TrellisBranches;
class TrellisTree;

/// Decides for each frame which paths through the tree the search keeps: how much they may cost,
/// how many there may be, and how much the next frames count. It makes this from the tree's
/// settings and the numbers in `TrellisLimits`.
class FrameLimits {
public:
    FrameLimits(const TrellisTree& tree, const TrellisBranches& branches)
        : tree_(tree), branches_(branches) {}

    /// How many frames beyond its window the fast match should score for this tree.
    static int getFurtherFrameN(const TrellisTree& tree);
    /// Whether the search may skip every second frame to save time, when there are many paths.
    bool passesFrames() const;

    /// Sets the limits for the time before the first words.
    void reset();

    // The steps of a frame.
    /// Begins a frame in which so many paths are alive. `isFollowed` tells whether the next frame
    /// is there already.
    void startFrame(int pathN, bool isFollowed);
    SoundsAhead::Weights findAheadWeights() const;
    /// The highest cost that the next frames may add to a path inside a sound. It is limited so
    /// that the best path stays.
    ModelScore findMostAhead() const;
    /// Sets the score of the best path so far. May be called for each better one while paths are
    /// evaluated.
    void setBest(ModelScore score) {
        threshold = sumOf(score, beam_);
        fittingThreshold = sumOf(score, fittingBeam_);
    }
    /// What the evaluation of all paths found.
    struct Evaluation {
        ModelScore best;
        ModelScore bestLeaf;
        ModelScore bestWordEnd;
        /// The score of the worst word end that may be followed, or `kNone` for all.
        ModelScore lastWordEnd;
        bool isSilent;  ///< Whether the best path is in a filler.
    };
    /// Ends a frame. `ranks` has the costs of all paths when there are too many; it gets partly
    /// sorted.
    void finish(const Evaluation& found, Array<ModelScore>& ranks);

    /// The tuned numbers that hold in this frame.
    const TrellisLimits* tuned = &TrellisLimits::kFree;
    /// Whether more paths are alive than `globalTopN`, or the share of it, allows. Then the worst
    /// are dropped.
    bool hasTooMany = false;
    /// How much better the last frames fit noise, or sounds in any order, than the best path. When
    /// this is high, grammars follow fewer paths, since the result would be refused anyway.
    ModelScore noiseLead{0};

    // Paths whose score is below these go on:
    ModelScore threshold{120};
    ModelScore fittingThreshold = WORSTSCORE;  ///< with the cost of the next frames added,
    ModelScore leafThreshold = WORSTSCORE;     ///< in the last sound of a word.
    // Paths whose score is below these may enter a sound:
    ModelScore nodeEntryThreshold = WORSTSCORE;
    ModelScore leafEntryThreshold = WORSTSCORE;  ///< the last sound of a word,
    ModelScore rootEntryThreshold{120};          ///< the first sound of a word.
    // Words may end below `expandThreshold`. New words begin behind those below `wordThreshold`.
    ModelScore expandThreshold = WORSTSCORE;
    ModelScore wordThreshold{100};

private:
    /// Whether the search ranks paths by the sounds that follow the present one, too.
    bool looksFurther() const;
    const TrellisLimits& findTuned(bool isFollowed) const;
    ModelScore findBeam() const;
    int findMostPaths() const;
    ModelScore findNodeEntryThreshold(ModelScore best) const;

    const TrellisTree& tree_;
    const TrellisBranches& branches_;
    int pathN_ = 0;
    int mostPaths_ = 0;
    bool isSilent_ = false;
    bool isPruningAhead_ = false;
    ModelScore beam_{120};
    ModelScore fittingBeam_ = WORSTSCORE;
};

}  // namespace QEL
