#pragma once

#include "modeler/RandomModels.h"

namespace QEL {

using Point = std::vector<float>;

/// Makes a model with a mixture for each list of means. All Gaussians have the same inverse
/// covariance.
inline Ref<MixGaussDiagMap32> modelWith(const std::vector<std::vector<Point>>& mixtures,
                                        float invCov = 0.5f, float weight = 1.0f) {
    std::vector<build::GaussMixture> built;
    for (const std::vector<Point>& means : mixtures) {
        built.push_back({std::to_string(built.size()), {}});
        for (const Point& mean : means) {
            built.back().gauss.push_back({mean, Point(mean.size(), invCov), weight});
        }
    }
    return build::makeModels(built, false);
}

inline Point meanOf(const MixGaussMap& map, int g) {
    Vector<float> mean;
    map.getMean(g, mean);
    return {mean.begin(), mean.end()};
}

}  // namespace QEL
