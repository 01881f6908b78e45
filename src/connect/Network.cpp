/*
 * Runs a neural network with at most one hidden layer and converts its weights to and from one
 * flat vector, for classifiers as well as regressors. `Shape` holds the sizes, and a hidden count
 * of 0 means that there is no hidden layer. `layersOf` cuts a flat vector into matrices of that
 * shape, `forward` computes outputs from them, and `criterion` turns outputs and targets into an
 * error. `FloatNetwork` keeps its weights as such matrices and reads its shape back from them. The
 * hidden weights come before the output weights wherever the vector is used, including streams.
 */
#include "connect/Network.h"

#include <climits>

#include "base/Log.h"

namespace QEL {

namespace {

// The last argument is never read: callers pass `this`, and its type picks the classifier or the
// regressor overload at compile time.
double criterion(const auto& targets, const Matrix<float>& out, const Classifier*) {
    return Classifier::clfError(targets, out);
}
double criterion(const auto& targets, const Matrix<float>& out, const Regressor*) {
    return Regressor::regError(targets, out);
}

Matrix<float> deltaOf(const auto& targets, const Matrix<float>& out, const Classifier*) {
    Matrix<float> delta;
    delta.softmaxDelta(out, targets);
    return delta;
}
Matrix<float> deltaOf(const auto& targets, const Matrix<float>& out, const Regressor*) {
    Matrix<float> delta;
    delta.linearDelta(out, targets);
    return delta;
}

// Both counts are 64 bits wide, so a product of two large sizes is compared without wrapping.
void checkWeightCount(long long expected, long long n) {
    if (n != expected) QEL_THROW(IllegalArgumentException, "Illegal size of source vector");
}

// Reads as many floats from `from` as the resized matrix holds, so callers must check the length
// of the source first.
void copyBlock(Matrix<float>& a, int rows, int cols, const float* from) {
    a.resize(rows, cols);
    std::copy_n(from, a.block().size(), a.block().begin());
}

}  // namespace

template <class Family>
auto Network<Family>::Shape::of(int outputN, int hiddenN, int inputN, bool hasHidden) -> Shape {
    // At least one output must remain after the reference outputs are taken off. `INT_MAX` is
    // excluded because matrices get one column more than there are inputs or hidden units, and
    // that sum is an int.
    const bool isNetwork = outputN > kReferenceN && inputN > 0 && inputN < INT_MAX &&
                           (!hasHidden || (hiddenN > 0 && hiddenN < INT_MAX));
    if (!isNetwork) QEL_THROW(IllegalArgumentException, static_cast<const char*>(nullptr));
    // Stores the units that have weights of their own, not the outputs: with `kReferenceN` = 1, 3
    // outputs give 2 units. A hidden count passed without a hidden layer is replaced by 0.
    return {outputN - kReferenceN, hasHidden ? hiddenN : 0, inputN};
}

template <class Family>
long long Network<Family>::Shape::weightN() const {
    // The widest network has just under 2^63 weights.
    const long long fromInputs = inputN + 1LL;
    // Each unit has one weight per input and one more. With 3 inputs, 4 hidden and 2 output units
    // that is 4 * 4 + 2 * 5 = 26; without the hidden layer it is 2 * 4 = 8.
    return hiddenN == 0 ? unitN * fromInputs : hiddenN * fromInputs + unitN * (hiddenN + 1LL);
}

template <class Family>
void Network<Family>::copyWeights(Matrix<float>& a, int rows, int cols, const Vector<float>& w) {
    checkWeightCount(static_cast<long long>(rows) * cols, w.size());
    copyBlock(a, rows, cols, w.data());
}

template <class Family>
void Network<Family>::copyWeights(Matrix<float>& a, int rowsA, int colsA, Matrix<float>& b,
                                  int rowsB, int colsB, const Vector<float>& w) {
    const long long countA = static_cast<long long>(rowsA) * colsA;
    // The total is checked before either matrix is touched, so a vector of the wrong length is
    // never read past its end.
    checkWeightCount(countA + static_cast<long long>(rowsB) * colsB, w.size());
    copyBlock(a, rowsA, colsA, w.data());
    // The second matrix starts where the first one ends: of 26 weights split as 4 x 4 and 2 x 5,
    // the first 16 go to `a` and the other 10 to `b`.
    copyBlock(b, rowsB, colsB, w.data() + countA);
}

template <class Family>
NetworkLayers Network<Family>::layersOf(const Vector<float>& w) const {
    // The shape comes from this network and the numbers from `w`. Without a hidden layer
    // `layers.hidden` stays empty, which `forward` takes as the sign to skip it.
    const Shape s = getShape();
    NetworkLayers layers;
    if (s.hiddenN == 0) {
        copyWeights(layers.output, s.unitN, s.inputN + 1, w);
    } else {
        copyWeights(layers.hidden, s.hiddenN, s.inputN + 1, layers.output, s.unitN, s.hiddenN + 1,
                    w);
    }
    return layers;
}

template <class Family>
void Network<Family>::forward(Matrix<float>& out, Matrix<float>& hidden,
                              const NetworkLayers& layers, const Matrix<float>& in) {
    const bool hasHidden = layers.hidden.rows() > 0;
    if (hasHidden) {
        hidden.mulMT(in, layers.hidden, false);
        hidden.tanh();
    }
    // The output layer reads the hidden values, or the inputs directly if there is no hidden
    // layer. Its last argument is true only for a family with a reference output, and just that
    // family gets the softmax; otherwise the outputs stay linear.
    out.mulMT(hasHidden ? hidden : in, layers.output, kReferenceN > 0);
    if (kReferenceN > 0) out.softmax();
}

template <class Family>
template <class Targets>
double Network<Family>::error_(const Vector<float>& w, const Targets& targets,
                               const Matrix<float>& in) const {
    // Works on matrices cut from `w`, so an optimizer can try out weights without changing those
    // stored in the network.
    Matrix<float> hidden;
    Matrix<float> out;
    forward(out, hidden, layersOf(w), in);
    return criterion(targets, out, this);
}

template <class Family>
template <class Targets>
double Network<Family>::errorGrad_(Vector<float>& grad, const Vector<float>& w,
                                   const Targets& targets, const Matrix<float>& in,
                                   bool withError) const {
    Matrix<float> hidden;
    Matrix<float> out;
    forward(out, hidden, layersOf(w), in);
    deltaOf(targets, out, this);
    logDisabled();
    if (getShape().hiddenN > 0) {
        logDisabled();
        QEL_THROW(IllegalArgumentException, "Mismatch between source matrices");
    }
    grad = w;
    return withError ? criterion(targets, out, this) : 0.0;
}

// output count, hidden units if there is a layer of them, input count, weights
template <class Family>
void Network<Family>::write(ObjectOutputStream* out) const {
    Vector<float> w;
    this->getWeights(w);
    // Writes the full output count, including reference outputs, because `Shape::of` subtracts
    // them again on reading.
    out->write(getOutputN());
    // Nothing in this data tells whether a hidden count is present, so the reader has to pass the
    // matching `hasHidden` to `readBody`.
    if (const int hiddenN = getShape().hiddenN; hiddenN > 0) out->write(hiddenN);
    out->write(getInputN());
    QEL::write(out, w);
}

template <class Family>
auto Network<Family>::readBody(ObjectInputStream* in, bool hasHidden)
    -> std::pair<Shape, Vector<float>> {
    // The reads must keep the order used by `write`, and each has its own statement so that the
    // order is fixed.
    const int outputN = in->readInt();
    const int hiddenN = hasHidden ? in->readInt() : 0;
    const int inputN = in->readInt();
    const Shape shape = Shape::of(outputN, hiddenN, inputN, hasHidden);
    const int weightN = in->readInt();
    // The count from the stream must match the shape before any weights are read, so a wrong count
    // can not decide how much is loaded.
    checkWeightCount(shape.weightN(), weightN);
    Vector<float> w;
    readElements(in, w.array(), weightN);
    return {shape, std::move(w)};
}

template <class Family>
void Network<Family>::logDisabled() {
    Log::getErr()->write("Disabled by !_TESSARON_FULL\n");
}

template <class Family>
Random* Network<Family>::getRandom() {
    // Created on first use and then kept, so later calls continue the same random sequence.
    if (!random_) random_ = new Random;
    return random_.get();
}

template <class Family>
FloatNetwork<Family>::FloatNetwork(const Shape& shape) {
    // The extra column holds the one weight per unit that belongs to no input. For 3 inputs, 4
    // hidden and 2 output units, the matrices are 4 x 4 and 2 x 5.
    if (shape.hiddenN > 0) layers_.hidden = Matrix<float>(shape.hiddenN, shape.inputN + 1);
    const int last = shape.hiddenN > 0 ? shape.hiddenN : shape.inputN;
    layers_.output = Matrix<float>(shape.unitN, last + 1);
}

template <class Family>
auto FloatNetwork<Family>::getShape() const -> Shape {
    // Undoes the constructor: the first layer that exists has one column more than there are
    // inputs. No sizes are stored apart from the matrices, so the two can not disagree.
    const Matrix<float>& first = layers_.hidden.rows() > 0 ? layers_.hidden : layers_.output;
    return {layers_.output.rows(), layers_.hidden.rows(), first.cols() - 1};
}

template <class Family>
void FloatNetwork<Family>::randomize() {
    for (Matrix<float>* layer : {&layers_.output, &layers_.hidden}) {
        // Wider layers get smaller weights: 5 columns give a deviation of 0.2. An empty hidden
        // matrix has no elements to fill, so its deviation is not used.
        const double deviation = 1.0 / layer->cols();
        for (float& x : layer->block()) {
            x = static_cast<float>(this->getRandom()->gauss(0.0, deviation));
        }
    }
}

template <class Family>
void FloatNetwork<Family>::eval(Matrix<float>& out, const Matrix<float>& in) {
    Matrix<float> hidden;
    this->forward(out, hidden, layers_, in);
}

template <class Family>
void FloatNetwork<Family>::getWeights(Vector<float>& w) const {
    const Array<float>& hidden = layers_.hidden.block();
    const Array<float>& output = layers_.output.block();
    w.resize(hidden.size() + output.size());
    // The inner copy runs first and returns the position after the hidden weights, where the
    // output weights follow. This has to be the order that `copyWeights` expects.
    std::copy(output.begin(), output.end(), std::copy(hidden.begin(), hidden.end(), w.begin()));
}

template <class Family>
void FloatNetwork<Family>::setWeights(const Vector<float>& w) {
    // `layersOf` takes the shape from the current matrices and throws on a wrong length before the
    // assignment, so the old weights then remain. The shape itself can not be changed this way.
    layers_ = this->layersOf(w);
}

template <class Family>
template <class Targets>
void FloatNetwork<Family>::errorDelta_(const Targets& targets, const Matrix<float>& in) const {
    Matrix<float> hidden;
    Matrix<float> out;
    this->forward(out, hidden, layers_, in);
    deltaOf(targets, out, this);
    this->logDisabled();
    if (layers_.hidden.rows() > 0) {
        QEL_THROW(IllegalArgumentException, "Mismatch between source matrices");
    }
}

template <class Family>
String FloatNetwork<Family>::toString() const {
    const String output = layers_.output.toString();
    return layers_.hidden.rows() > 0 ? output + "\n" + layers_.hidden.toString() : output;
}

// Explicit instances, since the headers call these templates.
template double Network<Classifier>::error_(const Vector<float>&, const Vector<short>&,
                                            const Matrix<float>&) const;
template double Network<Classifier>::errorGrad_(Vector<float>&, const Vector<float>&,
                                                const Vector<short>&, const Matrix<float>&,
                                                bool) const;
template void FloatNetwork<Classifier>::errorDelta_(const Vector<short>&,
                                                    const Matrix<float>&) const;
template double Network<Classifier>::error_(const Vector<float>&, const Matrix<float>&,
                                            const Matrix<float>&) const;
template double Network<Classifier>::errorGrad_(Vector<float>&, const Vector<float>&,
                                                const Matrix<float>&, const Matrix<float>&,
                                                bool) const;
template void FloatNetwork<Classifier>::errorDelta_(const Matrix<float>&,
                                                    const Matrix<float>&) const;
template double Network<Regressor>::error_(const Vector<float>&, const Vector<short>&,
                                           const Matrix<float>&) const;
template double Network<Regressor>::errorGrad_(Vector<float>&, const Vector<float>&,
                                               const Vector<short>&, const Matrix<float>&,
                                               bool) const;
template void FloatNetwork<Regressor>::errorDelta_(const Vector<short>&,
                                                   const Matrix<float>&) const;
template double Network<Regressor>::error_(const Vector<float>&, const Matrix<float>&,
                                           const Matrix<float>&) const;
template double Network<Regressor>::errorGrad_(Vector<float>&, const Vector<float>&,
                                               const Matrix<float>&, const Matrix<float>&,
                                               bool) const;
template void FloatNetwork<Regressor>::errorDelta_(const Matrix<float>&,
                                                   const Matrix<float>&) const;

// Instantiating a class does not instantiate its member templates, which is why they are listed
// one by one above. A further target type would need its own lines there.
template class Network<Classifier>;
template class Network<Regressor>;
template class FloatNetwork<Classifier>;
template class FloatNetwork<Regressor>;

}  // namespace QEL
