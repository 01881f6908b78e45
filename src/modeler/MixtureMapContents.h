#pragma once

#include "modeler/GaussPoolDiag.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

/// What the maps of recognizers are made of: the mixtures of a full-precision map and their
/// diagonal Gaussians, under the same numbers. Gaussians outside every mixture are all 0.
struct MixtureMapContents {
    enum class Transforms { Ignored, Refused };

    MixtureMapContents(const MixtureMap* map, Transforms transforms);

    Array<MixGauss> mixtures;
    Ref<GaussPoolDiag> pool;
    Matrix<float> means;
    Matrix<float> ivars;
    /// The cost of each Gaussian's weight: -ln of its share in the mixture.
    Vector<float> weightCosts;
    Vector<float> costs;  ///< The same plus the norm factor.
    Array<bool> isInMixture;
};

}  // namespace QEL
