/*
 * Holds the float tables and hands the scoring template a light view of one Gaussian at a time.
 * Getters and setters work on the tables in whatever form they currently have, so the meaning of a
 * weight or inverse variance depends on whether a conversion has taken place.
 */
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
    /// Makes the mixtures from a trained map. Its transforms aren't taken over: the front end has
    /// to apply them.
    MixGaussDiagMap32(MixtureMap* map, bool allGaussians);
    static Ref<MixGaussDiagMap32> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<MixGaussDiagMap32>(); }

    void convertParameters(bool isForScoring);
    void toScoringForm() override { convertParameters(true); }

    int getGaussN() const override { return means_.rows(); }
    float getMeanScalar(int g, int d) const override { return means_[g][d]; }
    void getMean(int g, Vector<float>& out) const override { out = means_.getRow(g); }
    void setMean(int g, const Vector<float>& v) override { setRow(means_, g, v); }
    void getInvCov(int g, Vector<float>& out) const override { out = invCovs_.getRow(g); }
    // The values are stored unconverted. In scoring form they must be half the inverse variances.
    void setInvCov(int g, Vector<float>& v) override { setRow(invCovs_, g, v); }
    float getInvCovScalar(int g, int d) const override { return invCovs_[g][d]; }
    float getWeight(int g) const override { return weights_[g]; }
    // Expects a negative logarithm in scoring form, and a probability otherwise.
    void setWeight(int g, float w) override { weights_[g] = w; }

    using MixGaussMap::gaussScore;
    void gaussScore(FeatureFrame* frame, unsigned int first, unsigned int count,
                    Array<ModelScore>& costs) override;
    void gaussScoreBackoff(FeatureFrame* frame, unsigned int first, unsigned int count,
                           Array<ModelScore>& costs, ModelScore beam) override;
    Ref<ModelerFeature> copy() const override;
    void write(ObjectOutputStream* out) const override;

private:
    static constexpr int kVersion = 123457;

    // The template needs the private `gaussOf` and `kMaxUnselected`.
    friend class MixGaussDiagFloat<MixGaussDiagMap32, float>;

    // The weight is a copy, but the pointers lead into the map's matrices, so a view must not
    // outlive a change of their size.
    struct Gauss {
        float mean(int d) const { return means[d]; }
        float ivar(int d) const { return ivars[d]; }

        float weight;
        const float* means;
        const float* ivars;
    };
    Gauss gaussOf(int g) const { return {weights_[g], means_.row(g), invCovs_.row(g)}; }
    // With 0, scoring by the best Gaussian uses the selector, if there is one, for any call with
    // at least one model.
    static constexpr unsigned int kMaxUnselected = 0;
    static constexpr int kVersionWithoutSelector = 123456;

    static void setRow(Matrix<float>& m, int g, const Vector<float>& v);

    // Must change together with `invCovs_` and `weights_`, whose form it describes. The means are
    // the same in both forms.
    bool parametersConverted_ = true;
    Matrix<float> means_;
    Matrix<float> invCovs_;
    Vector<float> weights_;
};

}  // namespace QEL
