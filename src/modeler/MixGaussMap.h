#pragma once

#include <atomic>
#include <cmath>
#include <vector>

#include "base/IndexIterator.h"
#include "base/IndexMap.h"
#include "modeler/GaussSelector.h"
#include "modeler/MixGaussDiagAccu.h"
#include "modeler/Modeler.h"

namespace QEL {

/// A mixture: consecutive Gaussians of the model's table.
struct MixGauss {
    String name;
    int firstGauss = 0;
    int gaussCount = 0;
    int stcIndex = INDEXNULL;  ///< The transform of the Gaussians that the mixture was made from.
};

class MixGaussIterator;
class MixtureMap;

/// A buffer for the numbers of one call. Stands on the stack for all usual sizes.
template <class T, int kUsualSize>
class CallBuffer {
public:
    explicit CallBuffer(int n) {
        if (n > kUsualSize) large_.resize(static_cast<std::size_t>(n));
    }
    T* data() { return large_.empty() ? small_ : large_.data(); }
    const T* data() const { return large_.empty() ? small_ : large_.data(); }

private:
    T small_[kUsualSize];
    std::vector<T> large_;
};

/// The values of a frame as floats, with some zeros behind them.
class FrameFloats : private CallBuffer<float, 135> {
public:
    explicit FrameFloats(const FeatureFrame& frame);
    const float* data() const { return CallBuffer::data(); }
    int size() const { return size_; }
    Vector<float> toVector() const;

private:
    int size_;
};

/// What the variances of a Gaussian add to its cost: (D ln 2 pi + sum of ln variance) / 2.
double costOfVariances(const Vector<float>& invCovs);

/// Mixtures of Gaussians with diagonal covariances. The cost of Gaussian g for a frame x is
/// getWeight(g) + sum over d of getInvCovScalar(g, d) * (x[d] - mean)^2, with 1 / (2 variance) as
/// inverse covariance; that of a mixture is the lowest, or with `topAll` the logarithmic sum.
class MixGaussMap : public IndexMapRef<ModelerFeature, int, String, MixGauss> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussMap", ModelerFeature)

public:
    explicit MixGaussMap(unsigned int dimN = 0) : dimN_(static_cast<int>(dimN)) {}
    /// Makes an empty map. Derived classes fill it.
    MixGaussMap(MixtureMap*, bool topAll) : dimN_(0), topAll_(topAll) {}

    /// Replaces a mixture of the same name.
    int put(const String& mixtureName, const MixGauss& mixture);
    bool hasNames() const override { return true; }
    int getModelN() const override { return map_.getSize(); }
    int indexOf(const String& mixtureName) const override;
    const String& nameOf(int i) const override { return map_.getKey(i); }
    /// The mixture; throws when there is none with this index.
    const MixGauss& getMixture(int i) const { return map_.getValue(i); }
    int getDimN() const { return dimN_; }
    Ref<MixGaussIterator> begin() const;
    Ref<MixGaussIterator> find(int i) const;
    Ref<MixGaussIterator> find(const String& mixtureName) const;

    /// Sets the selector, or removes it with null. Throws for a selector with another number of
    /// Gaussians.
    void attachGaussSelector(GaussSelector* selector);
    void detachGaussSelector() { gaussSelector_ = nullptr; }
    bool hasGaussSelector() const { return static_cast<bool>(gaussSelector_); }
    Ref<GaussSelector> getGaussSelector() const { return gaussSelector_; }
    void setSpeedVsAccuracy(bool newTopAll, float beam) override;

    // Statistics for adaptation, which `modelAccu` adds to.
    bool hasAccus() const { return static_cast<bool>(accus_); }
    Ref<MixGaussDiagAccu> getAccus() const { return accus_; }
    /// Sets the statistics. Throws when there are some already, or when they are for another model.
    /// Null is accepted.
    void setAccus(MixGaussDiagAccu* newAccus);
    /// Makes new statistics, unless there are some.
    void createAccus();
    /// The same for some mixtures only.
    void createAccus(const Array<int>& mixtures);
    void clearAccus();
    void scaleAccus(float maxMass);
    void wasteAccus() { accus_ = nullptr; }
    /// The statistics; throws when there are none.
    MixGaussDiagAccu& requireAccus() const;

    /// Moves all Gaussians with at least `minCount` frames toward what the statistics say, the more
    /// so the more frames there are. Each tau tells how many frames the old means, variances and
    /// mixture weights count for; a negative one keeps them. `progress` may be null.
    void mapEst(double minCount, double varFloor, double tauMean, double tauVar, double tauWeight,
                ProgressIndicator* progress);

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
    /// `gaussScore` with the back-off cost for Gaussians that are not selected or lie beyond the
    /// beam.
    virtual void gaussScoreBackoff(FeatureFrame* frame, unsigned int first, unsigned int count,
                                   Array<ModelScore>& costs, ModelScore beam);
    /// Makes all Gaussians anew from the statistics alone.
    virtual void mle(double minCount, double varFloor);
    /// Always refused.
    virtual void invMle(const Vector<double>&, double, double);
    /// `mapEst` for one mixture. Returns how many Gaussians had too little data.
    virtual int mapEstModel(int mixture, double minCount, double varFloor, double tauMean,
                            double tauVar, double tauWeight);
    /// Gives a Gaussian the statistics of N frames that would turn it into the Gaussian g of
    /// `adapted`.
    virtual void invMapEstGauss(int g, MixGaussMap* adapted, double N, double tauMean,
                                double tauVar, double tauWeight);
    /// Always refused.
    virtual Ref<ModelerFeature> constructTrainingModeler();
    /// The cost of each of these Gaussians.
    virtual void gaussScore(FeatureFrame* frame, const Array<unsigned int>& gauss,
                            Array<ModelScore>& costs);
    /// Brings the parameters into the form that scoring needs: weights as costs, inverse
    /// covariances as 1 / (2 variance). Some stored maps have another form until then. Call it
    /// before working with the parameters.
    virtual void toScoringForm() {}

    /// The cost of a mixture when none of its Gaussians is scored.
    ModelScore backoffScore = ModelScore(100);
    bool shallAccuVars = true;
    int meanQuantBitN = 32;

protected:
    /// Writes the last part of the stored form, which all maps have.
    void writeMixtures(ObjectOutputStream* out) const;
    void readMixtures(ObjectInputStream* in, bool hasSelector);
    /// Throws for stored means and inverse variances that no Gaussian can have.
    static void checkParameters(const Array<float>& values);
    /// Throws for stored weights that would always be the best cost: minus infinity and
    /// not-a-number.
    static void checkWeight(float cost);
    /// Throws unless frame and models fit this map. They come from separate objects of a file,
    /// which may not agree.
    void checkScoring(const FeatureFrame* frame, const int* models, unsigned int count) const;
    bool hasGaussians(int first, int count) const {
        return first >= 0 && count >= 0 && static_cast<long long>(first) + count <= getGaussN();
    }
    void checkGaussians(const FeatureFrame* frame, unsigned int first, unsigned int count) const;
    /// The Gaussians that the selector chooses. There must be a selector.
    Ref<GaussActivation> select(const FrameFloats& x) const;
    /// The logarithmic sum over a mixture. `termsOf(g, terms)` writes what each dimension adds to
    /// the cost of a Gaussian, and up to 7 numbers behind, and returns its weight. As a `Sum`
    /// the result becomes a cost.
    template <class Sum, class TermsOf>
    ModelScore sumOf(const MixGauss& mixture, const GaussActivation* activation,
                     TermsOf termsOf) const;
    static void costsToPosteriors(Vector<double>& costs);
    /// Adds a frame with its posteriors to the statistics.
    void accumulate(const FeatureFrame& frame, int mixture, const Array<Fixed16>& posteriors);

    int dimN_;
    std::atomic<bool> topAll_{false};
    Ref<GaussSelector> gaussSelector_;
    Ref<MixGaussDiagAccu> accus_;

private:
    double normOf(int g, double varFloor) const;
    bool isTrained(int g) const;
    /// In how many frames a Gaussian was heard; 0 for one that was never trained.
    double getTrainedMass(int mixture, int g) const;
    void adaptGauss(int g, double mass, double varFloor, double tauMean, double tauVar);
    /// Makes a Gaussian anew from its statistics. Returns the cost of its variances.
    double remakeGauss(int g, double minCount, double varFloor, int& flooredN);
};

/// Walks the mixtures of a map by index.
class MixGaussIterator : public MapIterator<int, const MixGaussMap, &MixGaussMap::getModelN> {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/MixGaussIterator", RefObject)

public:
    using MapIterator::MapIterator;

    String toString() const override { return "(null)"; }
    // At the end there is neither.
    const String& getName() const { return getMap()->nameOf(checked()); }
    const MixGauss& getMixture() const { return getMap()->getMixture(checked()); }

private:
    int checked() const;
};

template <class Sum, class TermsOf>
ModelScore MixGaussMap::sumOf(const MixGauss& mixture, const GaussActivation* activation,
                              TermsOf termsOf) const {
    // Each cost is summed in order, so speed comes from several sums side by side.
    constexpr int kAtOnce = 8;
    CallBuffer<float, kAtOnce * 64 + 7> termBuffer(kAtOnce * dimN_ + 7);
    CallBuffer<float, 64> costBuffer(mixture.gaussCount);
    float* const terms = termBuffer.data();
    float* const costs = costBuffer.data();
    const auto addTerms = [&](float* sums, auto n) {
        float c[kAtOnce];
        for (int j = 0; j < n; ++j) c[j] = sums[j];
        for (int d = 0; d < dimN_; ++d) {
            for (int j = 0; j < n; ++j) c[j] += terms[j * dimN_ + d];
        }
        for (int j = 0; j < n; ++j) sums[j] = c[j];
    };
    int n = 0;
    for (int g = mixture.firstGauss; g < mixture.firstGauss + mixture.gaussCount; ++g) {
        if (activation && !activation->isActive(g)) continue;
        costs[n] = termsOf(g, terms + n % kAtOnce * dimN_);
        if (++n % kAtOnce == 0) {
            addTerms(costs + n - kAtOnce, std::integral_constant<int, kAtOnce>());
        }
    }
    addTerms(costs + n - n % kAtOnce, n % kAtOnce);
    if (n == 0) return activation ? backoffScore : ModelScore::fromRaw(INT_MAX);
    double best = 1e20;
    for (int k = 0; k < n; ++k) best = std::min(best, static_cast<double>(costs[k]));
    double sum = 0.0;
    for (int k = 0; k < n; ++k) sum += std::exp(best - static_cast<double>(costs[k]));
    if (sum > 0.0) return ModelScore(static_cast<Sum>(best - std::log(sum)));
    return activation ? backoffScore : ModelScore(static_cast<Sum>(best));
}

}  // namespace QEL
