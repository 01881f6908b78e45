#pragma once

#include <string>
#include <vector>

#include "training/Hearing.h"
#include "training/RecognizerBuilder.h"

namespace training {

/// The values that coded models tell apart. What lies beyond counts as its end.
struct ValueRange {
    float lowest;
    float highest;
    float greatestPrecision;
};

/// Fits a model for the rejection model to compare with. Words that were said fit less than `level`
/// worse, on average over their frames; what is taken for words fits more than that worse.
QEL::build::GaussMixture fitRival(const std::string& name, std::vector<Hearing> hearings,
                                  ValueRange range, float level);

}  // namespace training
