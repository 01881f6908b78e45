#pragma once

#include "connect/Optimizer.h"

namespace QEL {

/// Follows the gradient, with momentum.
class OptimizerGD : public Optimizer {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/OptimizerGD", Optimizer)

public:
    using Optimizer::Optimizer;

    void reset() override;
    void anneal() override { eta *= 0.5; }
    void trainBatch(Vector<float>& w, const Vector<short>& targets,
                    const Matrix<float>& inputs) override {
        trainBatch_(w, targets, inputs);
    }
    void trainBatch(Vector<float>& w, const Matrix<float>& targets,
                    const Matrix<float>& inputs) override {
        trainBatch_(w, targets, inputs);
    }
    void adaptBatch(Vector<float>& w, Learner* base, const Vector<short>& targets,
                    const Matrix<float>& inputs) override {
        adaptBatch_(w, base, targets, inputs);
    }
    void adaptBatch(Vector<float>& w, Learner* base, const Matrix<float>& targets,
                    const Matrix<float>& inputs) override {
        adaptBatch_(w, base, targets, inputs);
    }
    String toString() const override;

    double eta0 = 0.0016;  ///< The learning rate at the start.
    double alpha0 = 0.9;   ///< How much of the last step goes into the next.
    double eta = 0.0;
    double alpha = 0.0;

private:
    template <class Targets>
    void trainBatch_(Vector<float>& w, const Targets& targets, const Matrix<float>& inputs);
    template <class Targets>
    void adaptBatch_(Vector<float>& w, Learner* base, const Targets& targets,
                     const Matrix<float>& inputs);

    Vector<float> grad_;
    Vector<float> prevStep_;
};

}  // namespace QEL
