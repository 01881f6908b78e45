#pragma once

#include "modeler/MixGaussDiagMap8Linear.h"
#include "modeler/RandomModels.h"

namespace QEL {

// The sizes of a large recognizer.
constexpr int kDimN = 39;
constexpr int kPerMixture = 8;
constexpr int kCodedGaussN = 12000;
constexpr int kFloatGaussN = 8000;
constexpr int kFrameN = 16;

inline const Ref<MixGaussDiagMap32>& speechModels(int gaussN) {
    static const Ref<MixGaussDiagMap32> coded =
        randomMap(kCodedGaussN / kPerMixture, kPerMixture, kDimN);
    static const Ref<MixGaussDiagMap32> floats =
        randomMap(kFloatGaussN / kPerMixture, kPerMixture, kDimN);
    return gaussN == kCodedGaussN ? coded : floats;
}

/// Values like those of the means.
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
