#pragma once

#include <vector>

#include "training/RecognizerBuilder.h"
#include "training/TrainedNetwork.h"

namespace training {

/// The values that coded models tell apart. What lies beyond counts as its end.
struct ValueRange {
    float lowest;
    float highest;
    float greatestPrecision;
};

/// Fits one Gaussian to each phone, for large grammars to look ahead with. What matters to them are
/// not single frames: in those that come next, the phone that was said and the one behind it are to
/// cost less than all other pairs. The last phone is silence.
std::vector<QEL::build::Gauss> fitPhonesAhead(const std::vector<SpokenFrames>& recordings,
                                              int phoneN, int dimN, ValueRange range,
                                              unsigned seed);

}  // namespace training
