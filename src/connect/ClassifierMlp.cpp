#include "connect/ClassifierMlp.h"

namespace QEL {

ClassifierMlp::ClassifierMlp(const Shape& shape)
    : outputWeights_(shape.unitN, shape.hiddenN), hiddenWeights_(shape.hiddenN, shape.inputN) {}

ClassifierMlp::ClassifierMlp(int outputN, int hiddenN, int inputN)
    : ClassifierMlp(Shape::of(outputN, hiddenN, inputN, true)) {
    ClassifierMlp::randomize();
}

Ref<RefObject> ClassifierMlp::readAndConstruct(ObjectInputStream* in) {
    const auto [shape, w] = readBody(in, true);
    const Ref<ClassifierMlp> learner(new ClassifierMlp(shape));
    learner->setWeights(w);
    return learner;
}

auto ClassifierMlp::getShape() const -> Shape {
    return {outputWeights_.getUnitN(), hiddenWeights_.getUnitN(), hiddenWeights_.getInputN()};
}

void ClassifierMlp::randomize() {
    for (FixedLayer* layer : {&outputWeights_, &hiddenWeights_}) {
        const double deviation = 1.0 / (layer->getInputN() + 1);
        layer->fill([&] { return Fixed16(getRandom()->gauss(0.0, deviation)); });
    }
}

void ClassifierMlp::getWeights(Vector<float>& w) const {
    w.resize(static_cast<int>(getShape().weightN()));
    float* to = w.begin();
    const auto append = [&](Fixed16 x) { *to++ = x.toFloat(); };
    hiddenWeights_.forEach(append);
    outputWeights_.forEach(append);
}

void ClassifierMlp::setWeights(const Vector<float>& w) {
    if (w.size() != getShape().weightN()) {
        QEL_THROW(IllegalArgumentException, "Illegal size of source vector");
    }
    const float* from = w.begin();
    const auto next = [&] { return Fixed16(*from++); };
    hiddenWeights_.fill(next);
    outputWeights_.fill(next);
}

void ClassifierMlp::logeval(Matrix<Fixed16>& out, const Matrix<Fixed16>& in) {
    if (in.rows() != 1) {
        throwException(Exception("ClassifierMlp::logeval only impld for input vectors"));
    }
    if (in.cols() != getInputN() && in.cols() != getInputN() + 1) {
        QEL_THROW(IllegalArgumentException, "Mismatch between source matrices sizes");
    }
    hidden_.resize(1, hiddenWeights_.getUnitN());
    hiddenWeights_.evaluate(in[0], in.cols(), hidden_[0]);
    tanh(hidden_);
    out.resize(1, getOutputN());
    outputWeights_.evaluate(hidden_[0], hidden_.cols(), out[0]);
    loftmax(out);
}

void ClassifierMlp::eval(Matrix<float>&, const Matrix<float>&) {
    QEL_THROW(NotImplementedException, "ClassifierMlp::eval");
}

void ClassifierMlp::errorDelta(Matrix<float>&, const Vector<short>&, const Matrix<float>&) {
    QEL_THROW(NotImplementedException, "ClassifierMlp::errorDelta");
}

void ClassifierMlp::errorDelta(Matrix<float>&, const Matrix<float>&, const Matrix<float>&) {
    QEL_THROW(NotImplementedException, "ClassifierMlp::errorDelta");
}

String ClassifierMlp::toString() const {
    QEL_THROW(NotImplementedException, "Fixed-point matrices have no text form");
}

}  // namespace QEL
