#pragma once

#include <climits>

#include "decoder/SoundsAhead.h"

namespace QEL {

/// The tuned numbers of the search through a tree of words: a row for each kind of tree. Beams are
/// from the best path, and without any a tree has only those of its settings. `FrameLimits` makes
/// of them what holds in a frame.
struct TrellisLimits {
    static constexpr ModelScore kNone = ModelScore::fromRaw(INT_MAX);  ///< Wider than any setting.

    // Trees of so many times `globalTopN` elements pass frames. With 1,000 words and some thousand
    // phrases they have fewer, and would lose right ones.
    static constexpr int kPassingShare = 9;
    // With so many, as of 13,000 words, they also prune harder. Others would lose right ones.
    static constexpr int kHugeShare = 35;

    // For all trees that prune ahead. With fewer paths than that, 50,000 phrases lose right ones.
    static constexpr int kManyPaths = 300;
    static constexpr ModelScore kEntryBeam{120};       // For paths that enter a sound, among many.
    static constexpr ModelScore kEntryShare{0.6f};     // Of the beam, among more than globalTopN.
    static constexpr ModelScore kCrowdedLeafBeam{60};  // For the last sounds of words, then.
    // Where noise fits better. Speech that fits the models badly rarely has such a lead for long.
    static constexpr ModelScore kNoiseLead{2.5f};
    static constexpr int kNoiseNarrowing = 15;  // Of the beam, by what the lead has more.
    static constexpr ModelScore kNoiseBeam{60};
    static constexpr ModelScore kSkipCost{7};  // Of a sound's first state, where frames are passed.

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
