#pragma once

#include "connect/Learner.h"

namespace QEL {

/// A network whose outputs are numbers of any size.
class Regressor : public Learner {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/Regressor", Learner)

public:
    double evalError(const Vector<short>& targetX, const Matrix<float>& in) override;
    double evalError(const Matrix<float>& targets, const Matrix<float>& in) override;

    /// The sum of the squared differences between outputs and targets.
    static double regError(const Vector<short>& targetX, const Matrix<float>& out);
    static double regError(const Matrix<float>& targets, const Matrix<float>& out);

    // The weights that fit best, without and with a bias. In this edition they stay empty.
    static void lsr(Matrix<float>& w, const Matrix<float>& targets, const Matrix<float>& in);
    static void lsr1(Matrix<float>& w, const Matrix<float>& targets, const Matrix<float>& in);
};

}  // namespace QEL
