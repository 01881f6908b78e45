#pragma once

#include "connect/Classifier.h"
#include "connect/HnnPredictor.h"

namespace QEL {

class Optimizer;
class Sampler;

/// A predictor that asks a neural network.
class HnnClassifier : public HnnPredictor {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/HnnClassifier", HnnPredictor)

public:
    /// Takes all classes for equally frequent.
    HnnClassifier(const String& name, Classifier* classifier);
    /// Makes a predictor and enters it into the map, where it replaces one of the same name.
    static Ref<HnnClassifier> newInstance(const String& name, Classifier* classifier,
                                          HnnPredictorMap* map);
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<HnnClassifier>(); }

    String getName() const override { return name_; }
    int getClassN() const override { return priorA_.size(); }
    int getUsableClassN() const override;
    double getPrior(int c) const override { return static_cast<double>(priorA_[c]); }
    ModelScore getPosterior(const Matrix<Fixed16>& block, int t, int c) override;
    ModelScore getPosterior(FeatureFrame* frame, int t, int c) override;
    void computePosteriors(const Matrix<Fixed16>& block, int t) override;
    void computePosteriors(FeatureFrame* frame, int t) override;
    void write(ObjectOutputStream* out) const override;
    String toString() const override;

    /// Takes the priors from the patterns, then lets the optimizer train the network, from random
    /// weights on if asked to. Returns the lowest validation error.
    double train(Sampler* sampler, Optimizer* optimizer, bool randomize);

private:
    /// The row that holds the costs of a frame, or -1.
    int findRow(int t, const void* values, int n) const;
    void evaluate(int t);

    String name_;
    // The frame number of the first row of the next two matrices; -1 when they hold nothing.
    int frameX_ = -1;
    Matrix<Fixed16> posteriorA_;
    Matrix<Fixed16> input_;
    Vector<float> priorA_;
    Ref<Classifier> classifier_;
};

}  // namespace QEL
