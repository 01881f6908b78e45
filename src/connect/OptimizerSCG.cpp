#include "connect/OptimizerSCG.h"

#include <cmath>

namespace QEL {

void OptimizerSCG::reset() {
    lambda_ = 1e-5;
    grad_ = Vector<float>(static_cast<unsigned>(weights.size()));
    gradSigma_ = prevGrad_ = dir_ = prevDir_ = grad_;
}

double OptimizerSCG::conjugateBeta(const Vector<float>& g, const Vector<float>& gPrev) {
    double squares = 0.0;
    double products = 0.0;
    for (int i = 0; i < g.size(); ++i) {
        const float square = gPrev[i] * gPrev[i];
        const float product = (g[i] - gPrev[i]) * g[i];
        squares += static_cast<double>(square);
        products += static_cast<double>(product);
    }
    return std::abs(squares) < 1e-10 ? 0.0 : products / squares;
}

double OptimizerSCG::conjugateDelta(const Vector<float>& a, const Vector<float>& b,
                                    const Vector<float>& c) {
    double sum = 0.0;
    for (int i = 0; i < b.size(); ++i) {
        const float product = (a[i] - b[i]) * c[i];
        sum += static_cast<double>(product);
    }
    return sum;
}

double OptimizerSCG::turn() {
    if (prevGrad_.size() != grad_.size()) {
        QEL_THROW(IllegalArgumentException, "Mismatch between source vectors sizes");
    }
    const double beta = conjugateBeta(grad_, prevGrad_);
    dir_.add(1.0f, grad_, static_cast<float>(beta), prevDir_);
    squaredLength_ = 0.0;
    for (const float x : dir_) {
        const float square = x * x;
        squaredLength_ += static_cast<double>(square);
    }
    return static_cast<double>(1e-5f) / std::sqrt(squaredLength_);
}

OptimizerSCG::Step OptimizerSCG::findStep(double sigma) {
    double delta = conjugateDelta(gradSigma_, grad_, dir_) / sigma + lambda_ * squaredLength_;
    if (delta <= 0) {
        const double before = lambda_;
        lambda_ = static_cast<double>(static_cast<float>(2 * (before - delta / squaredLength_)));
        delta = before * squaredLength_ - delta;
    }
    if (dir_.size() == 0) return {0.0, 0.0, delta};
    const double mu = static_cast<double>(grad_ * dir_);
    const double alpha = mu / delta;
    return {alpha, alpha * mu, delta};
}

bool OptimizerSCG::judge(const Step& step, double errorBefore, double errorAfter) {
    const double gain = 2 * (errorBefore - errorAfter) / step.expected;
    if (gain > 0.75) lambda_ *= 0.25;
    if (gain < 0.25) lambda_ += (1 - gain) * step.delta / squaredLength_;
    prevGrad_ = grad_;
    prevDir_ = dir_;
    return gain > 0;
}

template <class Targets>
void OptimizerSCG::trainBatch_(Vector<float>& w, const Targets& targets,
                               const Matrix<float>& inputs) {
    Vector<float> trial = w;
    const double errorBefore = learner->errorGrad(grad_, trial, targets, inputs, true);
    const double sigma = turn();
    trial.add(static_cast<float>(sigma), dir_);
    learner->errorGrad(gradSigma_, trial, targets, inputs, false);
    const Step step = findStep(sigma);
    trial.add(1.0f, w, static_cast<float>(step.length), dir_);
    const double errorAfter = learner->error(trial, targets, inputs);
    if (judge(step, errorBefore, errorAfter)) w = trial;
}

template <class Targets>
void OptimizerSCG::adaptBatch_(Vector<float>& w, Learner* base, const Targets& targets,
                               const Matrix<float>& inputs) {
    Matrix<float> adapted;
    Matrix<float> wanted;
    const auto evalWanted = [&] {
        learner->eval(adapted, inputs);
        base->errorDelta(wanted, targets, adapted);
        wanted.add(wanted, adapted);
    };
    const Vector<float> before = w;
    evalWanted();
    const double errorBefore = base->evalError(targets, adapted);
    learner->errorGrad(grad_, w, wanted, inputs, false);
    const double sigma = turn();
    w.add(static_cast<float>(sigma), dir_);
    learner->setWeights(w);
    evalWanted();
    learner->errorGrad(gradSigma_, w, wanted, inputs, false);
    const Step step = findStep(sigma);
    w.add(1.0f, before, static_cast<float>(step.length), dir_);
    learner->setWeights(w);
    learner->eval(adapted, inputs);
    const double errorAfter = base->evalError(targets, adapted);
    if (!judge(step, errorBefore, errorAfter)) w = before;
}

// An explicit instance, since the header calls this template.
template void OptimizerSCG::trainBatch_(Vector<float>&, const Vector<short>&, const Matrix<float>&);
template void OptimizerSCG::adaptBatch_(Vector<float>&, Learner*, const Vector<short>&,
                                        const Matrix<float>&);
template void OptimizerSCG::trainBatch_(Vector<float>&, const Matrix<float>&, const Matrix<float>&);
template void OptimizerSCG::adaptBatch_(Vector<float>&, Learner*, const Matrix<float>&,
                                        const Matrix<float>&);

String OptimizerSCG::toString() const { return "<OptimizerSCG " + settingsToString() + "/>"; }

}  // namespace QEL
