#pragma once

#include "decoder/ScoreBase.h"
#include "decoder/TrellisLimits.h"

namespace QEL {

class TrellisBranches;
class TrellisTree;

/// What the paths through a tree of words may cost in a frame, how many there may be, and how much
/// the next frames count for them: one row for each frame, made of the tree's settings and the
/// tuned numbers. Whatever the search leaves out, it leaves out by these.
class FrameLimits {
public:
    FrameLimits(const TrellisTree& tree, const TrellisBranches& branches)
        : tree_(tree), branches_(branches) {}

    /// How many frames behind its window the fast match should know for a tree.
    static int getFurtherFrameN(const TrellisTree& tree);
    /// Whether there may be so many paths that the search passes every second frame to save time.
    bool passesFrames() const;

    /// Before the first words begin.
    void reset();

    // The steps of a frame.
    /// With so many paths. `isFollowed` tells that another frame is there already.
    void startFrame(int pathN, bool isFollowed);
    SoundsAhead::Weights findAheadWeights() const;
    /// What the next frames cost a path in a sound at most, so that the best one stays.
    ModelScore findMostAhead() const;
    /// The best path so far. May be called for each better one while paths are evaluated.
    void setBest(ModelScore score) {
        threshold = sumOf(score, beam_);
        fittingThreshold = sumOf(score, fittingBeam_);
    }
    /// What the evaluation of all paths found.
    struct Evaluation {
        ModelScore best;
        ModelScore bestLeaf;
        ModelScore bestWordEnd;
        ModelScore lastWordEnd;  ///< The worst that may be followed, or `kNone` for all.
        bool isSilent;           ///< A filler is best.
    };
    /// `ranks` has the paths' costs when there are too many. It is sorted partly.
    void finish(const Evaluation& found, Array<ModelScore>& ranks);

    /// The tuned numbers of the frame.
    const TrellisLimits* tuned = &TrellisLimits::kFree;
    /// More than the tree's `globalTopN`, or its share, are alive: the worst go.
    bool hasTooMany = false;
    /// How much better a frame fits noise, or sounds in any order, than the best path, lately.
    /// Grammars then follow fewer paths, which would be refused anyway.
    ModelScore noiseLead{0};

    // Paths go on below these,
    ModelScore threshold{120};
    ModelScore fittingThreshold = WORSTSCORE;  ///< with the cost of the next frames,
    ModelScore leafThreshold = WORSTSCORE;     ///< and in the last sound of a word.
    // They enter a sound below these,
    ModelScore nodeEntryThreshold = WORSTSCORE;
    ModelScore leafEntryThreshold = WORSTSCORE;  ///< the last one of a word,
    ModelScore rootEntryThreshold{120};          ///< or the first one.
    // Words end below this, and are followed below the other one.
    ModelScore expandThreshold = WORSTSCORE;
    ModelScore wordThreshold{100};

private:
    /// Whether the search ranks paths by the passage to the next sound.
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
