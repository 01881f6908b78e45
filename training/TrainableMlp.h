#pragma once

#include "connect/ClassifierMlp.h"

namespace training {

/// A `ClassifierMlp` that can be trained, with classes as targets. It is stored as a
/// `ClassifierMlp`.
class TrainableMlp : public QEL::ClassifierMlp {
public:
    using ClassifierMlp::ClassifierMlp;

    void eval(QEL::Matrix<float>& out, const QEL::Matrix<float>& in) override;
    using ClassifierMlp::errorGrad;
    double errorGrad(QEL::Vector<float>& grad, const QEL::Vector<float>& w,
                     const QEL::Vector<short>& targetX, const QEL::Matrix<float>& in,
                     bool withError) override;
};

}  // namespace training
