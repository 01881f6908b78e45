#pragma once

#include "base/Matrix.h"
#include "base/RefObject.h"

namespace QEL {

/// A small neural network that can be trained. Its inputs have one pattern in each row; the targets
/// are an index for each pattern or a row of numbers.
class Learner : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/Learner", RefObject)

public:
    /// Replaces all weights by random ones.
    virtual void randomize() = 0;
    virtual int getOutputN() const = 0;
    virtual int getInputN() const = 0;
    /// Computes a row of outputs for each row of inputs.
    virtual void eval(Matrix<float>& out, const Matrix<float>& in) = 0;
    virtual double evalError(const Vector<short>& targetX, const Matrix<float>& in) = 0;
    virtual double evalError(const Matrix<float>& targets, const Matrix<float>& in) = 0;

    // All weights in one vector, which is what optimizers work with.
    virtual void getWeights(Vector<float>& w) const = 0;
    virtual void setWeights(const Vector<float>& w) = 0;

    // Returns the error with the weights `w`, and computes the direction in which it falls.
    virtual double error(const Vector<float>& w, const Vector<short>& targetX,
                         const Matrix<float>& in) = 0;
    virtual double error(const Vector<float>& w, const Matrix<float>& targets,
                         const Matrix<float>& in) = 0;
    /// Computes only that direction. Returns 0 unless `withError` asks for the error.
    virtual double errorGrad(Vector<float>& grad, const Vector<float>& w,
                             const Vector<short>& targetX, const Matrix<float>& in,
                             bool withError) = 0;
    virtual double errorGrad(Vector<float>& grad, const Vector<float>& w,
                             const Matrix<float>& targets, const Matrix<float>& in,
                             bool withError) = 0;
    /// Computes how each input would have to change for a lower error.
    virtual void errorDelta(Matrix<float>& delta, const Vector<short>& targetX,
                            const Matrix<float>& in) = 0;
    virtual void errorDelta(Matrix<float>& delta, const Matrix<float>& targets,
                            const Matrix<float>& in) = 0;

    virtual void write(ObjectOutputStream* out) const = 0;
};

}  // namespace QEL
