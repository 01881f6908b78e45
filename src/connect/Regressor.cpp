#include "connect/Regressor.h"

#include "base/Log.h"

namespace QEL {

namespace {

void checkSizes(bool fit) {
    if (!fit) QEL_THROW(IllegalArgumentException, "target/output matrix mismatch");
}

}  // namespace

double Regressor::evalError(const Vector<short>& targetX, const Matrix<float>& in) {
    Matrix<float> out;
    eval(out, in);
    return regError(targetX, out);
}

double Regressor::evalError(const Matrix<float>& targets, const Matrix<float>& in) {
    Matrix<float> out;
    eval(out, in);
    return regError(targets, out);
}

double Regressor::regError(const Vector<short>& targetX, const Matrix<float>& out) {
    checkSizes(targetX.size() == out.rows());
    double error = 0.0;
    for (int r = 0; r < out.rows(); ++r) {
        for (int c = 0; c < out.cols(); ++c) {
            const float y = out.at(r, c);
            const double missing = 1.0 - static_cast<double>(y);
            error += c == targetX[r] ? missing * missing : static_cast<double>(y * y);
        }
    }
    return error;
}

double Regressor::regError(const Matrix<float>& targets, const Matrix<float>& out) {
    checkSizes(targets.rows() == out.rows() && targets.cols() == out.cols());
    double error = 0.0;
    for (int i = 0; i < out.block().size(); ++i) {
        const float difference = targets.block()[i] - out.block()[i];
        error += static_cast<double>(difference * difference);
    }
    return error;
}

void Regressor::lsr(Matrix<float>& w, const Matrix<float>& targets, const Matrix<float>& in) {
    if (targets.rows() != in.rows()) {
        QEL_THROW(IllegalArgumentException, "target/input matrix mismatch");
    }
    Log::getErr()->write("Disabled by !_TESSARON_FULL\n");
    Log::getErr()->write("Disabled by !_TESSARON_FULL\n");
    Matrix<float> correlation;
    w.mulMT(correlation.inv(), Matrix<float>(), false);
}

void Regressor::lsr1(Matrix<float>& w, const Matrix<float>& targets, const Matrix<float>& in) {
    // The column for the bias changes nothing while there is no solution.
    lsr(w, targets, in);
}

}  // namespace QEL
