#include "connect/OptimizerGD.h"

namespace QEL {

void OptimizerGD::reset() {
    grad_ = Vector<float>(static_cast<unsigned>(weights.size()));
    prevStep_ = grad_;
    eta = eta0;
    alpha = alpha0;
}

template <class Targets>
void OptimizerGD::trainBatch_(Vector<float>& w, const Targets& targets,
                              const Matrix<float>& inputs) {
    learner->errorGrad(grad_, w, targets, inputs, false);
    if (alpha > 0) {
        grad_.add(static_cast<float>(eta), grad_, static_cast<float>(alpha), prevStep_);
        w += grad_;
        prevStep_ = grad_;
    } else {
        w.add(static_cast<float>(eta), grad_);
    }
}

template <class Targets>
void OptimizerGD::adaptBatch_(Vector<float>& w, Learner* base, const Targets& targets,
                              const Matrix<float>& inputs) {
    Matrix<float> adapted;
    Matrix<float> delta;
    learner->eval(adapted, inputs);
    base->errorDelta(delta, targets, adapted);
    adapted.add(delta, adapted);
    trainBatch(w, adapted, inputs);
}

// An explicit instance, since the header calls this template.
template void OptimizerGD::trainBatch_(Vector<float>&, const Vector<short>&, const Matrix<float>&);
template void OptimizerGD::adaptBatch_(Vector<float>&, Learner*, const Vector<short>&,
                                       const Matrix<float>&);
template void OptimizerGD::trainBatch_(Vector<float>&, const Matrix<float>&, const Matrix<float>&);
template void OptimizerGD::adaptBatch_(Vector<float>&, Learner*, const Matrix<float>&,
                                       const Matrix<float>&);

String OptimizerGD::toString() const {
    return "<OptimizerGD " + settingsToString() + " eta=\"" +
           String::valueOf(static_cast<float>(eta)) + "\" alpha=\"" +
           String::valueOf(static_cast<float>(alpha)) + "\"/>";
}

}  // namespace QEL
