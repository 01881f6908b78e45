#pragma once

#include "connect/Learner.h"

namespace QEL {

/// A network whose outputs are the probabilities of classes. The last class is the reference: it
/// has no weights.
class Classifier : public Learner {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/Classifier", Learner)

public:
    double evalError(const Vector<short>& targetX, const Matrix<float>& in) override;
    double evalError(const Matrix<float>& targets, const Matrix<float>& in) override;
    /// Computes the costs of all classes, -ln of their probabilities, for a single row of inputs.
    /// Uses integers only, so the results are the same on every processor.
    virtual void logeval(Matrix<Fixed16>& out, const Matrix<Fixed16>& in) = 0;

    /// The share of patterns that are put into another class than their target.
    double classError(const Vector<short>& targetX, const Matrix<float>& in);
    double classError(const Matrix<float>& targets, const Matrix<float>& in);

    /// The summed cross-entropy in nats.
    static double clfError(const Vector<short>& targetX, const Matrix<float>& out);
    static double clfError(const Matrix<float>& targets, const Matrix<float>& out);
};

}  // namespace QEL
