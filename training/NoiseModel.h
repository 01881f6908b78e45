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

/// Fits a model of what is no speech. Words that were said cost less than it, on average over their
/// frames; what is only taken for words costs more.
QEL::build::GaussMixture fitNoiseModel(const std::string& name, std::vector<Hearing> hearings,
                                       ValueRange range);

}  // namespace training
