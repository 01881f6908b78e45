#pragma once

#include <vector>

#include "connect/Classifier.h"
#include "training/Contrast.h"

namespace training {

/// The frames that the classifier of phones sees, by their distance from the one that it judges.
inline constexpr int kSeenFrames[] = {-6, -3, 0, 3, 6};

/// Learns from recordings which phone a frame belongs to. Its classes are the phones of the
/// lexicon, and rare ones count nearly as much as others.
QEL::Ref<QEL::Classifier> fitPhoneClassifier(const std::vector<Spoken>& recordings,
                                             const Lexicon& lexicon, unsigned seed);

}  // namespace training
