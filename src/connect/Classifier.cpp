#include "connect/Classifier.h"

#include <cmath>

namespace QEL {

namespace {

void checkProbability(float p, const char* fault) {
    if (!(p >= 0.0f && p <= 1.0f)) throwException(Exception(fault));
}

void checkActivation(float p) { checkProbability(p, "Illegal activation value"); }

/// The index of the greatest value. 0 when none is above 0; the lowest index among equals.
int strongest(const float* values, int n) {
    int best = 0;
    float highest = 0.0f;
    for (int c = 0; c < n; ++c) {
        if (values[c] > highest) {
            highest = values[c];
            best = c;
        }
    }
    return best;
}

/// -ln p. A probability of 0 counts as very low.
double surprise(float p) { return -std::log(std::max(static_cast<double>(p), 1e-20)); }

}  // namespace

double Classifier::evalError(const Vector<short>& targetX, const Matrix<float>& in) {
    Matrix<float> out;
    eval(out, in);
    return clfError(targetX, out);
}

double Classifier::evalError(const Matrix<float>& targets, const Matrix<float>& in) {
    Matrix<float> out;
    eval(out, in);
    return clfError(targets, out);
}

double Classifier::classError(const Vector<short>& targetX, const Matrix<float>& in) {
    if (targetX.size() != in.rows()) {
        QEL_THROW(IllegalArgumentException, "targetX/input vector/matrix mismatch");
    }
    Matrix<float> out;
    eval(out, in);
    int correct = 0;
    for (int r = 0; r < in.rows(); ++r) {
        if (targetX[r] < 0 || targetX[r] >= out.cols()) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal target index");
        }
        for (int c = 0; c < out.cols(); ++c) checkActivation(out.at(r, c));
        correct += strongest(out[r], out.cols()) == targetX[r];
    }
    return 1.0 - static_cast<double>(correct) / in.rows();
}

double Classifier::classError(const Matrix<float>& targets, const Matrix<float>& in) {
    if (targets.rows() != in.rows()) {
        QEL_THROW(IllegalArgumentException, "target/input matrix mismatch");
    }
    Matrix<float> out;
    eval(out, in);
    if (targets.cols() != out.cols()) {
        QEL_THROW(IllegalArgumentException, "target/output matrix mismatch");
    }
    int correct = 0;
    for (int r = 0; r < in.rows(); ++r) {
        for (int c = 0; c < out.cols(); ++c) {
            checkActivation(out.at(r, c));
            checkProbability(targets.at(r, c), "Illegal target value");
        }
        correct += strongest(out[r], out.cols()) == strongest(targets[r], out.cols());
    }
    return 1.0 - static_cast<double>(correct) / in.rows();
}

double Classifier::clfError(const Vector<short>& targetX, const Matrix<float>& out) {
    if (targetX.size() != out.rows()) {
        QEL_THROW(IllegalArgumentException, "targetX/output vector/matrix mismatch");
    }
    double error = 0.0;
    for (int r = 0; r < out.rows(); ++r) {
        if (targetX[r] < 0 || targetX[r] >= out.cols()) {
            QEL_THROW(IndexOutOfBoundsException, "Illegal target index");
        }
        const float p = out.at(r, targetX[r]);
        checkActivation(p);
        error += surprise(p);
    }
    return error;
}

double Classifier::clfError(const Matrix<float>& targets, const Matrix<float>& out) {
    if (targets.rows() != out.rows() || targets.cols() != out.cols()) {
        QEL_THROW(IllegalArgumentException, "target/output matrix mismatch");
    }
    double error = 0.0;
    for (int r = 0; r < out.rows(); ++r) {
        for (int c = 0; c < out.cols(); ++c) {
            const float target = targets.at(r, c);
            checkActivation(out.at(r, c));
            checkProbability(target, "Illegal target value");
            error += static_cast<double>(target) * surprise(out.at(r, c));
        }
    }
    return error;
}

}  // namespace QEL
