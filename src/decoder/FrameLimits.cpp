/*
 * Turns the tree's settings and the tuned numbers into limits for one frame of the search.
 * `startFrame` picks the set of numbers that suits the tree, then the beam and the number of
 * paths. During the evaluation, `setBest` moves the thresholds along with the best score, and
 * `finish` derives those for leaves, entries and word ends. Lower scores are better, so a limit
 * gets stricter by taking a minimum. Whether the best path is in a filler is remembered in
 * `finish` and decides how many paths the next frame may have.
 */
#include "decoder/FrameLimits.h"

#include "base/QuantileSelector.h"
#include "decoder/TrellisBranches.h"

namespace QEL {

namespace {

constexpr ModelScore kHalf{0.5f};

/// Whether the tree has at least n * `globalTopN` elements.
bool hasShares(const TrellisTree& tree, int n) { return tree.getElementN() / n >= tree.globalTopN; }

}  // namespace

// --- Kinds of trees

int FrameLimits::getFurtherFrameN(const TrellisTree& tree) {
    return hasShares(tree, TrellisLimits::kPassingShare) ? PassageMatch::kFurthestN
           : tree.isLarge()                              ? PassageMatch::kFurtherN
                                                         : 0;
}

bool FrameLimits::looksFurther() const {
    // The fast match is optional, so it has to be tested before it is asked.
    return tree_.prunesAhead && tree_.fastMatch && tree_.fastMatch->looksFurther() &&
           tree_.isLarge() && branches_.hasPassages();
}

bool FrameLimits::passesFrames() const {
    return looksFurther() && hasShares(tree_, TrellisLimits::kPassingShare);
}

const TrellisLimits& FrameLimits::findTuned(bool isFollowed) const {
    if (!tree_.prunesAhead) return TrellisLimits::kFree;
    if (looksFurther()) {
        // The largest share is asked first, as a huge tree would otherwise be taken for one of the
        // smaller kinds.
        return hasShares(tree_, TrellisLimits::kHugeShare)      ? TrellisLimits::kHuge
               : hasShares(tree_, TrellisLimits::kPassingShare) ? TrellisLimits::kPassing
                                                                : TrellisLimits::kLarge;
    }
    return tree_.fastMatch && !tree_.isLarge() && isFollowed ? TrellisLimits::kPrompt
                                                             : TrellisLimits::kSmall;
}

// --- Before the evaluation

void FrameLimits::reset() {
    // There is no best score yet, so the thresholds set here are the bare beams, as if it were 0.
    tuned = &TrellisLimits::kFree;
    hasTooMany = isPruningAhead_ = isSilent_ = false;
    noiseLead = ModelScore(0);
    beam_ = tree_.beamWidth;
    threshold = leafThreshold = beam_;
    nodeEntryThreshold = leafEntryThreshold = rootEntryThreshold = beam_;
    wordThreshold = tree_.wordBeamWidth;
}

void FrameLimits::startFrame(int pathN, bool isFollowed) {
    pathN_ = pathN;
    // Must come first: the beam, the number of paths and the fitting beam are all read from
    // `tuned`.
    tuned = &findTuned(isFollowed);
    beam_ = findBeam();
    mostPaths_ = findMostPaths();
    hasTooMany = mostPaths_ < pathN;
    isPruningAhead_ = tree_.prunesAhead && hasTooMany;
    fittingBeam_ = pathN > tuned->crowdedPaths ? tuned->crowdedBeam
                   : pathN > tuned->manyPaths  ? tuned->manyBeam
                                               : tuned->fittingBeam;
}

ModelScore FrameLimits::findBeam() const {
    if (!tree_.prunesAhead || tuned->passesFrames || noiseLead <= TrellisLimits::kNoiseLead) {
        return min(tree_.beamWidth, tuned->beam);
    }
    // Each step of the lead beyond `kNoiseLead` takes `kNoiseNarrowing` steps off the beam. If
    // that were 2, a lead 10 above the limit would narrow a beam of 120 to 100. The product is
    // made in 64 bits so that it can't overflow, and `kNoiseBeam` keeps the beam from closing.
    const std::int64_t narrowing = std::int64_t{(noiseLead - TrellisLimits::kNoiseLead).raw()} *
                                   TrellisLimits::kNoiseNarrowing;
    return max(ModelScore::fromRawSaturated(tree_.beamWidth.raw() - narrowing),
               min(tree_.beamWidth, TrellisLimits::kNoiseBeam));
}

int FrameLimits::findMostPaths() const {
    // Before the first word, all words fit equally well.
    const float share = isSilent_ ? tuned->silentPathShare : tuned->pathShare;
    return saturate<int>(share * static_cast<float>(tree_.globalTopN));
}

/// For paths that stay in a sound, the next frames count half as much as for paths that enter one.
/// So hardly any words are lost. Among many paths, where the right one is seldom among the first,
/// even half may be too much.
SoundsAhead::Weights FrameLimits::findAheadWeights() const {
    if (!tree_.fastMatch) return {};
    // A tuned weight of 0 means that the tree's own setting holds.
    const auto orSetting = [&](ModelScore weight) {
        return weight == ModelScore(0) ? tree_.fastMatchWeight : weight;
    };
    SoundsAhead::Weights weights{.toRoots = orSetting(tuned->rootWeight),
                                 .toNodes = orSetting(tuned->nodeWeight),
                                 .toLeafs = orSetting(tuned->leafWeight)};
    if (isPruningAhead_) {
        weights.inRoots = weights.inNodes = ModelScore(1);
    } else if (tree_.prunesAhead) {
        const ModelScore half = weigh(kHalf, tree_.fastMatchWeight);
        // With a setting of 3, half is 1.5, which is cut to 1 inside words. First sounds keep the
        // 1.5 unless there are many paths.
        weights.inNodes = min(half, ModelScore(1));
        weights.inRoots = pathN_ <= TrellisLimits::kManyPaths ? half : weights.inNodes;
        weights.countInLeafs = true;
    }
    return weights;
}

// With a beam of 120, at most 60 are added, so a path as good as the best remains below
// `threshold`.
ModelScore FrameLimits::findMostAhead() const { return weigh(kHalf, beam_); }

// --- Behind it

void FrameLimits::finish(const Evaluation& found, Array<ModelScore>& ranks) {
    // Set before the limits are made, since the number of paths and the entry beam depend on it.
    isSilent_ = found.isSilent;
    // When somebody begins to speak, the words that have just begun need more paths at once.
    if (tuned->passesFrames) mostPaths_ = findMostPaths();
    setBest(found.best);
    // The number of paths may have risen just now, so it is compared with the ranks again; the
    // selection needs a place inside them.
    if (hasTooMany && mostPaths_ < ranks.size()) {
        // Places count from 0: with 1000 paths allowed, this is the score of the 1001st, and at
        // most 1000 lie below it.
        threshold = min(threshold, QuantileSelector<ModelScore>::selectNth(
                                       static_cast<unsigned>(mostPaths_), 0,
                                       static_cast<unsigned>(ranks.size()), ranks));
    }
    ModelScore leafBeam = tree_.leafBeamWidth;
    if (isPruningAhead_) leafBeam = min(leafBeam, TrellisLimits::kCrowdedLeafBeam);
    // Leaves are measured against the best leaf, but never get more room than `threshold` gives.
    leafThreshold = min(threshold, sumOf(found.bestLeaf, leafBeam));

    nodeEntryThreshold = findNodeEntryThreshold(found.best);
    leafEntryThreshold = min(leafThreshold, sumOf(found.best, tuned->leafBeam));
    rootEntryThreshold = min(threshold, sumOf(found.best, tuned->rootBeam));

    const ModelScore wordBeam = beam_ < tree_.beamWidth && !tuned->passesFrames
                                    ? min(tree_.wordBeamWidth, beam_)
                                    : tree_.wordBeamWidth;
    // Without the cap, the sum could exceed `WORSTSCORE`, and a path with that score would count
    // as below the limit.
    wordThreshold = min(sumOf(found.bestWordEnd, wordBeam), WORSTSCORE);
    expandThreshold = min(min(found.lastWordEnd, wordThreshold), sumOf(found.best, tuned->endBeam));
}

ModelScore FrameLimits::findNodeEntryThreshold(ModelScore best) const {
    ModelScore limit = threshold;
    if (isPruningAhead_) {
        // Takes a share of the distance that is left after the ranking. If the share were a half,
        // a best score of 200 and a threshold of 300 would give 250.
        limit = sumOf(best, weigh(TrellisLimits::kEntryShare, threshold - best));
    } else if (tree_.prunesAhead && pathN_ > TrellisLimits::kManyPaths) {
        limit = min(limit, sumOf(best, TrellisLimits::kEntryBeam));
    }
    return min(limit, sumOf(best, isSilent_ ? tuned->silentEntryBeam : tuned->entryBeam));
}

}  // namespace QEL
