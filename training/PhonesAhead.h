#pragma once

#include <vector>

#include "training/RecognizerBuilder.h"
#include "training/TrainedNetwork.h"

namespace training {

/// The range of values that coded models can store. Values beyond it are moved to its end.
struct ValueRange {
    float lowest;
    float highest;
    float greatestPrecision;
};

/// Fits a Gaussian to each phone, for the look-ahead of large grammars. Single frames don't matter
/// there. Instead, over the next frames, the phone that was said and the one behind it must cost
/// less than all other pairs. The last phone is silence.
std::vector<QEL::build::Gauss> fitPhonesAhead(const std::vector<SpokenFrames>& recordings,
                                              int phoneN, int dimN, ValueRange range,
                                              unsigned seed);

}  // namespace training
