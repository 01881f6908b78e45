#include "decoder/TrellisLimits.h"

namespace QEL {

namespace {

constexpr float kSilentShare = 0.3f;

}  // namespace

constexpr TrellisLimits TrellisLimits::kFree{};
constexpr TrellisLimits TrellisLimits::kSmall{.silentPathShare = kSilentShare};
// Only the best paths enter a sound or end a word. The others can do so in the next frame, so no
// words are lost. Narrower beams lose words that are spoken fast.
constexpr TrellisLimits TrellisLimits::kPrompt{
    .silentPathShare = kSilentShare,
    .entryBeam = ModelScore(130),
    .silentEntryBeam = ModelScore(130),
    .leafBeam = ModelScore(130),
    .endBeam = ModelScore(50),
};
constexpr TrellisLimits TrellisLimits::kLarge{
    .range = SoundsAhead::Range::Further,
    .silentPathShare = 0.24f,
    .nodeWeight = ModelScore(3),
    .manyPaths = 300,
    .manyBeam = ModelScore(115),
    .crowdedPaths = 1000,
    .crowdedBeam = ModelScore(85),
};
constexpr TrellisLimits TrellisLimits::kPassing{
    .passesFrames = true,
    .range = SoundsAhead::Range::Furthest,
    .pathShare = 1.84f,
    .silentPathShare = kSilentShare * 1.84f,
    .beam = ModelScore(150),
    .entryBeam = ModelScore(157),
    .silentEntryBeam = ModelScore(64),
    .leafBeam = ModelScore(148),
    .rootBeam = ModelScore(157),
    .mostEntries = 400,
    .nodeWeight = ModelScore(2.3f),
    .leafWeight = ModelScore(4.4f),
    .rootWeight = ModelScore(5),
    .fittingBeam = ModelScore(129),
    .manyPaths = 337,
    .manyBeam = ModelScore(103),
    .crowdedPaths = 800,
    .crowdedBeam = ModelScore(80),
};
constexpr TrellisLimits TrellisLimits::kHuge{
    .passesFrames = true,
    .range = SoundsAhead::Range::Furthest,
    .pathShare = 0.3f,
    .silentPathShare = kSilentShare * 0.3f,
    .beam = ModelScore(109),
    .entryBeam = ModelScore(100),
    .silentEntryBeam = ModelScore(60),
    .leafBeam = ModelScore(133),
    .rootBeam = ModelScore(112),
    .mostEntries = 280,
    .nodeWeight = ModelScore(2.6f),
    .leafWeight = ModelScore(3),
    .rootWeight = ModelScore(4.2f),
    .fittingBeam = ModelScore(88),
    .manyPaths = 171,
    .manyBeam = ModelScore(70),
    .crowdedPaths = 1250,
    .crowdedBeam = ModelScore(41),
};

}  // namespace QEL
