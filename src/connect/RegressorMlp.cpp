/*
 * Makes a network with a hidden layer, either with random weights or with the shape and weights
 * read from a stream.
 */
#include "connect/RegressorMlp.h"

namespace QEL {

RegressorMlp::RegressorMlp(int outputN, int hiddenN, int inputN)
    : FloatNetwork(Shape::of(outputN, hiddenN, inputN, true)) {
    FloatNetwork::randomize();
}

Ref<RefObject> RegressorMlp::readAndConstruct(ObjectInputStream* in) {
    const auto [shape, w] = readBody(in, true);
    const Ref<RegressorMlp> learner(new RegressorMlp(shape));
    learner->setWeights(w);
    return learner;
}

}  // namespace QEL
