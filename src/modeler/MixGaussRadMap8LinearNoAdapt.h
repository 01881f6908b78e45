#pragma once

#include "modeler/GaussEuclidArray8Linear.h"
#include "modeler/MixGaussMap.h"

namespace QEL {

struct MGRM8L_WeightAndIvarFactor {
    unsigned char ivarFactor;  ///< Multiplies squared distances; 0 in its first Gaussian disables
                               ///< a mixture.
    unsigned char weight;      ///< A cost, to be shifted left.
};

/// The parts of a radial model after training.
struct MixGaussRadMap8Linear {
    GaussEuclidArray8Linear gaussians;
    Array<MGRM8L_WeightAndIvarFactor> weightAndIvar;
    ModelScore backoffScore = ModelScore(100);
    Vector<float> featureScale;
    int weightShift = 0;
    int scoreOffset = 0;
    Ref<GaussSelector> gaussSelector;
    Array<MixGauss> mixtures;
};

/// Mixtures of Gaussians that have one variance for all dimensions, scored as whole numbers. The
/// best Gaussian counts. For scoring only: nothing adapts or copies them.
class MixGaussRadMap8LinearNoAdapt : public ModelerFeature {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussRadMap8LinearNoAdapt", ModelerFeature)

public:
    explicit MixGaussRadMap8LinearNoAdapt(const MixGaussRadMap8Linear& model);
    explicit MixGaussRadMap8LinearNoAdapt(ObjectInputStream* in);
    static Ref<MixGaussRadMap8LinearNoAdapt> readAndConstruct(ObjectInputStream* in) {
        return new MixGaussRadMap8LinearNoAdapt(in);
    }
    static void registerClassForDeserialization() {
        registerReader<MixGaussRadMap8LinearNoAdapt>();
    }
    void write(ObjectOutputStream* out) const override;
    /// Makes a model of these mixtures only, without a selector.
    Ref<MixGaussRadMap8LinearNoAdapt> cloneSubset(const Array<int>& models) const;

    bool hasNames() const override { return names_.getSize() > 0; }
    void eraseNames() override { names_ = IndexSet<int, String>(); }
    int getModelN() const override { return mixtureBounds_.size() - 1; }
    int indexOf(const String& mixtureName) const override;
    const String& nameOf(int i) const override;

    using ModelerFeature::modelAccu;
    using ModelerFeature::modelScore;
    void modelScore(FeatureFrame* frame, int frameIndex, const int* models, ModelScore* costs,
                    unsigned int count) override;
    // The functions that `modelScore` chooses from. They take all Gaussians, or only those that the
    // selector chooses.
    void scoreTopOne(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                     unsigned int count) {
        score(frame, models, costs, count, nullptr);
    }
    void scoreGaussSelectTopOne(FeatureFrame* frame, int, const int* models, ModelScore* costs,
                                unsigned int count) {
        score(frame, models, costs, count, gaussSelector_.get());
    }
    /// Always throws, as does `copy`.
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override;
    Ref<ModelerFeature> copy() const override;

    /// Sets the selector, or removes it with null.
    void setGaussSelector(GaussSelector* selector);
    void setSpeedVsAccuracy(bool topAll, float beam) override;

private:
    static constexpr int kVersion = 1;

    MixGaussRadMap8LinearNoAdapt(const MixGaussRadMap8LinearNoAdapt& source,
                                 const Array<int>& models);
    void commonEndOfConstructors();
    void score(FeatureFrame* frame, const int* models, ModelScore* costs, unsigned int count,
               GaussSelector* selector) const;
    ModelScore scoreMixture(const unsigned char* frame, int model,
                            const GaussActivation* activation) const;

    GaussEuclidArray8Linear gaussians_;
    Array<MGRM8L_WeightAndIvarFactor> weightAndIvar_;
    ModelScore backoffScore_;
    int gaussPerModel_ = 0;
    /// Factors for the first features of a frame. Further features don't count.
    Vector<float> featureScale_;
    int weightShift_ = 0;
    int scoreOffset_ = 0;
    /// Mixture m has the Gaussians from mixtureBounds_[m] on, up to before mixtureBounds_[m + 1].
    Array<int> mixtureBounds_;
    Ref<GaussSelector> gaussSelector_;
    IndexSet<int, String> names_;
};

}  // namespace QEL
