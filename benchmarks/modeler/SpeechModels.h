#pragma once

#include "modeler/MixGaussDiagMap8Linear.h"
#include "modeler/RandomModels.h"

namespace QEL {

// The sizes that a large recognizer has
constexpr int kDimN = 39;
constexpr int kPerMixture = 8;
constexpr int kGaussN = 12000;
constexpr int kFrameN = 16;

inline const Ref<MixGaussDiagMap32>& speechModels() {
    static const Ref<MixGaussDiagMap32> models =
        randomMap(kGaussN / kPerMixture, kPerMixture, kDimN);
    return models;
}

/// Frames with values like those of the means.
inline std::vector<std::vector<float>> speechFrames() {
    std::mt19937 random(3);
    std::normal_distribution<float> normal;
    std::vector<std::vector<float>> frames(kFrameN, std::vector<float>(kDimN));
    for (auto& frame : frames) {
        for (float& x : frame) x = normal(random);
    }
    return frames;
}

}  // namespace QEL
