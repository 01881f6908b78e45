#pragma once

#include "connect/Network.h"

namespace QEL {

/// A classifier whose scores are weighted sums of its inputs.
class ClassifierGlim : public FloatNetwork<Classifier> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/ClassifierGlim", Classifier)

public:
    /// Makes a network with random weights.
    ClassifierGlim(int outputN, int inputN);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ClassifierGlim>(); }

    /// Always throws. A `ClassifierMlp` can do it.
    void logeval(Matrix<Fixed16>& out, const Matrix<Fixed16>& in) override;

private:
    explicit ClassifierGlim(const Shape& shape) : FloatNetwork(shape) {}
};

}  // namespace QEL
