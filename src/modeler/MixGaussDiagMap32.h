#pragma once

#include "base/Matrix.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

/// Mixtures whose means and inverse variances are floats. A stored map may be in probability form
/// (weights as probabilities, 1 / variance); the first scoring converts it.
class MixGaussDiagMap32 : public MixGaussMap {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussDiagMap32", MixGaussMap)

public:
    using MixGaussMap::MixGaussMap;
    static Ref<MixGaussDiagMap32> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixGaussDiagMap32>(); }

    void convertParameters(bool isForScoring);
    void toScoringForm() override { convertParameters(true); }

    int getGaussN() const override { return means.rows(); }
    float getMeanScalar(int g, int d) const override { return means[g][d]; }
    void getMean(int g, Vector<float>& out) const override { out = means.getRow(g); }
    void setMean(int g, const Vector<float>& v) override { setRow(means, g, v); }
    void getInvCov(int g, Vector<float>& out) const override { out = invCovs.getRow(g); }
    void setInvCov(int g, Vector<float>& v) override { setRow(invCovs, g, v); }
    float getInvCovScalar(int g, int d) const override { return invCovs[g][d]; }
    float getWeight(int g) const override { return weights[g]; }
    void setWeight(int g, float w) override { weights[g] = w; }

    using ModelerFeature::modelAccu;
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    void computeGammas(FeatureFrame* frame, int frameIndex, int model,
                       Vector<double>& gammas) override;
    void gaussScore(FeatureFrame* frame, unsigned int first, unsigned int count,
                    Array<ModelScore>& costs) override;
    void gaussScoreBackoff(FeatureFrame* frame, unsigned int first, unsigned int count,
                           Array<ModelScore>& costs, ModelScore beam) override;
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override;
    Ref<ModelerFeature> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    static void setRow(Matrix<float>& m, int g, const Vector<float>& v);
    double fullCost(const float* x, int g) const;
    void partialCost(const float* x, int g, double& best) const;
    /// The cost in 16.16.
    int fixedCost(const float* x, int g) const;
    ModelScore bestGauss(const float* x, const MixGauss& mixture,
                         const GaussActivation* activation) const;

    bool parametersConverted = true;
    Matrix<float> means;
    Matrix<float> invCovs;
    Vector<float> weights;
};

}  // namespace QEL
