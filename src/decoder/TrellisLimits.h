#pragma once

#include <climits>

#include "decoder/SoundsAhead.h"

namespace QEL {

/// Tuned numbers for the search through a tree of words, with a row for each kind of tree. A beam
/// is the distance from the best path at which others are dropped. Where a row has no beam, only
/// the tree's own settings hold. `FrameLimits` computes the limits of a frame from these numbers.
struct TrellisLimits {
    /// No limit: wider than any setting.
    static constexpr ModelScore kNone = ModelScore::fromRaw(INT_MAX);

    // Trees with at least 9 * `globalTopN` elements skip every second frame. Trees of 1,000 words,
    // or of some thousand phrases, are smaller, and would lose right words.
    static constexpr int kPassingShare = 9;
    // Trees with at least 35 * `globalTopN` elements, such as those of 13,000 words, also drop more
    // paths. Smaller ones would lose right words.
    static constexpr int kHugeShare = 35;

    // With more paths than this, trees that prune ahead let fewer enter a sound. With a lower
    // number, right ones of 50,000 phrases get lost.
    static constexpr int kManyPaths = 300;
    // The beam for paths that enter a sound, when there are many paths.
    static constexpr ModelScore kEntryBeam{120};
    // The part of the beam that is left for paths that enter a sound, when there are more than
    // `globalTopN` paths.
    static constexpr ModelScore kEntryShare{0.6f};
    // The beam for the last sounds of words, when there are more than `globalTopN` paths.
    static constexpr ModelScore kCrowdedLeafBeam{60};
    // The beam gets narrower when noise fits better than the best path by more than this per frame.
    // Speech that fits the models badly rarely reaches this for long.
    static constexpr ModelScore kNoiseLead{2.5f};
    // How much narrower the beam gets for each 1 above `kNoiseLead`.
    static constexpr int kNoiseNarrowing = 15;
    static constexpr ModelScore kNoiseBeam{60};
    // The cost of skipping the first state of a sound, in trees that skip frames.
    static constexpr ModelScore kSkipCost{7};

    /// Whether the search skips every second frame. Then only the paths that fit the next frames
    /// best enter a sound.
    bool passesFrames = false;
    SoundsAhead::Range range = SoundsAhead::Range::Window;
    float pathShare = 1;        ///< The number of paths, as a part of `globalTopN`,
    float silentPathShare = 1;  ///< and the same while nobody speaks.

    ModelScore beam = kNone;
    ModelScore entryBeam = kNone;        ///< The beam for paths that enter a sound inside a word,
    ModelScore silentEntryBeam = kNone;  ///< the same while nobody speaks,
    ModelScore leafBeam = kNone;         ///< for paths that enter the last sound of a word,
    ModelScore rootBeam = kNone;         ///< for paths that enter the first sound of a word,
    ModelScore endBeam = kNone;          ///< and for words that end.
    /// How many paths may enter a sound in a frame, in trees that skip frames.
    int mostEntries = INT_MAX;

    // How much the next frames count for paths that enter a sound. With 0 `fastMatchWeight` counts.
    ModelScore nodeWeight{0};
    ModelScore leafWeight{0};
    ModelScore rootWeight{0};

    // The beam for scores that contain the cost of the next frames. `manyBeam` holds with more than
    // `manyPaths` paths, `crowdedBeam` with more than `crowdedPaths`.
    ModelScore fittingBeam = WORSTSCORE;
    int manyPaths = INT_MAX;
    ModelScore manyBeam = WORSTSCORE;
    int crowdedPaths = INT_MAX;
    ModelScore crowdedBeam = WORSTSCORE;

    static const TrellisLimits kFree;   ///< For trees that don't prune ahead.
    static const TrellisLimits kSmall;  ///< For trees that prune ahead.
    /// For small trees that prune ahead, in a frame whose next one is there already.
    static const TrellisLimits kPrompt;
    // For trees whose fast match looks further ahead. The larger the tree, the more paths are
    // dropped.
    static const TrellisLimits kLarge;
    static const TrellisLimits kPassing;
    static const TrellisLimits kHuge;
};

}  // namespace QEL
