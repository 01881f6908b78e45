#pragma once

#include "base/Random.h"
#include "connect/Classifier.h"
#include "connect/Regressor.h"

namespace QEL {

/// The weights of a network in floats: a row for each unit, its bias in the last column. The hidden
/// layer is empty in generalized linear models, which have none.
struct NetworkLayers {
    Matrix<float> hidden;
    Matrix<float> output;
};

/// What networks of a family, `Classifier` or `Regressor`, have in common however they keep their
/// weights. Names no record of its own.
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

    /// Take the layers of these sizes out of a vector of all weights.
    static void copyWeights(Matrix<float>& a, int rows, int cols, const Vector<float>& w);
    static void copyWeights(Matrix<float>& a, int rowsA, int colsA, Matrix<float>& b, int rowsB,
                            int colsB, const Vector<float>& w);

protected:
    static constexpr int kReferenceN = std::is_same_v<Family, Classifier> ? 1 : 0;

    struct Shape {
        int unitN;    ///< With weights: one less than a classifier has classes.
        int hiddenN;  ///< 0 without a hidden layer.
        int inputN;

        /// Refuses what is no network.
        static Shape of(int outputN, int hiddenN, int inputN, bool hasHidden);
        long long weightN() const;
    };

    virtual Shape getShape() const = 0;

    /// The layers of this network.
    NetworkLayers layersOf(const Vector<float>& w) const;

    /// The outputs of all patterns, and what the hidden units make of them.
    static void forward(Matrix<float>& out, Matrix<float>& hidden, const NetworkLayers& layers,
                        const Matrix<float>& in);

    /// Reads sizes and weights; makes nothing for which there is no data.
    static std::pair<Shape, Vector<float>> readBody(ObjectInputStream* in, bool hasHidden);

    /// Says that this edition leaves something out.
    static void logDisabled();

    /// The learner's own generator. Networks that are only evaluated never need it.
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

    /// All weights are 0.
    explicit FloatNetwork(const Shape& shape);
    Shape getShape() const override;

    NetworkLayers layers_;

private:
    template <class Targets>
    void errorDelta_(const Targets& targets, const Matrix<float>& in) const;
};

}  // namespace QEL
