#pragma once

#include <climits>

#include "decoder/SoundsAhead.h"

namespace QEL {

/// How the search through a tree of words prunes in a frame: a row for each kind of tree. Beams are
/// from the best path, and without any a tree has only those of its settings.
struct TrellisLimits {
    static constexpr ModelScore kNone = ModelScore::fromRaw(INT_MAX);  ///< Wider than any setting.

    /// Such trees pass every second frame, and let only those paths enter a sound that fit best.
    bool passesFrames = false;
    SoundsAhead::Range range = SoundsAhead::Range::Window;
    float pathShare = 1;        ///< Of `globalTopN`,
    float silentPathShare = 1;  ///< also while nobody speaks.

    ModelScore beam = kNone;
    ModelScore entryBeam = kNone;        ///< For paths that enter a sound,
    ModelScore silentEntryBeam = kNone;  ///< also while nobody speaks,
    ModelScore leafBeam = kNone;         ///< the last one of a word,
    ModelScore rootBeam = kNone;         ///< or the first one.
    ModelScore endBeam = kNone;          ///< For words that end.
    int mostEntries = INT_MAX;           ///< Of sounds in a frame that passes others.

    // How much the next frames count for paths that enter a sound. 0 for `fastMatchWeight`.
    ModelScore nodeWeight{0};
    ModelScore leafWeight{0};
    ModelScore rootWeight{0};

    // With the cost of the next frames: among few paths, many and very many.
    ModelScore fittingBeam = WORSTSCORE;
    int manyPaths = INT_MAX;
    ModelScore manyBeam = WORSTSCORE;
    int crowdedPaths = INT_MAX;
    ModelScore crowdedBeam = WORSTSCORE;

    static const TrellisLimits kFree;    ///< Of trees that don't prune ahead.
    static const TrellisLimits kSmall;   ///< Of those that do.
    static const TrellisLimits kPrompt;  ///< The same in a frame that another one follows.
    // When the fast match looks further: the larger the tree, the harder.
    static const TrellisLimits kLarge;
    static const TrellisLimits kPassing;
    static const TrellisLimits kHuge;
};

}  // namespace QEL
