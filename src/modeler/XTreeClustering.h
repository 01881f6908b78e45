#pragma once

#include "base/Matrix.h"
#include "modeler/XTree.h"

namespace QEL {

/// What an XTree needs only while it is built. Spreads are variances.
struct XTreeBase::Clustering {
    Matrix<float> means;  // The mean of each Gaussian.
    Matrix<float> spreads;
    Array<int> gauss;  // The numbers of all Gaussians, in the order of the leaves.
    Matrix<float> nodeMeans;
    Matrix<float> nodeIvars;
    Vector<float> nodeConstants;
};

}  // namespace QEL
