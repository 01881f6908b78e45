#include "training/TrainableMlp.h"

namespace training {

namespace {

using QEL::Matrix;
using QEL::Vector;

/// Returns the first `cols` columns as rows.
Matrix<float> turned(const Matrix<float>& m, int cols) {
    Matrix<float> result(cols, m.rows());
    for (int r = 0; r < m.rows(); ++r) {
        for (int c = 0; c < cols; ++c) result[c][r] = m[r][c];
    }
    return result;
}

/// Returns the columns as rows, and behind them a row of ones for the biases.
Matrix<float> turnedWithOnes(const Matrix<float>& m) {
    Matrix<float> result = turned(m, m.cols());
    result.adjust(m.cols() + 1, m.rows(), 1.0f);
    return result;
}

}  // namespace

void TrainableMlp::eval(Matrix<float>& out, const Matrix<float>& in) {
    Vector<float> w;
    getWeights(w);
    Matrix<float> hidden;
    forward(out, hidden, layersOf(w), in);
}

double TrainableMlp::errorGrad(Vector<float>& grad, const Vector<float>& w,
                               const Vector<short>& targetX, const Matrix<float>& in,
                               bool withError) {
    const QEL::NetworkLayers layers = layersOf(w);
    Matrix<float> hidden;
    Matrix<float> out;
    forward(out, hidden, layers, in);

    Matrix<float> delta;
    delta.softmaxDelta(out, targetX);
    Matrix<float> hiddenDelta;
    hiddenDelta.mulMT(delta, turned(layers.output, hidden.cols()), false);
    for (int i = 0; i < hidden.block().size(); ++i) {
        const float h = hidden.block()[i];
        hiddenDelta.block()[i] *= 1.0f - h * h;
    }

    Matrix<float> hiddenGrad;
    hiddenGrad.mulMT(turned(hiddenDelta, hiddenDelta.cols()), turnedWithOnes(in), false);
    Matrix<float> outputGrad;
    outputGrad.mulMT(turned(delta, delta.cols()), turnedWithOnes(hidden), false);
    grad.resize(w.size());
    const auto& first = hiddenGrad.block();
    const auto& last = outputGrad.block();
    std::copy(last.begin(), last.end(), std::copy(first.begin(), first.end(), grad.begin()));
    return withError ? clfError(targetX, out) : 0.0;
}

}  // namespace training
