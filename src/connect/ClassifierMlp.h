#pragma once

#include "connect/FixedLayer.h"
#include "connect/Network.h"

namespace QEL {

/// A classifier with a layer of hidden units. Keeps its weights in fixed point for `logeval`, which
/// uses memory of the classifier: one thread at a time.
class ClassifierMlp : public Network<Classifier> {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/ClassifierMlp", Classifier)

public:
    /// Makes a network with random weights.
    ClassifierMlp(int outputN, int hiddenN, int inputN);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ClassifierMlp>(); }

    void randomize() override;
    /// The weights as they are kept, as multiples of 1/65536.
    void getWeights(Vector<float>& w) const override;
    void setWeights(const Vector<float>& w) override;
    void logeval(Matrix<Fixed16>& out, const Matrix<Fixed16>& in) override;

    // These always throw, since the weights are only kept in fixed point.
    void eval(Matrix<float>& out, const Matrix<float>& in) override;
    void errorDelta(Matrix<float>& delta, const Vector<short>& targetX,
                    const Matrix<float>& in) override;
    void errorDelta(Matrix<float>& delta, const Matrix<float>& targets,
                    const Matrix<float>& in) override;
    String toString() const override;

protected:
    Shape getShape() const override;

private:
    explicit ClassifierMlp(const Shape& shape);

    FixedLayer outputWeights_;
    FixedLayer hiddenWeights_;
    Matrix<Fixed16> hidden_;
};

}  // namespace QEL
