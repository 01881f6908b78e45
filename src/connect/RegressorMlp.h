#pragma once

#include "connect/Network.h"

namespace QEL {

/// A regressor with a layer of hidden units.
class RegressorMlp : public FloatNetwork<Regressor> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/RegressorMlp", Regressor)

public:
    /// Makes a network with random weights.
    RegressorMlp(int outputN, int hiddenN, int inputN);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<RegressorMlp>(); }

private:
    explicit RegressorMlp(const Shape& shape) : FloatNetwork(shape) {}
};

}  // namespace QEL
