#include "connect/RegressorGlim.h"

namespace QEL {

RegressorGlim::RegressorGlim(int outputN, int inputN)
    : FloatNetwork(Shape::of(outputN, 0, inputN, false)) {
    FloatNetwork::randomize();
}

Ref<RefObject> RegressorGlim::readAndConstruct(ObjectInputStream* in) {
    const auto [shape, w] = readBody(in, false);
    const Ref<RegressorGlim> learner(new RegressorGlim(shape));
    learner->setWeights(w);
    return learner;
}

void RegressorGlim::leastSquares(const Matrix<float>& targets, const Matrix<float>& in) {
    if (targets.cols() != layers_.output.rows() || in.cols() + 1 != layers_.output.cols()) {
        QEL_THROW(IllegalArgumentException, "Illegal target/input matrices");
    }
    lsr1(layers_.output, targets, in);
}

void RegressorGlim::leastSquares(const Vector<short>& targetX, const Matrix<float>& in) {
    Matrix<float> targets(targetX.size(), getOutputN());
    for (int r = 0; r < targetX.size(); ++r) {
        if (targetX[r] < 0 || targetX[r] >= getOutputN()) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal target index");
        }
        targets.at(r, targetX[r]) = 1.0f;
    }
    leastSquares(targets, in);
}

}  // namespace QEL
