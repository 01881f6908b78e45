#pragma once

#include "base/Random.h"
#include "connect/Classifier.h"
#include "connect/Regressor.h"

namespace QEL {

/// The weights of a network in floats. Each unit has a row, with its bias in the last column. The
/// hidden layer is empty in generalized linear models.
struct NetworkLayers {
    Matrix<float> hidden;
    Matrix<float> output;
};

/// The common part of all networks of a family, `Classifier` or `Regressor`, however they keep
/// their weights. Has no class record of its own.
template <class Family>
class Network : public Family {
public:
    int getOutputN() const override { return getShape().unitN + kReferenceN; }
    int getInputN() const override { return getShape().inputN; }

    double error(const Vector<float>& w, const Vector<short>& targetX,
                 const Matrix<float>& in) override {
        return error_(w, targetX, in);
    }
    double error(const Vector<float>& w, const Matrix<float>& targets,
                 const Matrix<float>& in) override {
        return error_(w, targets, in);
    }
    // This edition has no gradients: without a hidden layer `grad` becomes the weights, with one
    // this throws.
    double errorGrad(Vector<float>& grad, const Vector<float>& w, const Vector<short>& targetX,
                     const Matrix<float>& in, bool withError) override {
        return errorGrad_(grad, w, targetX, in, withError);
    }
    double errorGrad(Vector<float>& grad, const Vector<float>& w, const Matrix<float>& targets,
                     const Matrix<float>& in, bool withError) override {
        return errorGrad_(grad, w, targets, in, withError);
    }

    void write(ObjectOutputStream* out) const override;

    /// These take a layer of this size out of a vector with all weights.
    static void copyWeights(Matrix<float>& a, int rows, int cols, const Vector<float>& w);
    static void copyWeights(Matrix<float>& a, int rowsA, int colsA, Matrix<float>& b, int rowsB,
                            int colsB, const Vector<float>& w);

protected:
    static constexpr int kReferenceN = std::is_same_v<Family, Classifier> ? 1 : 0;

    struct Shape {
        /// How many outputs have weights: in a classifier, one less than there are classes.
        int unitN;
        int hiddenN;  ///< 0 without a hidden layer.
        int inputN;

        /// Throws for sizes that no network can have.
        static Shape of(int outputN, int hiddenN, int inputN, bool hasHidden);
        long long weightN() const;
    };

    virtual Shape getShape() const = 0;

    /// Splits a vector with all weights into the layers of this network.
    NetworkLayers layersOf(const Vector<float>& w) const;

    /// Computes the outputs of all patterns, and the values of the hidden units.
    static void forward(Matrix<float>& out, Matrix<float>& hidden, const NetworkLayers& layers,
                        const Matrix<float>& in);

    /// Reads sizes and weights. Allocates no more than there is data for.
    static std::pair<Shape, Vector<float>> readBody(ObjectInputStream* in, bool hasHidden);

    /// Logs that this edition can't do something.
    static void logDisabled();

    /// The learner's random generator, which is made when it is first needed.
    Random* getRandom();

private:
    template <class Targets>
    double error_(const Vector<float>& w, const Targets& targets, const Matrix<float>& in) const;
    template <class Targets>
    double errorGrad_(Vector<float>& grad, const Vector<float>& w, const Targets& targets,
                      const Matrix<float>& in, bool withError) const;

    Ref<Random> random_;
};

/// A network that computes in floats.
template <class Family>
class FloatNetwork : public Network<Family> {
public:
    void randomize() override;
    void eval(Matrix<float>& out, const Matrix<float>& in) override;
    void getWeights(Vector<float>& w) const override;
    void setWeights(const Vector<float>& w) override;
    // This edition leaves `delta` as it is, and throws when there is a hidden layer.
    void errorDelta(Matrix<float>& /*delta*/, const Vector<short>& targetX,
                    const Matrix<float>& in) override {
        errorDelta_(targetX, in);
    }
    void errorDelta(Matrix<float>& /*delta*/, const Matrix<float>& targets,
                    const Matrix<float>& in) override {
        errorDelta_(targets, in);
    }
    String toString() const override;

protected:
    using typename Network<Family>::Shape;

    /// Makes a network whose weights are all 0.
    explicit FloatNetwork(const Shape& shape);
    Shape getShape() const override;

    NetworkLayers layers_;

private:
    template <class Targets>
    void errorDelta_(const Targets& targets, const Matrix<float>& in) const;
};

}  // namespace QEL
