#pragma once

#include "connect/Network.h"

namespace QEL {

/// A regressor whose outputs are weighted sums of its inputs.
class RegressorGlim : public FloatNetwork<Regressor> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/RegressorGlim", Regressor)

public:
    /// Makes a network with random weights.
    RegressorGlim(int outputN, int inputN);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RegressorGlim>(); }

    // Sets the weights that fit best. In this edition the network has none afterwards.
    void leastSquares(const Matrix<float>& targets, const Matrix<float>& in);
    void leastSquares(const Vector<short>& targetX, const Matrix<float>& in);

private:
    explicit RegressorGlim(const Shape& shape) : FloatNetwork(shape) {}
};

}  // namespace QEL
