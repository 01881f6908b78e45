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

    /// Begins a new run. `weights` must have the right length before.
    virtual void reset() = 0;
    /// Called when the validation error no longer falls.
    virtual void anneal() {}
    // One step over a batch; `w` holds the weights before and after.
    virtual void trainBatch(Vector<float>& w, const Vector<short>& targets,
                            const Matrix<float>& inputs) = 0;
    virtual void trainBatch(Vector<float>& w, const Matrix<float>& targets,
                            const Matrix<float>& inputs) = 0;
    // `trainBatch` for a learner whose outputs are the inputs of `base`. The weights of `base` stay
    // as they are.
    virtual void adaptBatch(Vector<float>& w, Learner* base, const Vector<short>& targets,
                            const Matrix<float>& inputs) = 0;
    virtual void adaptBatch(Vector<float>& w, Learner* base, const Matrix<float>& targets,
                            const Matrix<float>& inputs) = 0;

    // These train the learner and return the lowest validation error for a pattern. The learner
    // then has the weights that gave it.
    double optimize(const Vector<short>& trainTargets, const Matrix<float>& trainInputs,
                    const Vector<short>& valTargets, const Matrix<float>& valInputs) {
        return optimize_(trainTargets, trainInputs, valTargets, valInputs);
    }
    double optimize(const Matrix<float>& trainTargets, const Matrix<float>& trainInputs,
                    const Matrix<float>& valTargets, const Matrix<float>& valInputs) {
        return optimize_(trainTargets, trainInputs, valTargets, valInputs);
    }
    /// Uses the last patterns of the sampler for validation.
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
    int epochN = 30;         ///< How often to go through all patterns.
    int batchN = 256;        ///< How many patterns a step takes; all of them if below 1.
    int annealN = 1;         ///< After how many epochs without progress to call `anneal`.
    int stopN = 6;           ///< After how many calls of `anneal` the run ends.
    double valP = 0.1;       ///< The share of a sampler's patterns that is used for validation.
    int verbosityLevel = 1;  ///< 0 for silence, 2 for a line after each epoch.

protected:
    /// The settings as text, which all kinds of optimizers begin their own text with.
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
