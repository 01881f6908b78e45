#pragma once

#include "base/Matrix.h"
#include "base/ObjectInputStream.h"

namespace QEL {

class StcMatrix;

/// Statistics to estimate a transform from: for each dimension, the scatter of all frames around
/// their Gaussians, weighted with the inverse variances in that dimension.
class StcAccu : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcAccu", RefObject)

public:
    explicit StcAccu(const Array<int>& blockSizes);
    /// Makes empty statistics with the blocks of a transform.
    explicit StcAccu(StcMatrix* matrix);
    static Ref<StcAccu> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<StcAccu>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    bool isCompatibleWith(const StcAccu* other) const;
    void clear();
    void accu(const StcAccu* other);
    /// Adds a scatter matrix of a Gaussian in one block, of which the upper triangle counts.
    void add(int block, const Matrix<double>& scatter, const Vector<float>& ivars);
    void addMass(double mass) { mass_ += mass; }
    double getMass() const { return mass_; }

    /// Finds the transform with which diagonal Gaussians fit best, for frames in the form in which
    /// they were gathered. Its determinant is 1. With too little data it is the identity.
    Ref<StcMatrix> estimate(const String& name, int iterN, double minMass);
    Ref<StcMatrix> estimate(int iterN, double minMass);

    /// How many dimensions the blocks cover.
    int getDimN() const;
    const Array<int>& getBlockStarts() const { return blockStarts_; }
    const Array<Array<Matrix<double>>>& getStatistics() const { return statistics_; }

    // Reads the first part of the stored form, which transforms have, too.
    static Array<int> readBlockSizes(ObjectInputStream* in);
    static Array<int> startsOf(const Array<int>& blockSizes);

private:
    StcAccu() = default;

    Array<int> blockStarts_;
    Array<Array<Matrix<double>>> statistics_;  // By block, then by dimension.
    double mass_ = 0.0;
};

}  // namespace QEL
