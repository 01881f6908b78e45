#pragma once

#include "base/Matrix.h"
#include "modeler/XTree.h"

namespace QEL {

/// What exists only while an XTree is built. Spreads are variances.
struct XTreeBase::Clustering {
    Matrix<float> means;  // By Gaussian.
    Matrix<float> spreads;
    Array<int> gauss;  // In the order of the leaves.
    Matrix<float> nodeMeans;
    Matrix<float> nodeIvars;
    Vector<float> nodeConstants;
};

}  // namespace QEL
