#pragma once

#include "connect/Learner.h"

namespace QEL {

class Sampler;

/// Trains a learner in small steps, and keeps the weights that do best on patterns that it was not
/// trained with.
///
///     optimizer->learner = classifier;
///     classifier->getWeights(optimizer->weights);
///     optimizer->reset();
///     optimizer->optimize(sampler);
class Optimizer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/Optimizer", RefObject)

public:
    explicit Optimizer(const String& name) : name(name) {}

    /// Begins a new run. `weights` must have its length by then.
    virtual void reset() = 0;
    /// Called when the validation error falls no more.
    virtual void anneal() {}
    // One step over a batch; `w` holds the weights before and after.
    virtual void trainBatch(Vector<float>& w, const Vector<short>& targets,
                            const Matrix<float>& inputs) = 0;
    virtual void trainBatch(Vector<float>& w, const Matrix<float>& targets,
                            const Matrix<float>& inputs) = 0;
    // The same for a learner whose outputs are the inputs of `base`, which stays as it is.
    virtual void adaptBatch(Vector<float>& w, Learner* base, const Vector<short>& targets,
                            const Matrix<float>& inputs) = 0;
    virtual void adaptBatch(Vector<float>& w, Learner* base, const Matrix<float>& targets,
                            const Matrix<float>& inputs) = 0;

    // These return the lowest validation error of a pattern. The learner has the weights that
    // reached it.
    double optimize(const Vector<short>& trainTargets, const Matrix<float>& trainInputs,
                    const Vector<short>& valTargets, const Matrix<float>& valInputs) {
        return optimize_(trainTargets, trainInputs, valTargets, valInputs);
    }
    double optimize(const Matrix<float>& trainTargets, const Matrix<float>& trainInputs,
                    const Matrix<float>& valTargets, const Matrix<float>& valInputs) {
        return optimize_(trainTargets, trainInputs, valTargets, valInputs);
    }
    /// The sampler's last patterns validate.
    double optimize(Sampler* sampler);
    double adapt(Learner* base, const Vector<short>& trainTargets, const Matrix<float>& trainInputs,
                 const Vector<short>& valTargets, const Matrix<float>& valInputs) {
        return adapt_(base, trainTargets, trainInputs, valTargets, valInputs);
    }
    double adapt(Learner* base, const Matrix<float>& trainTargets, const Matrix<float>& trainInputs,
                 const Matrix<float>& valTargets, const Matrix<float>& valInputs) {
        return adapt_(base, trainTargets, trainInputs, valTargets, valInputs);
    }

    String name;
    Ref<Learner> learner;
    Vector<float> weights;
    int epochN = 30;         ///< Passes over the patterns.
    int batchN = 256;        ///< Patterns in a step; all of them if below 1.
    int annealN = 1;         ///< Epochs without progress before `anneal`.
    int stopN = 6;           ///< Calls of `anneal` that end the run.
    double valP = 0.1;       ///< The share of a sampler's patterns that validate.
    int verbosityLevel = 1;  ///< 0 for silence, 2 for a line after each epoch.

protected:
    /// What both kinds begin their text with.
    String settingsToString() const;

private:
    class Progress;

    template <class Targets, class Step>
    void runEpoch(const Targets& targets, const Matrix<float>& inputs, Step step) const;
    template <class Targets>
    double optimize_(const Targets& trainTargets, const Matrix<float>& trainInputs,
                     const Targets& valTargets, const Matrix<float>& valInputs);
    template <class Targets>
    double adapt_(Learner* base, const Targets& trainTargets, const Matrix<float>& trainInputs,
                  const Targets& valTargets, const Matrix<float>& valInputs);
    void log(const char* text, const String& values) const;
};

}  // namespace QEL
