#pragma once

#include <vector>

#include "training/Contrast.h"
#include "training/NoiseModel.h"
#include "training/RecognizerBuilder.h"

namespace training {

/// Fits one Gaussian to each phone, for large grammars to look ahead with. What matters to them are
/// not single frames: in those that come next, the phone that was said and the one behind it are to
/// cost less than all other pairs.
std::vector<QEL::build::Gauss> fitPhonesAhead(const std::vector<Spoken>& recordings,
                                              const Lexicon& lexicon, ValueRange range,
                                              unsigned seed);

}  // namespace training
