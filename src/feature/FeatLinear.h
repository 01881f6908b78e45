#pragma once

#include <vector>

#include "base/Matrix.h"
#include "feature/Feature.h"

namespace QEL {

/// Multiplies the frames of its source by a matrix. When that has one column more than the source
/// has values, the last column is added to these first.
class FeatLinear : public SingleSourceFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/feature/FeatLinear", Feature)

public:
    /// Keeps the first dimN results.
    FeatLinear(Feature* source, const Matrix<float>& transform, unsigned int dimN);
    /// Reads the matrix from a file.
    FeatLinear(Feature* source, const String& fileName, unsigned int dimN);
    static Ref<Feature> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<FeatLinear>(); }

    bool nextFrame() override;
    unsigned int getDimN() const override { return dimN_; }
    void write(ObjectOutputStream* out) const override;

private:
    Matrix<float> transform_;
    unsigned int dimN_;
    std::vector<float> shifted_;  // The source's values of the current frame.
};

}  // namespace QEL
