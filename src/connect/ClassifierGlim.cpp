#include "connect/ClassifierGlim.h"

namespace QEL {

ClassifierGlim::ClassifierGlim(int outputN, int inputN)
    : FloatNetwork(Shape::of(outputN, 0, inputN, false)) {
    FloatNetwork::randomize();
}

Ref<RefObject> ClassifierGlim::readAndConstruct(ObjectInputStream* in) {
    const auto [shape, w] = readBody(in, false);
    const Ref<ClassifierGlim> learner(new ClassifierGlim(shape));
    learner->setWeights(w);
    return learner;
}

void ClassifierGlim::logeval(Matrix<Fixed16>&, const Matrix<Fixed16>&) {
    QEL_THROW(NotImplementedException, "ClassifierGlim::logeval");
}

}  // namespace QEL
