#pragma once

#include <atomic>
#include <cmath>
#include <vector>

#include "base/IndexMap.h"
#include "modeler/GaussSelector.h"
#include "modeler/Modeler.h"

namespace QEL {

/// A mixture: consecutive Gaussians of the model's table.
struct MixGauss {
    String name;
    int firstGauss = 0;
    int gaussCount = 0;
    int stcIndex = INDEXNULL;  ///< A transform of the Gaussians it was made from.
};

class MixGaussIterator;
class MixtureMap;

/// The values of a frame as floats, on the stack for all usual sizes.
class FrameFloats {
public:
    explicit FrameFloats(const FeatureFrame& frame);
    const float* data() const { return large_.empty() ? small_ : large_.data(); }
    int size() const { return size_; }
    Vector<float> toVector() const;

private:
    int size_;
    float small_[128];
    std::vector<float> large_;
};

/// Mixtures of Gaussians with diagonal covariances. The cost of Gaussian g for a frame x is
/// getWeight(g) + sum over d of getInvCovScalar(g, d) * (x[d] - mean)^2, with 1 / (2 variance) as
/// inverse covariance; that of a mixture is the lowest, or with `topAll` the logarithmic sum.
class MixGaussMap : public IndexMapRef<ModelerFeature, int, String, MixGauss> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussMap", ModelerFeature)

public:
    explicit MixGaussMap(unsigned int dimN = 0) : dimN(static_cast<int>(dimN)) {}
    /// Empty: what the map holds is the business of the derived classes.
    MixGaussMap(MixtureMap*, bool topAll) : dimN(0), topAll(topAll) {}

    /// Replaces a mixture of the same name.
    int put(const String& mixtureName, const MixGauss& mixture);
    bool hasNames() const override { return true; }
    int getModelN() const override { return map_.getSize(); }
    int indexOf(const String& mixtureName) const override;
    const String& nameOf(int i) const override { return map_.getKey(i); }
    /// The mixture; throws when there is none with this index.
    const MixGauss& getMixture(int i) const { return map_.getValue(i); }
    int getDimN() const { return dimN; }
    Ref<MixGaussIterator> begin() const;
    Ref<MixGaussIterator> find(int i) const;
    Ref<MixGaussIterator> find(const String& mixtureName) const;

    /// Null detaches. Refuses a selector for another number of Gaussians.
    void attachGaussSelector(GaussSelector* selector);
    void detachGaussSelector() { gaussSelector = nullptr; }
    bool hasGaussSelector() const { return static_cast<bool>(gaussSelector); }
    Ref<GaussSelector> getGaussSelector() const { return gaussSelector; }
    void setSpeedVsAccuracy(bool newTopAll, float beam) override;

    virtual int getGaussN() const = 0;
    virtual float getMeanScalar(int g, int d) const = 0;
    virtual void getMean(int g, Vector<float>& out) const = 0;
    virtual void setMean(int g, const Vector<float>& v) = 0;
    virtual void getInvCov(int g, Vector<float>& out) const = 0;
    virtual void setInvCov(int g, Vector<float>& v) = 0;
    virtual float getInvCovScalar(int g, int d) const = 0;
    virtual float getWeight(int g) const = 0;
    virtual void setWeight(int, float) {}
    /// The posterior of each Gaussian of a mixture.
    virtual void computeGammas(FeatureFrame* frame, int frameIndex, int model,
                               Vector<double>& gammas) = 0;
    /// The cost of each of `count` consecutive Gaussians.
    virtual void gaussScore(FeatureFrame* frame, unsigned int first, unsigned int count,
                            Array<ModelScore>& costs);
    /// The same, with the back-off cost for Gaussians that are not selected or beyond the beam.
    virtual void gaussScoreBackoff(FeatureFrame* frame, unsigned int first, unsigned int count,
                                   Array<ModelScore>& costs, ModelScore beam);
    /// Always refused.
    virtual Ref<ModelerFeature> constructTrainingModeler();
    /// Makes weights costs and inverse covariances 1 / (2 variance), which some stored maps are not
    /// until they are scored. Whoever works with the parameters calls it first.
    virtual void toScoringForm() {}

    /// For a mixture of which no Gaussian is scored.
    ModelScore backoffScore = ModelScore(100);
    bool shallAccuVars = true;
    int meanQuantBitN = 32;

protected:
    /// The end of the stored form of all maps.
    void writeMixtures(ObjectOutputStream* out) const;
    void readMixtures(ObjectInputStream* in, bool hasSelector);
    /// Frame and models come from separate objects of one file and need not agree.
    void checkScoring(const FeatureFrame* frame, const int* models, unsigned int count) const;
    void checkGaussians(const FeatureFrame* frame, unsigned int first, unsigned int count) const;
    /// Asks the selector, which there must be.
    Ref<GaussActivation> select(const FrameFloats& x) const;
    /// The logarithmic sum over a mixture, of which `costOf` gives the cost of each Gaussian.
    template <class CostOf>
    ModelScore sumOf(const MixGauss& mixture, const GaussActivation* activation,
                     CostOf costOf) const;
    static void costsToPosteriors(Vector<double>& costs);

    int dimN;
    std::atomic<bool> topAll{false};
    Ref<GaussSelector> gaussSelector;
};

/// Walks the mixtures of a map by index.
class MixGaussIterator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussIterator", RefObject)

public:
    MixGaussIterator(const MixGaussMap* map, int index) : map_(map) { setIndex(index); }

    String toString() const override;
    virtual int getSize() const { return map_->getModelN(); }
    virtual bool next();
    virtual bool setIndex(int i);

    bool isAtEnd() const { return index_ == INDEXNULL; }
    int getIndex() const { return index_; }
    const String& getName() const { return map_->nameOf(checked()); }
    const MixGauss& getMixture() const { return map_->getMixture(checked()); }

private:
    int checked() const;

    int index_ = INDEXNULL;
    Ref<const MixGaussMap> map_;
};

template <class CostOf>
ModelScore MixGaussMap::sumOf(const MixGauss& mixture, const GaussActivation* activation,
                              CostOf costOf) const {
    float small[64];
    std::vector<float> large;
    float* costs = small;
    if (mixture.gaussCount > 64) {
        large.resize(static_cast<std::size_t>(mixture.gaussCount));
        costs = large.data();
    }
    int n = 0;
    double best = 1e20;
    for (int g = mixture.firstGauss; g < mixture.firstGauss + mixture.gaussCount; ++g) {
        if (activation && !activation->isActive(g)) continue;
        costs[n] = costOf(g);
        best = std::min(best, static_cast<double>(costs[n++]));
    }
    if (n == 0) return activation ? backoffScore : ModelScore::fromRaw(INT_MAX);
    double sum = 0.0;
    for (int k = 0; k < n; ++k) sum += std::exp(best - static_cast<double>(costs[k]));
    if (sum > 0.0) return ModelScore(static_cast<float>(best - std::log(sum)));
    return activation ? backoffScore : ModelScore(static_cast<float>(best));
}

}  // namespace QEL
