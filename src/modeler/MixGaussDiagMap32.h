#pragma once

#include "base/Matrix.h"
#include "modeler/MixGaussDiagFloat.h"

namespace QEL {

/// Mixtures whose means and inverse variances are floats. A stored map may be in probability form
/// (weights as probabilities, 1 / variance); the first scoring converts it.
class MixGaussDiagMap32 : public MixGaussDiagFloat<MixGaussDiagMap32, float> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussDiagMap32", MixGaussMap)

public:
    using MixGaussDiagFloat::MixGaussDiagFloat;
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

    void gaussScore(FeatureFrame* frame, unsigned int first, unsigned int count,
                    Array<ModelScore>& costs) override;
    void gaussScoreBackoff(FeatureFrame* frame, unsigned int first, unsigned int count,
                           Array<ModelScore>& costs, ModelScore beam) override;
    Ref<ModelerFeature> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    friend class MixGaussDiagFloat<MixGaussDiagMap32, float>;

    struct Gauss {
        float mean(int d) const { return means[d]; }
        float ivar(int d) const { return ivars[d]; }

        float weight;
        const float* means;
        const float* ivars;
    };
    Gauss gaussOf(int g) const { return {weights[g], means.row(g), invCovs.row(g)}; }
    static constexpr unsigned int kMaxUnselected = 0;

    static void setRow(Matrix<float>& m, int g, const Vector<float>& v);

    bool parametersConverted = true;
    Matrix<float> means;
    Matrix<float> invCovs;
    Vector<float> weights;
};

}  // namespace QEL
