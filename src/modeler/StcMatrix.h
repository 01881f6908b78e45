#pragma once

#include "base/Matrix.h"
#include "base/ObjectInputStream.h"

namespace QEL {

class GaussPoolDiag;
class StcAccu;

/// A linear transform of frames that carries the correlations of diagonal Gaussians. The dimensions
/// are cut into consecutive blocks, each with a square matrix of its own.
class StcMatrix : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/StcMatrix", RefObject)

public:
    /// Makes an identity with the blocks of the statistics.
    explicit StcMatrix(StcAccu* accu);
    /// Makes a copy.
    explicit StcMatrix(StcMatrix* other);
    static Ref<StcMatrix> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<StcMatrix>(); }
    void write(ObjectOutputStream* out) const;
    String toString() const override;

    /// How many dimensions the blocks cover.
    int getDimN() const;
    const Array<int>& getBlockStarts() const { return blockStarts_; }
    const Array<Matrix<float>>& getBlocks() const { return blocks_; }
    Array<Matrix<float>>& getBlocks() { return blocks_; }
    bool isCompatibleWith(const StcMatrix* other) const;

    /// Transforms a frame. Dimensions behind the blocks become 0.
    void apply(Vector<float>& out, const Vector<float>& in) const;
    /// Transforms the mean of a Gaussian.
    void applyTo(GaussPoolDiag* pool, int g) const;
    /// Combines this transform with another one, which is applied after it.
    void transformWith(const StcMatrix* other);

private:
    StcMatrix() = default;

    Array<int> blockStarts_;
    Array<Matrix<float>> blocks_;
};

}  // namespace QEL
