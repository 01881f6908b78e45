#pragma once

#include "connect/Optimizer.h"

namespace QEL {

/// Scaled conjugate gradients: finds the length of its steps by itself. Its directions hold for one
/// set of patterns, so it takes all of them in each step.
class OptimizerSCG : public Optimizer {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/OptimizerSCG", Optimizer)

public:
    explicit OptimizerSCG(const String& name) : Optimizer(name) { batchN = 0; }

    void reset() override;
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

    /// How much of the last direction goes into the next one.
    static double conjugateBeta(const Vector<float>& g, const Vector<float>& gPrev);
    /// The scalar product (a - b) * c.
    static double conjugateDelta(const Vector<float>& a, const Vector<float>& b,
                                 const Vector<float>& c);

private:
    /// A step along the direction.
    struct Step {
        double length = 0.0;  ///< The length, as a multiple of the direction.
        double expected = 0.0;
        double delta = 0.0;
    };

    template <class Targets>
    void trainBatch_(Vector<float>& w, const Targets& targets, const Matrix<float>& inputs);
    template <class Targets>
    void adaptBatch_(Vector<float>& w, Learner* base, const Targets& targets,
                     const Matrix<float>& inputs);

    /// Chooses the next direction. Returns how far to go along it for the second gradient.
    double turn();
    Step findStep(double sigma);
    /// Whether to take the step. Also sets the parameters of the next one.
    bool judge(const Step& step, double errorBefore, double errorAfter);

    double lambda_ = 0.0;         // Grows where the error doesn't look like a parabola.
    double squaredLength_ = 0.0;  // The squared length of the direction.
    Vector<float> grad_;
    Vector<float> gradSigma_;  // The gradient a little further along the direction.
    Vector<float> prevGrad_;
    Vector<float> dir_;
    Vector<float> prevDir_;
};

}  // namespace QEL
